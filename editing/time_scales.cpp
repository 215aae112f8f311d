// The scales in which movies and media count time, and how long a movie is.
#include <algorithm>
#include <atomic>
#include <utility>

#include "editing/coming_media.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/change.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// A track of an older file may count its edits in a scale of its own.
TimeScale scaleOfEdits(Track track) {
  return (*track)->timeScale != 0 ? (*track)->timeScale : (*(*track)->movie)->timeScale;
}

// Such tracks need converting even when the movie keeps its scale.
bool hasTracksOfOtherScale(const MovieType& movie) {
  return std::any_of(movie.tracks, movie.tracks + movie.trackCount, [&](Track track) {
    return (*track)->timeScale != 0 && (*track)->timeScale != movie.timeScale;
  });
}

// Stays in 64 bits so that SetMovieTimeScale_priv can see what wouldn't fit before anything is
// narrowed.
TimeValue64 durationOf(Track track, TimeScale scale) {
  return durationInScale((*track)->duration, scaleOfEdits(track), scale);
}

// Has to run while the movie's record still has its old scale, since scaleOfEdits falls back on
// that for tracks without one of their own.
void adjustTrackTimeScale(Track track, TimeScale scale) {
  const TimeScale old = scaleOfEdits(track);
  if (scale == old) return;
  (*track)->duration = static_cast<TimeValue>(durationOf(track, scale));
  TrackEdits& edits = (*track)->edits;
  // The converted list may have another count, so as much room again is opened before it. If there
  // is no memory for that, the room is 0 and the edits are converted nevertheless.
  const std::int32_t room = addSplitSpace_priv(track, edits.count) == noErr ? edits.count : 0;
  openEditList(track, 0, room);
  edits.count = convertEdits({trackEdits(track), static_cast<std::size_t>(edits.count)},
                             static_cast<std::size_t>(room), old, scale, track);
  trimEditList_priv(track);
  if (isExpectingMedia(track)) convertPlacesBehind(&(*track)->edits.coming->behind, old, scale);
  edits.changed();
  BumpTrackSeed_priv(track);
}

// A track without a handler has nobody to tell, which is no error.
OSErr tellTimeScale(Track track, Word scale) {
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  return ifAnswered(MediaMovieTimeScaleChanged(handler, scale));
}

// Makes a track of an older file one like all others.
OSErr adjustTrackMovieTimeScale(Track track, Word) {
  // By now the edits count in the movie's new scale, so clearing the track's own one changes no
  // time. It has to come after adjustTrackTimeScale, which still needs the old value.
  if ((*track)->timeScale == 0) return noErr;
  (*track)->timeScale = 0;
  // The separate offset becomes part of the track's ordinary one: 600 beside an offset of 300
  // makes 900. Clearing it at once keeps it from counting twice.
  const TimeValue offset = std::exchange((*track)->timeOffset, 0);
  if (offset > 0) SetTrackOffset_priv(track, GetTrackOffset_priv(track) + offset);
  if ((*track)->media && (*(*track)->media)->mediaType == 'soun') {
    constexpr std::int16_t fullVolume = 0xFF;
    (*track)->width = (*track)->height = 0;
    dropError("the call records it", SetTrackVolume_priv(track, fullVolume));
  }
  return noErr;
}

}  // namespace

// A movie is as long as its longest track, and 0 without tracks. Nobody is told when the length
// stays the same.
void AdjustMovieDuration_priv(Movie movie) {
  MovieType& record = **movie;
  TimeValue duration = 0;
  std::for_each(record.tracks, record.tracks + record.trackCount,
                [&](Track track) { duration = std::max(duration, (*track)->duration); });
  if (duration == record.duration) return;
  std::atomic_ref(record.duration) = duration;
  movieDurationChanged(movie);
}

// Checks everything first, then converts tracks and times, then switches the scale, and tells the
// media last. The order matters, because most steps read the scale from the record.
OSErr SetMovieTimeScale_priv(Movie movie, TimeScale scale) {
  if (!isValid(movie)) return invalidMovie;
  const TimeScale old = (*movie)->timeScale;
  if (scale == old && !hasTracksOfOtherScale(**movie)) return noErr;
  if (scale < 1) return recorded(paramErr);
  // Looks at all tracks before the first is changed, so a refusal leaves the movie as it was. A
  // duration of 3,000,000 at scale 600 would be 5,000,000,000 at 1,000,000, which is more than 32
  // bits hold.
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    if (durationOf((*movie)->tracks[i], scale) > INT32_MAX) return recorded(badDuration);
  }
  MovieType& record = **movie;
  std::for_each(record.tracks, record.tracks + record.trackCount,
                [&](Track track) { adjustTrackTimeScale(track, scale); });
  const auto convert = [&](TimeValue& time) { time = limitedTimeValue(convertedToScale(time, old, scale)); };
  for (TimeValue* time : {&record.selectionTime, &record.selectionDuration, &record.currentTime,
                          &record.posterTime, &record.previewTime, &record.previewDuration}) {
    convert(*time);
  }
  // A negative start means that no segment is set, and has to stay as it is.
  if (record.activeSegment.start >= 0) {
    convert(record.activeSegment.start);
    convert(record.activeSegment.end);
  }
  // These offsets must be in the new scale before adjustTrackMovieTimeScale adds them to those of
  // the tracks.
  for (std::int32_t i = 0; i < record.trackCount; ++i) {
    convert((*record.tracks[i])->timeOffset);
    convertPreload(&(*record.tracks[i])->preload, old, scale);
  }
  std::atomic_ref(record.timeScale) = scale;
  dropError("each track records what fails", ForEachTrack_priv(movie, adjustTrackMovieTimeScale, 0));
  // Comes after the offsets were merged, as these can make a track longer.
  AdjustMovieDuration_priv(movie);
  countChange(movie);
  // Nobody hears of it before all times count in the new scale, which they do whatever a media says of that.
  MoviesErrorScope steps;
  dropError("the times are converted", ForEachTrack_priv(movie, tellTimeScale, scale));
  steps.forget();
  return noErr;
}

// The new scale is stored before the edits are converted and the handler hears of it. Unlike the
// movie's scale, it leaves the duration of the track alone.
OSErr SetMediaTimeScale_priv(Media media, TimeScale scale) {
  if (!isValid(media)) return invalidMedia;
  if (scale < 1) return recorded(paramErr);
  const TimeScale old = std::exchange((*media)->timeScale, scale);
  if (scale == old) return noErr;
  const Track track = (*media)->track;  // a client who hears of the change may dispose of the media
  convertRatesOfParts(track, old, scale);
  convertRates({trackEdits(track), static_cast<std::size_t>((*track)->edits.count)}, old, scale);
  consolidateEdits_priv(track);
  OSErr error = noErr;
  if ((*media)->handler) {
    const ComponentResult result = MediaMediaTimeScaleChanged((*media)->handler, scale);
    // A handler that doesn't know the call is no failure.
    if (!notImplemented(result)) error = static_cast<OSErr>(result);
  }
  BumpMediaSeed_priv(media);
  // The whole track is reported as edited even if the handler failed; its error then takes
  // precedence over one from here.
  const OSErr editError = editedTrackSegment_priv(track, 0, (*track)->duration);
  return recorded(error == noErr ? editError : error);
}
