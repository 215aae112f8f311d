/*
 * Publishes the life of a movie and its basic attributes: creation and disposal, duration and
 * scale, preview, poster and selection times, change tracking, and the lookup of its tracks. The
 * functions keep nothing themselves; the movie handle carries the state from one call to the next,
 * and enter runs the private operation that works on it. NewMovie supplies the handle that the
 * others take, and DisposeMovie ends its use.
 */
#include "kinemo/movies.h"
#include "entry/enter.h"
#include "movie/movie.h"

Movie NewMovie(std::uint32_t flags) { return enter(NewMovie_priv, flags); }
void DisposeMovie(Movie movie) { return enter(DisposeMovie_priv, movie); }
TimeValue GetMovieDuration(Movie movie) { return enter(GetMovieDuration_priv, movie); }
TimeScale GetMovieTimeScale(Movie movie) { return enter(GetMovieTimeScale_priv, movie); }
bool GetMovieActive(Movie movie) { return enter(GetMovieActive_priv, movie); }
std::uint32_t GetMovieCreationTime(Movie movie) { return enter(GetMovieCreationTime_priv, movie); }
std::uint32_t GetMovieModificationTime(Movie movie) { return enter(GetMovieModificationTime_priv, movie); }
KMIdleManager GetMovieIdleManager(Movie movie) { return enter(GetMovieIdleManager_priv, movie); }
void GetMoviePreviewTime(Movie movie, TimeValue* time, TimeValue* duration) {
  return enter(GetMoviePreviewTime_priv, movie, time, duration);
}
void SetMoviePreviewTime(Movie movie, TimeValue time, TimeValue duration) {
  return enter(SetMoviePreviewTime_priv, movie, time, duration);
}
bool GetMoviePreviewMode(Movie movie) { return enter(GetMoviePreviewMode_priv, movie); }
void SetMoviePreviewMode(Movie movie, bool usePreview) {
  return enter(SetMoviePreviewMode_priv, movie, usePreview);
}
TimeValue GetMoviePosterTime(Movie movie) { return enter(GetMoviePosterTime_priv, movie); }
void SetMoviePosterTime(Movie movie, TimeValue time) { return enter(SetMoviePosterTime_priv, movie, time); }
void GetMovieSelection(Movie movie, TimeValue* time, TimeValue* duration) {
  return enter(GetMovieSelection_priv, movie, time, duration);
}
// The range is a start and a length, not a start and an end. To select from 600 to 900, pass 600
// and 300.
void SetMovieSelection(Movie movie, TimeValue time, TimeValue duration) {
  return enter(SetMovieSelection_priv, movie, time, duration);
}
std::uint32_t GetMovieSeed(Movie movie) { return enter(GetMovieSeed_priv, movie); }
// Asking does not take the place of clearing: the changed state has its own reset in
// ClearMovieChanged, so a caller that saves a movie has two calls to make.
bool HasMovieChanged(Movie movie) { return enter(HasMovieChanged_priv, movie); }
void ClearMovieChanged(Movie movie) { return enter(ClearMovieChanged_priv, movie); }
std::int32_t GetMovieTrackCount(Movie movie) { return enter(GetMovieTrackCount_priv, movie); }
Track GetMovieIndTrack(Movie movie, std::int32_t index) { return enter(GetMovieIndTrack_priv, movie, index); }
// The number is a track ID here and a position in GetMovieIndTrack. Both are std::int32_t, so the
// compiler accepts one in place of the other.
Track GetMovieTrack(Movie movie, std::int32_t trackID) { return enter(GetMovieTrack_priv, movie, trackID); }
Track GetMovieIndTrackType(Movie movie, std::int32_t index, OSType type, std::int32_t flags) {
  return enter(GetMovieIndTrackType_priv, movie, index, type, flags);
}
