// What movies say about themselves.
#include <algorithm>
#include <atomic>

#include "movie/activation.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/dates.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_settings.h"
#include "movie/records.h"
#include "movie/seeds.h"
#include "movie/valid.h"

// The version is the top byte, read with its sign: 0x01000005 gives 1, and 0xFF000000 gives -1.
std::int32_t GetMovieVersion_priv(Movie movie) {
  return isValid(movie) ? static_cast<std::int32_t>((*movie)->versionFlags) >> 24 : 0;
}
// The whole word, with the version still in its top byte.
std::uint32_t GetMovieFlags_priv(Movie movie) { return isValid(movie) ? (*movie)->versionFlags : 0; }
// Only the bits in the mask change: flags 1010 with value 0101 and mask 0011 become 1001. A mask
// that reaches into the top byte changes the version too.
void SetMovieFlags_priv(Movie movie, std::uint32_t value, std::uint32_t mask) {
  if (isValid(movie)) (*movie)->versionFlags = ((*movie)->versionFlags & ~mask) | (value & mask);
}

// Procedures on the clock's thread ask these two as well, while the movie is edited on its own.
TimeValue GetMovieDuration_priv(Movie movie) {
  return isValid(movie) ? std::atomic_ref((*movie)->duration).load() : 0;
}
TimeScale GetMovieTimeScale_priv(Movie movie) {
  return isValid(movie) ? std::atomic_ref((*movie)->timeScale).load() : 0;
}
std::int32_t GetMovieTrackCount_priv(Movie movie) { return isValid(movie) ? (*movie)->trackCount : 0; }
bool GetMovieActive_priv(Movie movie) { return isValid(movie) && (*movie)->active; }
// The record's time is converted to local time on the way out; an invalid movie answers 0 without
// conversion.
std::uint32_t GetMovieCreationTime_priv(Movie movie) {
  return isValid(movie) ? localTime((*movie)->creationTime) : 0;
}
std::uint32_t GetMovieModificationTime_priv(Movie movie) {
  return isValid(movie) ? localTime((*movie)->modificationTime) : 0;
}

// The idle manager of the controller goes before the movie's own.
KMIdleManager GetMovieIdleManager_priv(Movie movie) {
  if (!isValid(movie)) return nullptr;
  KMIdleManager ofController = (*movie)->controller.idleManager;
  return ofController ? ofController : (*movie)->idleManager;
}

// Either pointer may be null. For an invalid movie the variables keep what they held.
void GetMoviePreviewTime_priv(Movie movie, TimeValue* time, TimeValue* duration) {
  if (!isValid(movie)) return;
  if (time) *time = (*movie)->previewTime;
  if (duration) *duration = (*movie)->previewDuration;
}

void SetMoviePreviewTime_priv(Movie movie, TimeValue time, TimeValue duration) {
  if (!isValid(movie)) return;
  (*movie)->previewTime = time;
  (*movie)->previewDuration = duration;
  // While the preview is playing, its times are also the active segment, so the two have to change
  // together.
  if ((*movie)->playMode == playsPreview) SetMovieActiveSegment_priv(movie, time, duration);
  countChange(movie);
}

bool GetMoviePreviewMode_priv(Movie movie) { return isValid(movie) && (*movie)->playMode == playsPreview; }

// Asking for the mode that is already on does nothing. The mode is set before the bounds, the
// segment and the layers are brought up to date, so that those steps see the new one.
void SetMoviePreviewMode_priv(Movie movie, bool usePreview) {
  if (!isValid(movie) || usePreview == ((*movie)->playMode == playsPreview)) return;
  (*movie)->playMode = usePreview ? playsPreview : playsMovie;
  boundsChanged(movie);
  if (usePreview) {
    SetMovieActiveSegment_priv(movie, (*movie)->previewTime, (*movie)->previewDuration);
  } else {
    // With -1 in place of the preview's times the movie is no longer confined to the preview.
    SetMovieActiveSegment_priv(movie, -1, -1);
  }
  MovieLayeringChanged_priv(movie);
}

TimeValue GetMoviePosterTime_priv(Movie movie) { return isValid(movie) ? (*movie)->posterTime : 0; }

void SetMoviePosterTime_priv(Movie movie, TimeValue time) {
  // The same time again does not count as a change of the movie.
  if (!isValid(movie) || (*movie)->posterTime == time) return;
  (*movie)->posterTime = time;
  countChange(movie);
}

void GetMovieSelection_priv(Movie movie, TimeValue* time, TimeValue* duration) {
  if (!isValid(movie)) return;
  if (time) *time = (*movie)->selectionTime;
  if (duration) *duration = (*movie)->selectionDuration;
}

void SetMovieSelection_priv(Movie movie, TimeValue time, TimeValue duration) {
  if (!isValid(movie)) return;
  // The end of the movie itself is allowed as a start and gives an empty selection. In a movie of
  // 600, a selection at 500 of length 200 is cut to 100. A refused value leaves the old selection
  // in place.
  if (time < 0 || time > (*movie)->duration) {
    RSetMoviesError_priv(noSampleAtTime);
  } else if (duration < 0) {
    RSetMoviesError_priv(badDuration);
  } else {
    (*movie)->selectionTime = time;
    (*movie)->selectionDuration = std::min(duration, (*movie)->duration - time);
  }
}

// For a movie that has become shorter. With a duration of 600, a selection at 500 of length 200
// becomes 500 and 100, and one at 700 of length 50 becomes 600 and 0. The time is cut first,
// because the room left for the length depends on it.
void keepTimesInMovie(Movie movie) {
  MovieType& record = **movie;
  const auto cut = [&](TimeValue* time, TimeValue* duration) {
    *time = std::min(*time, record.duration);
    *duration = std::min(*duration, record.duration - *time);
  };
  cut(&record.selectionTime, &record.selectionDuration);
  cut(&record.previewTime, &record.previewDuration);
  // The poster needs a time that is still inside the movie, so the last one is the duration less
  // 1: 599 of 600. In an empty movie it is 0.
  record.posterTime = std::min(record.posterTime, std::max(record.duration - 1, 0));
}

// A movie that an edit has left empty keeps its times; cutting them to a duration of 0 would lose
// them all.
void keepTimesAfterTrackEdit(Movie movie) {
  if (isMovie(movie) && (*movie)->duration > 0) keepTimesInMovie(movie);
}

std::uint32_t GetMovieSeed_priv(Movie movie) { return isValid(movie) ? changesOf(movie) : 0; }
bool HasMovieChanged_priv(Movie movie) { return GetMovieSeed_priv(movie) != 0; }

// Changes are counted in the movie, in its tracks and in their media, so all three kinds of seed
// are cleared.
void ClearMovieChanged_priv(Movie movie) {
  if (!isValid(movie)) return;
  std::atomic_ref((*movie)->changeSeed) = 0;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    TrackType& track = **(*movie)->tracks[i];
    clearSeed(&track.seed);
    // A track may be without valid media; then there is no seed to clear.
    if (isMedia(track.media)) clearSeed(&(*track.media)->seed);
  }
}
