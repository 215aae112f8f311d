// Which tracks show their pictures just as they are, and which take part in the movie's picture at all.
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/media_handlers.h"
#include "movie/media_samples.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/valid.h"

namespace {

// Equal counts mean that each sample is a sync sample: with 300 samples of which 299 are sync
// samples, one picture still depends on others, and the answer is no.
bool showsWholeSamples(Media media) {
  const OSType type = mediaTypeOf(media);
  return type == 'vide' && GetMediaSyncSampleCount_priv(media) == GetMediaSampleCount_priv(media) &&
         !MediaContainsDisplayOffsets_priv(media);
}

// The movie's matrix is applied after the track's, on a copy, so the answer holds for display
// coordinates. The matrix type alone would let a mirrored picture through: with a = -1 it still
// counts as scaling, and only the signs of a and d tell.
bool isUpright(Track track) {
  MatrixRecord matrix = (*track)->matrix;
  ConcatMatrix(&(*(*track)->movie)->matrix, &matrix);
  return GetMatrixType(&matrix) <= scaleTranslateMatrixType && matrix.a > 0 && matrix.d > 0;
}

bool isCopiedPlainly(ComponentInstance handler) {
  constexpr std::int32_t copy = 0, ditherCopy = 64;
  // Preset to copy, so a handler that leaves the mode untouched counts as copying plainly.
  std::int32_t mode = copy;
  RGBColor color{};
  MediaGetGraphicsMode(handler, &mode, &color);
  return mode == copy || mode == ditherCopy;
}

}  // namespace

OSErr areTrackVideoSamplesSufficientForVisualRendering(Track track, bool* answer) {
  if (!isTrack(track) || !answer) return paramErr;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  *answer = handler && showsWholeSamples((*track)->media) && isUpright(track) && !(*track)->space.clipRgn &&
            !(*track)->space.matte && isCopiedPlainly(handler);
  return noErr;
}

bool GetTrackNoSpatialContribution(Track track) {
  return isValid(track) && (*track)->stateFlags & trackTakesNoSpace;
}

OSErr SetTrackNoSpatialContribution(Track track, bool takesNoSpace) {
  if (!isValid(track)) return invalidTrack;
  // Past this line the flag is known to differ from the wanted state, which is why flipping it
  // with ^= is enough.
  if (takesNoSpace == GetTrackNoSpatialContribution(track)) return noErr;
  (*track)->stateFlags ^= trackTakesNoSpace;
  MovieLayeringChanged_priv((*track)->movie);
  if (takesNoSpace && GetTrackMediaComponent_priv(track)) leaveDisplay(track);
  TrackMatrixChanged_priv(track);
  return noErr;
}
