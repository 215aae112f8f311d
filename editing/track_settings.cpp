// How large and how loud a track is, and its number.
#include <algorithm>

#include "editing/editing.h"
#include "kinemo/calls/media_handler.h"
#include "movie/apertures.h"
#include "movie/ask_handler.h"
#include "movie/clones.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "output/movie_sound.h"

// Keeps the classic size apart from the size in use. A change of the latter reaches the media
// handler, whose error is returned although the new size stays.
OSErr SetTrackDimensions_priv(Track track, Fixed width, Fixed height) {
  if (!isValid(track)) return invalidTrack;
  TrackType& record = **track;
  // While trackChangesAperture is set, only the size in use changes and the classic one is kept.
  if (!(record.stateFlags & trackChangesAperture)) {
    record.apertures.classicWidth = width;
    record.apertures.classicHeight = height;
    // With media and another aperture mode, the movie goes to classic mode instead, and this call
    // ends with the result of that.
    if (record.media && GetMovieApertureMode(record.movie) != classicAperture) {
      const OSErr error = SetMovieApertureMode(record.movie, classicAperture);
      return recorded(error);
    }
  }
  // Must follow the storing of the classic size, which may differ even when the size in use does
  // not.
  if (width == record.width && height == record.height) return noErr;
  record.width = width;
  record.height = height;
  areaChanged(track);
  OSErr error = noErr;
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    error = ifAnswered(MediaDimensionChanged(handler, width, height));
    RSetMoviesError_priv(error);
  }
  BumpTrackSeed_priv(track);
  return error;
}

OSErr SetTrackVolume_priv(Track track, std::int16_t volume) {
  if (!isValid(track)) return invalidTrack;
  if (volume == (*track)->volume) return noErr;
  (*track)->volume = volume;
  BumpTrackSeed_priv(track);
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  // With a sub-context the handler gets the volume of the track alone; otherwise the signed volume
  // of the movie is passed along too. Either way the track keeps its new volume if this fails.
  return recorded((*track)->sound.hasSubContext
                      ? ifAnswered(MediaSetVolume(handler, volume))
                      : TrackVolumeChanged(track, signedMovieVolume((*track)->movie)));
}

// Keeps numbers nonzero and unique in the movie, and nextTrackID above them as far as it goes:
// giving 7 when the next is 5 makes it 8, while INT32_MAX leaves it at INT32_MAX.
OSErr SetTrackID_priv(Track track, std::int32_t trackID) {
  if (!isValid(track)) return invalidTrack;
  if (trackID == (*track)->trackID) return noErr;
  const Movie movie = (*track)->movie;
  // The track's own number was dealt with above, so any track found here is another one.
  if (trackID == 0 || PrivateGetMovieTrack_priv(movie, trackID)) {
    return recorded(paramErr);
  }
  // Runs while the track still has its old number.
  if (Media media = (*track)->media) renumberCloneSource(media, trackID);
  (*track)->trackID = trackID;
  // A new track finds another number when the largest one is taken.
  if (trackID >= (*movie)->nextTrackID) (*movie)->nextTrackID = std::min(trackID, INT32_MAX - 1) + 1;
  BumpTrackSeed_priv(track);
  // A new number counts as an edit of the whole track, from 0 to its end.
  const OSErr error = editedTrackSegment_priv(track, 0, (*track)->duration);
  noteReferencesChanged(movie);
  trackRefsChanged_priv(movie);
  return recorded(error);
}
