// Calls that keep the library, and what goes when a program has left it.
#include "foundation/library_in_use.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "foundation/mutexes.h"
#include "foundation/spread.h"
#include "foundation/thread_storage.h"
#include "host/service_role.h"
#include "movie/in_use.h"
#include "movie/procedures.h"
#include "movie/time_base.h"

namespace {

// The threads that are in calls. A single count would be written by all of them all the time, and each would wait for
// the others: so few threads share one.
struct alignas(cacheLineSize) ThreadsInCalls {
  std::atomic<std::int32_t> count;
};
constinit ThreadsInCalls threadsInCalls[64]{};

std::atomic<std::int32_t>& nextCount() {
  static constinit std::atomic<std::uint32_t> next{0};
  return threadsInCalls[next++ % std::size(threadsInCalls)].count;
}

// A call that begins meanwhile may be missed: it looks whether the library is being taken down.
bool isAnyThreadInCall() {
  return std::any_of(std::begin(threadsInCalls), std::end(threadsInCalls),
                     [](const ThreadsInCalls& each) { return each.count > 0; });
}

// The calls that this thread is in, and where the first one was counted.
constinit thread_local struct {
  std::int32_t count;
  std::atomic<std::int32_t>* threads;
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
  if (!isAnyThreadInCall() && globals && process.isLeft.exchange(false)) {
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
  if (!ownCalls.threads) ownCalls.threads = &nextCount();
  ++*ownCalls.threads;
  ++block->calls;
  if (block->isTakenDown) waitForOthers(block->takingDown);
  if (process.isTakenDown) MutexHold wait(process.enteringMutex);
}

LibraryInUse::~LibraryInUse() {
  if (!isCounted_) return;
  if (ownCalls.count == 1) {  // what goes now makes such calls too
    ProcessRecord& process = processRecord();
    if (--ownCalls.block->calls == 0 && ownCalls.block->isLeft) leaveTogether(ownCalls.block);
    --*ownCalls.threads;
    if (process.isLeft && !isAnyThreadInCall()) endLibrary();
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
  callAtMoviesDisposal();
}

bool isLibraryLeft() { return processRecord().isLeft && MoviesGetPerThreadStorage()->isLeft; }
