// Entry points that only the library itself can see.
#pragma once

#include "foundation/app_globals.h"
#include "foundation/legacy.h"
#include "kinemo/callbacks.h"

// Stops in a debugger: nobody should draw matched pictures through the library.
void CMDrawMatchedPicture();
void DisposeCompositeBuffer(Movie movie, bool tellMedia);
void DorvikExitToShellPatch(const void* lowest, const void* highest, bool firstPass);
void DorvikGimmeTime();
bool DorvikIsFastVolume(std::int16_t volume);
void DorvikMountVolTailPatch(std::int16_t volume);
void DorvikOpenRFTailPatch(FileCallResult* block);
void DorvikUnmountVolTailPatch(std::int16_t volume);
std::int32_t FindMovieInGlobals(Movie movie);
AppGlobals* GetAppGlobals();
AppGlobals* GetAppGlobalsInterruptSafe(std::uint32_t applicationID);
std::int32_t GetMovieVersion(Movie movie);
[[nodiscard]] OSErr InstallKinemoExtensionRequest(Word request);
bool KMIsValidUUID(const KMUUID* uuid);
void KMSetUUID(KMUUID* destination, const KMUUID* source);
void SetMovieDrawingCompleteProcOld(Movie movie, MovieDrawingCompleteUPP procedure, Word refCon);
void SetTrackDisplayClip(Track track, RegionRecord** region);
