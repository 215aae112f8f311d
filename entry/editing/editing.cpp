/*
 * Edits tracks, media and movies for clients, and makes, uses and disposes of their edit states.
 * The calls go through enter, which clears the movies error and keeps every movie, track and media
 * argument until the operation returns. When one of them is refused the operation does not run: an
 * OSErr call answers invalidMovie, the others an empty value. Nothing else is checked here, so
 * times, scales and result pointers reach the operation as the client gave them.
 */
#include "kinemo/editing.h"

#include "editing/editing.h"
#include "entry/enter.h"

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
// Both tracks are kept, and a refusal of either ends the call before anything is inserted. The
// time comes last, after start and duration.
OSErr InsertTrackSegment(Track from, Track to, TimeValue start, TimeValue duration, TimeValue time) {
  return enter(InsertTrackSegment_priv, from, to, start, duration, time);
}

OSErr GetTrackDataSize64(Track track, TimeValue start, TimeValue duration, std::int64_t* size) {
  return enter(GetTrackDataSize64_priv, track, start, duration, size);
}
// The size is the answer itself, so a refused track gives 0 and only the movies error tells why.
// GetTrackDataSize64 answers an OSErr instead and leaves size unwritten on refusal.
std::int32_t GetTrackDataSize(Track track, TimeValue start, TimeValue duration) {
  return enter(GetTrackDataSize_priv, track, start, duration);
}

OSErr SetTrackID(Track track, std::int32_t trackID) { return enter(SetTrackID_priv, track, trackID); }
OSErr SetTrackVolume(Track track, std::int16_t volume) { return enter(SetTrackVolume_priv, track, volume); }
OSErr SetTrackDimensions(Track track, Fixed width, Fixed height) {
  return enter(SetTrackDimensions_priv, track, width, height);
}

OSErr SetMovieTimeScale(Movie movie, TimeScale scale) { return enter(SetMovieTimeScale_priv, movie, scale); }
OSErr SetMediaTimeScale(Media media, TimeScale scale) { return enter(SetMediaTimeScale_priv, media, scale); }

OSErr InsertMovieSegment(Movie from, Movie to, TimeValue start, TimeValue duration, TimeValue time) {
  return enter(InsertMovieSegment_priv, from, to, start, duration, time);
}
OSErr InsertEmptyMovieSegment(Movie movie, TimeValue time, TimeValue duration) {
  return enter(InsertEmptyMovieSegment_priv, movie, time, duration);
}
OSErr DeleteMovieSegment(Movie movie, TimeValue time, TimeValue duration) {
  return enter(DeleteMovieSegment_priv, movie, time, duration);
}
OSErr ScaleMovieSegment(Movie movie, TimeValue time, TimeValue oldDuration, TimeValue newDuration) {
  return enter(ScaleMovieSegment_priv, movie, time, oldDuration, newDuration);
}
// The target comes first here, while InsertMovieSegment takes the source first. Both are of type
// Movie, so the compiler does not notice a swap.
OSErr AddMovieSelection(Movie to, Movie from) { return enter(AddMovieSelection_priv, to, from); }

OSErr AddEmptyTrackToMovie(Track from, Movie to, Handle dataRef, OSType dataRefType, Track* newTrack) {
  return enter(AddEmptyTrackToMovie_priv, from, to, dataRef, dataRefType, newTrack);
}
OSErr AddClonedTrackToMovie(Track from, Movie to, std::uint32_t flags, Track* newTrack) {
  return enter(AddClonedTrackToMovie_priv, from, to, flags, newTrack);
}
OSErr CopyTrackSettings(Track from, Track to) { return enter(CopyTrackSettings_priv, from, to); }
// A refused track also gives false, so false alone does not prove that the two differ.
bool KMCompareTrackMediaCompatibility(Track a, Track b) { return enter(CompareTracks_priv, a, b); }

TrackEditState NewTrackEditState(Track track) { return enter(NewTrackEditState_priv, track); }
OSErr UseTrackEditState(Track track, TrackEditState state) {
  return enter(UseTrackEditState_priv, track, state);
}
// No movie, track or media is among the arguments, so enter has nothing to refuse here.
OSErr DisposeTrackEditState(TrackEditState state) { return enter(DisposeTrackEditState_priv, state); }
MovieEditState NewMovieEditState(Movie movie) { return enter(NewMovieEditState_priv, movie); }
OSErr UseMovieEditState(Movie movie, MovieEditState state) {
  return enter(UseMovieEditState_priv, movie, state);
}
OSErr DisposeMovieEditState(MovieEditState state) { return enter(DisposeMovieEditState_priv, state); }
