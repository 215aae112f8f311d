/*
 * Public calls for editing tracks and their settings. Each passes its arguments unchanged through
 * enter to the function of the same name with _priv, and the checks of tracks, times and numbers
 * are made there.
 */
#include "kinemo/editing.h"

#include "editing/editing.h"
#include "entry/enter.h"

// Media times are TimeValue here but TimeValue64 inside, so this call reaches only what a
// TimeValue can hold. A trackStart of -1 appends.
OSErr InsertMediaIntoTrack(Track track, TimeValue trackStart, TimeValue mediaTime, TimeValue mediaDuration,
                           Fixed mediaRate) {
  return enter(InsertMediaIntoTrack_priv, track, trackStart, mediaTime, mediaDuration, mediaRate);
}
OSErr InsertEmptyTrackSegment(Track track, TimeValue time, TimeValue duration) {
  return enter(InsertEmptyTrackSegment_priv, track, time, duration);
}
OSErr DeleteTrackSegment(Track track, TimeValue time, TimeValue duration) {
  return enter(DeleteTrackSegment_priv, track, time, duration);
}
OSErr ScaleTrackSegment(Track track, TimeValue time, TimeValue oldDuration, TimeValue newDuration) {
  return enter(ScaleTrackSegment_priv, track, time, oldDuration, newDuration);
}

// The size goes out through the pointer and the result is left for the error.
OSErr GetTrackDataSize64(Track track, TimeValue start, TimeValue duration, std::int64_t* size) {
  return enter(GetTrackDataSize64_priv, track, start, duration, size);
}
// Here the result is the size itself, in 32 bits, so no separate error is returned.
std::int32_t GetTrackDataSize(Track track, TimeValue start, TimeValue duration) {
  return enter(GetTrackDataSize_priv, track, start, duration);
}

// Zero or a number that another track of the movie has gives paramErr.
OSErr SetTrackID(Track track, std::int32_t trackID) { return enter(SetTrackID_priv, track, trackID); }
OSErr SetTrackVolume(Track track, std::int16_t volume) { return enter(SetTrackVolume_priv, track, volume); }
OSErr SetTrackDimensions(Track track, Fixed width, Fixed height) {
  return enter(SetTrackDimensions_priv, track, width, height);
}

OSErr SetMovieTimeScale(Movie movie, TimeScale scale) { return enter(SetMovieTimeScale_priv, movie, scale); }
OSErr SetMediaTimeScale(Media media, TimeScale scale) { return enter(SetMediaTimeScale_priv, media, scale); }
