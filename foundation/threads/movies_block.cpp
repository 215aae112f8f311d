// The movies block of a thread: making it, taking it down, and entering it on a thread of one's own.
#include <algorithm>
#include <cstdlib>
#include <new>

#include "foundation/atoms.h"
#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/thread_storage.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/next_turn.h"
#include "movie/records.h"
#include "movie/time_base.h"

namespace {

void releaseToolboxBlock(MoviesPerThreadStorage* block, bool atThreadExit) {
  if (!block->toolboxBlock) return;
  // The pointer is cleared only after the disposer has run, so a disposer that asks for its block
  // gets this one and not a fresh one. Once it is cleared, a second release finds nothing to do.
  if (block->toolboxDisposer) block->toolboxDisposer(block->toolboxBlock, atThreadExit);
  std::free(block->toolboxBlock);
  block->toolboxBlock = nullptr;
}

// Whoever still has movies of the thread can take them to another one, and dispose of them there. A movie that goes now
// calls clients, who may dispose of more.
void abandonMovies(const MoviesPerThreadStorage& block) {
  // Goes from the last movie down and reads the count again after each step, since abandoning one
  // can take others out of the list. With five movies i starts at 4; if the list then shrinks to
  // two, the next i is min(4, 2) - 1 = 1, and if it keeps its length the next is 3.
  for (std::int32_t i = block.movieCount - 1; i >= 0; i = std::min(i, block.movieCount) - 1) {
    const Movie movie = reinterpret_cast<MovieListEntry*>(*block.movieList)[i].movie;
    if (!isMovie(movie)) continue;
    abandonMovie(movie);
  }
}

void moviesPerThreadStorageConstructorProc(void* memory) {
  auto* block = new (memory) MoviesPerThreadStorage;
  block->movieListMutex = KMMLCreateMutex();
  block->nextTurn.procedure = doWhatWasLeft;
  SetUpIdleManagerThreadGlobals(block);
}

void moviesPerThreadStorageDestructorProc(void* memory, bool atThreadExit) {
  auto* block = static_cast<MoviesPerThreadStorage*>(memory);
  releaseToolboxBlock(block, atThreadExit);
  abandonTimeBases(block);
  abandonMovies(*block);
  // One of its own procedures may be ending it.
  closeAfterOthers(block->users);
  // Someone still works with the block, so the slot is told not to free it. The error list, the
  // movie list and the mutex stay for the same reason.
  if (!isEmpty(block->users) || block->ownUses > 0 || block->calls > 0) return keepReleasedBlock();
  if (block->movieErrorList) KMDisposeAtomContainer_priv(block->movieErrorList);
  block->movieErrorList = nullptr;
  TearDownIdleManagerThreadGlobals(block);
  if (block->movieList) QRMemDisposeHandle(block->movieList);
  KMMLDestroyMutex(block->movieListMutex);
}

MoviesPerThreadStorage* moviesBlock(std::uint32_t flags) {
  return static_cast<MoviesPerThreadStorage*>(
      KMGetPerThreadStorage(1, sizeof(MoviesPerThreadStorage), moviesPerThreadStorageConstructorProc,
                            moviesPerThreadStorageDestructorProc, flags, nullptr));
}

}  // namespace

MoviesPerThreadStorage* MoviesGetPerThreadStorage() { return moviesBlock(2); }

OSErr EnterMoviesOnThread_priv(std::uint32_t flags) {
  MoviesPerThreadStorage* block = moviesBlock(kmStorageMakePrivate);
  if (!block) return memFullErr;
  // Nested calls are only counted. The first one clears the error and notes the guard mode that
  // the last exit puts back.
  if (++block->enterNesting > 1) return noErr;
  ZeroOutMoviesError();
  block->modeBeforeEntering = KMGetThreadGuardMode();
  if (!(flags & 0x1)) KMSetComponentsThreadMode(1);
  return noErr;
}

OSErr ExitMoviesOnThread_priv() {
  // Asks without making anything, so a thread without a block of its own gets null here.
  MoviesPerThreadStorage* block = moviesBlock(kmStorageOwnOnly | kmStorageKnownThreadsOnly);
  if (!block || block->enterNesting == 0) return noMoviesOnThread;
  if (--block->enterNesting > 0) return noErr;
  // Read before the release below, which can free the block.
  const std::int32_t mode = block->modeBeforeEntering;
  ZeroOutMoviesError();
  KMReleasePerThreadStorage(1, kmStorageMakeShared);
  KMSetComponentsThreadMode(mode);
  return noErr;
}

void* KMGetToolboxPerThreadStorage(std::int32_t slot, Size size, KMStorageInitialiser initialiser,
                                   KMStorageDisposer disposer) {
  if (slot != 0) return nullptr;
  MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
  // The block is zeroed and already in place when the initialiser runs, so that can look it up.
  // Size, initialiser and disposer count only in the call that makes the block.
  if (!block->toolboxBlock) {
    block->toolboxBlock = std::calloc(1, static_cast<std::size_t>(size));
    if (!block->toolboxBlock) return nullptr;
    block->toolboxDisposer = disposer;
    if (initialiser) initialiser(block->toolboxBlock);
  }
  return block->toolboxBlock;
}

void KMReleaseToolboxPerThreadStorage(std::int32_t slot) {
  if (slot == 0) releaseToolboxBlock(MoviesGetPerThreadStorage(), false);
}
