// Entering and leaving the library, and movies on threads.
#include "kinemo/library.h"

#include "entry/enter.h"
#include "foundation/app_globals.h"
#include "foundation/legacy.h"
#include "foundation/movie_list.h"
#include "foundation/movie_threads.h"
#include "foundation/open_forks.h"
#include "kinemo/files.h"
#include "kinemo/legacy.h"
#include "kinemo/movie_threads.h"
#include "kinemo/own_plug_ins/leaving.h"

// With no Movie result and no Movie pointer in the signature, enter does not hold the library in
// use during this call or ExitMovies.
OSErr EnterMovies() { return enter(EnterMovies_priv); }
void ExitMovies() { enter(ExitMovies_priv); }
// Does not go through enter, so asking leaves the movies error as it was.
bool KMIsLibraryLeft() { return processRecord().isLeft; }
std::uint32_t GetDorvikVersion() { return enter(GetDorvikVersion_priv); }
OSErr KMInstallFrequentTimer() { return enter(KMInstallFrequentTimer_priv); }
OSErr KMRemoveFrequentTimer() { return enter(KMRemoveFrequentTimer_priv); }

// A refused movie gives invalidMovie and its attachment is left alone.
OSErr AttachMovieToCurrentThread(Movie movie) { return enter(AttachMovieToCurrentThread_priv, movie); }
OSErr DetachMovieFromCurrentThread(Movie movie) { return enter(DetachMovieFromCurrentThread_priv, movie); }
// Neither bool is written for a refused movie, so look at the error first.
OSErr GetMovieThreadAttachState(Movie movie, bool* attachedHere, bool* attachedAnywhere) {
  return enter(GetMovieThreadAttachState_priv, movie, attachedHere, attachedAnywhere);
}

OSErr PiltFSSpecFromOpenFile(std::int16_t reference, FSSpec* file) {
  return enter(PiltFSSpecFromOpenFile_priv, reference, file);
}
OSErr PiltFSRefFromOpenFile(std::int16_t reference, FSRef* file) {
  return enter(PiltFSRefFromOpenFile_priv, reference, file);
}

// Nothing is returned, so a failure shows only in the movies error.
void KinemoExtensionLoaded(OSType code) { enter(KinemoExtensionLoaded_priv, code); }
