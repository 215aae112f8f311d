// Calls that keep the library, and what goes when a program has left it.
#include "foundation/library_in_use.h"

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "foundation/mutexes.h"
#include "foundation/thread_storage.h"
#include "host/service_role.h"
#include "movie/in_use.h"
#include "movie/time_base.h"

namespace {

// The calls that this thread is in, and where the first one was counted.
constinit thread_local struct {
  std::int32_t count;
  MoviesPerThreadStorage* block;
} ownCalls{};

// The films of a thread, or of all that share them, go with the last call that works with one. A call that begins just
// now on another thread either is counted already, or waits until this is over.
void leaveTogether(MoviesPerThreadStorage* block) {
  AtWork takingDown(block->takingDown);
  block->isTakenDown = true;
  if (block->calls == 0 && block->isLeft.exchange(false) && processRecord().isLeft) {
    const MoviesErrorKeeper error;
    forgetThreadsProcedures();  // ExitMovies may have returned long ago, on another thread
    takeDownThread();
  }
  takingDown.leave();
  const Lock lock(workplaces);
  // Another thread may have come to the end of its call as well.
  block->isTakenDown = block->takingDown.newest != nullptr;
}

// The same for what all threads have together.
void endLibrary() {
  ProcessRecord& process = processRecord();
  MutexHold entering(process.enteringMutex);
  process.isTakenDown = true;
  AppGlobals* const globals = GetAppGlobals_priv();
  if (process.calls == 0 && globals && process.isLeft.exchange(false)) {
    const MoviesErrorKeeper error;
    takeDownApplication(globals);
  }
  process.isTakenDown = false;
}

}  // namespace

LibraryInUse::LibraryInUse() : isCounted_(!IsServiceThread()) {
  if (!isCounted_ || ownCalls.count++ > 0) return;
  ProcessRecord& process = processRecord();
  MoviesPerThreadStorage* const block = ownCalls.block = MoviesGetPerThreadStorage();
  ++process.calls;
  ++block->calls;
  if (block->isTakenDown) waitForOthers(block->takingDown);
  if (process.isTakenDown) MutexHold wait(process.enteringMutex);
}

LibraryInUse::~LibraryInUse() {
  if (!isCounted_) return;
  if (ownCalls.count == 1) {  // what goes now makes such calls too
    ProcessRecord& process = processRecord();
    if (--ownCalls.block->calls == 0 && ownCalls.block->isLeft) leaveTogether(ownCalls.block);
    if (--process.calls == 0 && process.isLeft) endLibrary();
  }
  --ownCalls.count;
}

void endProcedures() {
  MoviesPerThreadStorage* const block = MoviesGetPerThreadStorage();
  endThreadsCallBacks(block);
  block->idle.taskSooner.uninstallAll();
  forgetProceduresInCall();
  waitForTurns();
  callAtThreadsDisposal(block);
}

bool isLibraryLeft() { return processRecord().isLeft && MoviesGetPerThreadStorage()->isLeft; }
