#include "editing/editing.h"

#include "editing/mattes.h"
#include "editing/progress.h"

OSErr SetTrackVolume_priv(Track track, std::int16_t volume) {
  (*track)->volume = volume;
  return 0;
}
void SetMovieTimeScale_priv(Movie movie, TimeScale scale) { (*movie)->timeScale = scale; }
OSErr AddMovieSelection_priv(Movie, Movie) { return 0; }
OSErr GetTrackDataSize64_priv(Track, TimeValue, TimeValue, std::int64_t* size) {
  *size = 0;
  return 0;
}
void AdjustMovieDuration_priv(Movie) {}
OSErr InsertEmptyTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
OSErr editedTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
void tossMovieEditCache_priv(Movie) {}
void PrivateUpdateMovieAlternates_priv(Movie) {}
void SelectMovieAlternates_priv(Movie) {}
void KMBandwidthTestDispose(BandwidthTest*) {}

OSErr CopyMatte_priv(PixMapHandle, PixMapHandle* copy) {
  *copy = nullptr;
  return 0;
}
void DisposeMatte_priv(PixMapHandle) {}

void GetMovieProgressProc_priv(Movie, MovieProgressProc* procedure, Word*) { *procedure = nullptr; }
OSErr InitProgressProc_priv(Movie, ProgressOperation, std::int64_t*) { return 0; }
void CloseProgressProc_priv(Movie) {}
