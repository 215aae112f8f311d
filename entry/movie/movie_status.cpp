/*
 * Publishes the movie and track queries about active segments, status, load state, playability and
 * data size, along with the copying of movie settings. Each function names its private operation
 * and hands it to enter with the caller's arguments in their original order, and no value is
 * examined or changed on the way. The segment functions return void, so a failure there cannot
 * show up as a result.
 */
#include "kinemo/movie_status.h"
#include "entry/enter.h"
#include "movie/activation.h"
#include "movie/data_size.h"
#include "movie/load_state.h"
#include "movie/movie_settings.h"

void SetMovieActiveSegment(Movie movie, TimeValue start, TimeValue duration) {
  enter(SetMovieActiveSegment_priv, movie, start, duration);
}
void GetMovieActiveSegment(Movie movie, TimeValue* start, TimeValue* duration) {
  enter(GetMovieActiveSegment_priv, movie, start, duration);
}
void GetTrackActiveSegment(Track track, TimeValue* start, TimeValue* duration) {
  enter(GetTrackActiveSegment_priv, track, start, duration);
}

ComponentResult GetMovieStatus(Movie movie, Track* problem) {
  return enter(GetMovieStatus_priv, movie, problem);
}
ComponentResult GetTrackStatus(Track track) { return enter(GetTrackStatus_priv, track); }

std::int32_t GetMovieLoadState(Movie movie) { return enter(GetMovieLoadState_priv, movie); }
std::int32_t PrivateGetMovieLoadState(Movie movie, std::uint32_t flags, ComponentInstance except) {
  return enter(PrivateGetMovieLoadState_priv, movie, flags, except);
}
std::int32_t KMGetMoviePlayabilityState(Movie movie) { return enter(KMGetMoviePlayabilityState_priv, movie); }
std::int32_t PrivateKMGetMoviePlayabilityState(Movie movie) {
  return enter(PrivateKMGetMoviePlayabilityState_priv, movie);
}

// The answer is a signed 32-bit number, which ends at 2147483647. A size of 3000000000 bytes can
// only be expressed by GetMovieDataSize64, which writes a wide and keeps its return value for the
// error.
std::int32_t GetMovieDataSize(Movie movie, TimeValue start, TimeValue duration) {
  return enter(GetMovieDataSize_priv, movie, start, duration);
}
OSErr GetMovieDataSize64(Movie movie, TimeValue start, TimeValue duration, wide* size) {
  return enter(GetMovieDataSize64_priv, movie, start, duration, size);
}
OSErr CopyMovieSettings(Movie from, Movie to) { return enter(CopyMovieSettings_priv, from, to); }
