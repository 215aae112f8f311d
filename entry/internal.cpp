#include "entry/internal.h"

#include "entry/enter.h"
#include "foundation/aliases.h"
#include "foundation/movie_list.h"
#include "host/system.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"

void CMDrawMatchedPicture() {
  DebugStr(
      reinterpret_cast<ConstStr255Param>("\x14"
                                         "CMDrawMatchedPicture"));
}
void DisposeCompositeBuffer(Movie movie, bool tellMedia) {
  enter(DisposeCompositeBuffer_priv, movie, tellMedia);
}
void DorvikExitToShellPatch(const void* lowest, const void* highest, bool firstPass) {
  enter(DorvikExitToShellPatch_priv, lowest, highest, firstPass);
}
void DorvikGimmeTime() { enter(DorvikGimmeTime_priv); }
bool DorvikIsFastVolume(std::int16_t volume) { return enter(DorvikIsFastVolume_priv, volume); }
void DorvikMountVolTailPatch(std::int16_t volume) { enter(DorvikMountVolTailPatch_priv, volume); }
void DorvikOpenRFTailPatch(FileCallResult* block) { enter(DorvikOpenRFTailPatch_priv, block); }
void DorvikUnmountVolTailPatch(std::int16_t volume) { enter(DorvikUnmountVolTailPatch_priv, volume); }
std::int32_t FindMovieInGlobals(Movie movie) { return enter(FindMovieInGlobals_priv, movie); }
AppGlobals* GetAppGlobals() { return enter(GetAppGlobals_priv); }
AppGlobals* GetAppGlobalsInterruptSafe(std::uint32_t applicationID) {
  return enter(GetAppGlobalsInterruptSafe_priv, applicationID);
}
std::int32_t GetMovieVersion(Movie movie) { return enter(GetMovieVersion_priv, movie); }
OSErr InstallKinemoExtensionRequest(Word request) {
  return enter(InstallKinemoExtensionRequest_priv, request);
}
void SetMovieDrawingCompleteProcOld(Movie movie, MovieDrawingCompleteUPP procedure, Word refCon) {
  enter(SetMovieDrawingCompleteProcOld_priv, movie, procedure, refCon);
}
void SetTrackDisplayClip(Track track, RegionRecord** region) {
  enter(SetTrackDisplayClip_priv, track, region);
}
