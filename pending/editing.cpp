#include "editing/editing.h"

#include "editing/mattes.h"

void SetTrackDimensions_priv(Track track, Fixed width, Fixed height) {
  (*track)->width = width;
  (*track)->height = height;
}
OSErr SetTrackVolume_priv(Track track, std::int16_t volume) {
  (*track)->volume = volume;
  return 0;
}
void AdjustMovieDuration_priv(Movie) {}
OSErr InsertEmptyTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
OSErr editedTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
void tossMovieEditCache_priv(Movie) {}
void PrivateUpdateMovieAlternates_priv(Movie) {}
void KMBandwidthTestDispose(BandwidthTest*) {}

OSErr CopyMatte_priv(PixMapHandle, PixMapHandle* copy) {
  *copy = nullptr;
  return 0;
}
void DisposeMatte_priv(PixMapHandle) {}
