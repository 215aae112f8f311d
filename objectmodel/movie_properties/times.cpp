// Times of a movie, its selection, and how much there is of it.
#include <algorithm>

#include "editing/editing.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/arithmetic.h"
#include "movie/controllers.h"
#include "movie/data_size.h"
#include "movie/edits.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/track.h"
#include "moviefile/movie_status.h"
#include "objectmodel/movie_properties/property.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_times.h"

namespace {

// The track of another movie in which this one plays, or NULL.
Track parentTrack(Movie movie) {
  Track track = nullptr;
  // A failed call counts as having no parent, so callers have only NULL to test for.
  return GetMovieParentTrack_priv(movie, &track) == noErr ? track : nullptr;
}

OSErr getTime(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setTimeResult(object.movie(), message, GetMovieTime_priv(object.movie(), nullptr));
}
OSErr setTime(KMOMovieObject& object, OSType, ComponentMessage message) {
  TimeRecord time{};
  const OSErr error = getTimeParameter(object.movie(), message, 'data', &time);
  // Goes through the object and not straight to the movie, and an error from there reaches the
  // client.
  return error != noErr ? error : object.GoToTime(time);
}

// These two are the movie's own, whatever movie it plays in.
OSErr getDuration(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'trcd', timeOfMovie(object.movie(), GetMovieDuration_priv(object.movie())));
}
OSErr getPosterTime(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'trcd', timeOfMovie(object.movie(), GetMoviePosterTime_priv(object.movie())));
}
OSErr setPosterTime(KMOMovieObject& object, OSType, ComponentMessage message) {
  TimeRecord time{};
  const OSErr error = getTimeParameter(object.movie(), message, 'data', &time);
  // The poster time is set only after a good read. The value of a TimeRecord is wider than a
  // TimeValue, hence the cast, and the call reports no error of its own.
  if (error == noErr) SetMoviePosterTime_priv(object.movie(), static_cast<TimeValue>(time.value));
  return error;
}

// The track counts in the time scale of its own movie.
OSErr getStart(KMOMovieObject& object, OSType, ComponentMessage message) {
  Track parent = parentTrack(object.movie());
  // A movie that plays in no other starts at 0. Otherwise its start is the offset of the parent's
  // track, and the time is built with the parent's movie because the offset is counted in that
  // scale.
  if (!parent) return setTimeResult(object.movie(), message, 0);
  return setTimeResult(object.movie(), message,
                       timeOfMovie(GetTrackMovie_priv(parent), GetTrackOffset_priv(parent)));
}
OSErr getEnd(KMOMovieObject& object, OSType, ComponentMessage message) {
  Track parent = parentTrack(object.movie());
  // Without a parent the end is simply the duration, since the start is 0 then.
  if (!parent) return setTimeResult(object.movie(), message, GetMovieDuration_priv(object.movie()));
  return setTimeResult(object.movie(), message,
                       timeOfMovie(GetTrackMovie_priv(parent), GetTrackDuration_priv(parent)));
}
OSErr getLoadedTime(KMOMovieObject& object, OSType, ComponentMessage message) {
  TimeValue time = 0;
  const OSErr error = GetMaxLoadedTimeInMovie_priv(object.movie(), &time);
  return error != noErr ? error : setTimeResult(object.movie(), message, time);
}

OSErr getSelection(KMOMovieObject& object, OSType id, ComponentMessage message) {
  TimeValue start = 0, duration = 0;
  GetMovieSelection_priv(object.movie(), &start, &duration);
  // Two stored numbers answer three properties. With a start of 600 and a duration of 300, 'strs'
  // gives 600, 'sdur' 300 and 'ends' 900.
  return setTimeResult(object.movie(), message,
                       id == 'strs'   ? start
                       : id == 'sdur' ? duration
                                      : start + duration);
}
OSErr setSelection(KMOMovieObject& object, OSType id, ComponentMessage message) {
  TimeRecord time{};
  const OSErr error = getTimeParameter(object.movie(), message, 'data', &time);
  if (error != noErr) return error;
  const auto value = static_cast<TimeValue>(time.value);
  // Wraps the value for the one identifier that was asked for and gives nullopt for the other two.
  // SetSelection can thus tell a part that was not named from one that was set to 0.
  const auto only = [&](OSType wanted) { return id == wanted ? std::optional(value) : std::nullopt; };
  return object.SetSelection(only('strs'), only('ends'), only('sdur'));
}

