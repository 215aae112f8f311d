// How large a track is.
#include "editing/editing.h"
#include "kinemo/calls/media_handler.h"
#include "movie/apertures.h"
#include "movie/track.h"
#include "movie/valid.h"

// Sets the size of a track and, where it differs from the present one, marks the bounds and the
// coverage of the movie as outdated, tells the media handler and bumps the seed.
OSErr SetTrackDimensions_priv(Track track, Fixed width, Fixed height) {
  if (!isValid(track)) return invalidTrack;
  TrackType& record = **track;
  // A size that comes from a change of aperture must not overwrite the classic one.
  if (!(record.stateFlags & trackChangesAperture)) {
    record.apertures.classicWidth = width;
    record.apertures.classicHeight = height;
    if (record.media && GetMovieApertureMode(record.movie) != classicAperture) {
      const OSErr error = SetMovieApertureMode(record.movie, classicAperture);
      RSetMoviesError_priv(error);
      return error;
    }
  }
  if (width == record.width && height == record.height) return noErr;
  record.width = width;
  record.height = height;
  record.space.displayBoundsValid = false;
  (*record.movie)->coverage.dirty = true;
  (*record.movie)->space.boundsValid = false;
  OSErr error = noErr;
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    const ComponentResult result = MediaDimensionChanged(handler, width, height);
    // A handler that does not know the call is no error. Any other failure is returned, but the
    // new size stays.
    if (!notImplemented(result)) error = static_cast<OSErr>(result);
    RSetMoviesError_priv(error);
  }
  BumpTrackSeed_priv(track);
  return error;
}
