/*
 * Carries times between messages and movies whose time scales may differ. Incoming times are read
 * either as a record with its own scale or as a plain number, and end in the movie's scale;
 * results go out as records. The flag 'root' in the message switches plain numbers and results to
 * the scale of the outermost movie.
 */
#include "objectmodel/movies/movie_times.h"

#include "dataobjects/parameters.h"
#include "host/drop_error.h"
#include "kinemo/times.h"
#include "movie/controllers.h"
#include "movie/movie.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "objectmodel/movies/movie_lookups.h"

namespace {

TimeScale rootTimeScale(Movie movie) {
  // Bounds the climb, so that it ends even if the parents never do.
  constexpr int deepestNesting = 64;
  Track parent = nullptr;
  for (int i = 0; i < deepestNesting && GetMovieParentTrack_priv(movie, &parent) == noErr && parent; ++i) {
    movie = GetTrackMovie_priv(parent);
  }
  return GetMovieTimeScale_priv(movie);
}

bool isAboutRoot(ComponentMessage message) {
  bool isRoot = false;
  dropError("it may be left out", getParameter(message, 'root', 'bool', &isRoot));
  return isRoot;
}

}  // namespace

void ConvertTimeFromRootTimeScale(Movie movie, TimeRecord* time) {
  // Only relabels the number, which already counts in the outer scale; the next line converts it.
  // With an outer scale of 600 and a movie scale of 30, 1200 becomes 60.
  time->scale = rootTimeScale(movie);
  ConvertTimeScale(time, GetMovieTimeScale_priv(movie));
}

OSErr GetComponentMessageTimeParameter(ComponentMessage message, OSType name, TimeRecord* time) {
  TimeRecord given{};
  if (getParameter(message, name, 'trcd', &given) == noErr) {
    // The caller must have set the scale of `time` beforehand, as it is the target here.
    if (given.scale != time->scale) ConvertTimeScale(&given, time->scale);
    given.value = limitedTimeValue(given.value);
    *time = given;
    return noErr;
  }
  TimeValue value = 0;
  const OSErr error = getParameter(message, name, 'long', &value);
  if (error == noErr) time->value = value;
  return error;
}

OSErr setTimeResult(Movie movie, ComponentMessage message, TimeValue value) {
  return setTimeResult(movie, message, timeOfMovie(movie, value));
}

OSErr setTimeResult(Movie movie, ComponentMessage message, TimeRecord time) {
  // `time` is a copy, so the caller's record keeps its scale.
  ConvertTimeScale(&time, isAboutRoot(message) ? rootTimeScale(movie) : GetMovieTimeScale_priv(movie));
  return setResult(message, 'trcd', time);
}

OSErr getTimeParameter(Movie movie, ComponentMessage message, OSType name, TimeRecord* time) {
  *time = timeOfMovie(movie, 0);
  const OSErr error = GetComponentMessageTimeParameter(message, name, time);
  // A record says its own scale. A plain number is a time of the outermost movie.
  TimeRecord record{};
  const bool isRecord = getParameter(message, name, 'trcd', &record) == noErr;
  if (error == noErr && !isRecord && isAboutRoot(message)) ConvertTimeFromRootTimeScale(movie, time);
  return error;
}