OSErr getScale(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'long', GetMovieTimeScale_priv(object.movie()));
}
OSErr setScale(KMOMovieObject& object, OSType, ComponentMessage message) {
  TimeScale scale = 0;
  const OSErr error = getParameter(message, 'data', 'long', &scale);
  // No check of the scale is made here; what SetMovieTimeScale_priv answers goes to the client.
  return error != noErr ? error : SetMovieTimeScale_priv(object.movie(), scale);
}

OSErr getFrameRate(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Fixed rate = 0;
  // The identifier is handed on, as 'frte' and 'rrte' share this getter and the object tells them
  // apart.
  const OSErr error = object.GetFrameRate(id, &rate);
  return error != noErr ? error : setResult(message, 'fixd', rate);
}

// ---- Data

OSErr getSize(KMOMovieObject& object, OSType, ComponentMessage message) {
  // The defaults come first, from 0 with the length of the whole movie, because the times in the
  // message are optional and errors in reading them are dropped.
  TimeRecord start = timeOfMovie(object.movie(), 0), length = timeOfMovie(object.movie(), 0);
  length.value = GetMovieDuration_priv(object.movie());
  dropError("it may be left out", GetComponentMessageTimeParameter(message, 'strt', &start));
  dropError("it may be left out", GetComponentMessageTimeParameter(message, 'endt', &length));
  std::int64_t size = 0;
  const OSErr error = GetMovieDataSize64_priv(object.movie(), static_cast<TimeValue>(start.value),
                                              static_cast<TimeValue>(length.value), &size);
  // 'size' and 'sz64' both get the 64-bit number, so a large movie is not cut short under either
  // name.
  return error != noErr ? error : setResult(message, 'ui64', size);
}

// Bytes in a second.
OSErr getDataRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  Movie movie = object.movie();
  const std::int64_t duration = GetMovieDuration_priv(movie);
  std::int64_t size = 0;
  // A movie without duration is not asked for its size. Its rate is 0, which also avoids dividing
  // by 0 below.
  if (duration > 0) {
    const OSErr error = KMGetMovieProperty_priv(movie, 'moov', 'actv', sizeof size, &size, nullptr);
    if (error != noErr) return error;
  }
  // Duration over scale gives seconds, so 3000000 bytes with a scale of 600 and a duration of
  // 6000, which is 10 seconds, make 300000. The size becomes a double before the multiplication,
  // so the product cannot overflow an integer.
  const double rate =
      duration > 0 ? static_cast<double>(size) * GetMovieTimeScale_priv(movie) / static_cast<double>(duration)
                   : 0;
  // Capped at the largest 32-bit number, because converting a greater double to the integer has no
  // defined result.
  return setResult(message, 'long', static_cast<std::int32_t>(std::min(rate, 2147483647.0)));
}

OSErr getLoadState(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'long', GetMovieLoadState_priv(object.movie()));
}

// 'frte' and 'rrte' have no setter at all, so somebody else may still take them. The rows with
// isReadOnly refuse a new value outright.
constexpr MovieProperty timesRows[] = {
    {'time', getTime, setTime},
    {'dura', getDuration, isReadOnly},
    {'ptim', getPosterTime, setPosterTime},
    {'strt', getStart, isReadOnly},
    {'endt', getEnd, isReadOnly},
    {'strs', getSelection, setSelection},
    {'ends', getSelection, setSelection},
    {'sdur', getSelection, setSelection},
    {'mtme', getLoadedTime, isReadOnly},
    {'tscl', getScale, setScale},
    {'frte', getFrameRate, nullptr},
    {'rrte', getFrameRate, nullptr},
    {'size', getSize, isReadOnly},
    {'sz64', getSize, isReadOnly},
    {'drat', getDataRate, isReadOnly},
    {'load', getLoadState, isReadOnly},
};

}  // namespace

constinit const std::span<const MovieProperty> timeProperties(timesRows);
