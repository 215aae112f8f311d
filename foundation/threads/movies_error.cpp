#include "foundation/movies_error.h"

#include <atomic>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/thread_storage.h"
#include "host/component_frame.h"
#include "host/service_role.h"

namespace {

// Inner code judges by it whether a step has failed. So it is the thread's own, and no other thread changes it.
constinit thread_local OSErr currentError = noErr;

// But a thread that has called nothing yet, and only asks, is told what failed on those that share their movies with it.
// After that none of these is.
constinit thread_local bool hasCalled = false;
constinit thread_local std::uint32_t timesToldBefore = 0;  // when the current error was recorded

// How many sticky errors this thread has recorded.
constinit thread_local OSErr stickyErrors = 0;

// The first failure wins, also when two threads fail at once.
bool keepFirst(std::atomic<OSErr>& place, OSErr error) {
  OSErr none = noErr;
  return place.compare_exchange_strong(none, error);
}

// Plug-ins call the library as clients do, and each such call forgets the error: so what was recorded before
// is put away while a plug-in runs.
Word putErrorAway() {
  hasCalled = true;
  return std::exchange(currentError, noErr);
}
void putErrorBack(Word before) {
  if (before != Word(noErr)) currentError = before.to<OSErr>();
}

// The client's procedure calls the library too, which forgets the error. What fails there is not told again.
void tellClient(const MoviesPerThreadStorage& block, OSErr error) {
  static constinit thread_local bool isTelling = false;
  const MoviesErrorUPP procedure = block.errorProc;
  if (!procedure || isTelling) return;
  isTelling = true;
  const MoviesErrorKeeper keeper;
  procedure(error, block.errorRefCon);
  isTelling = false;
}

constexpr ComponentCallFrame frameOfCalls{putErrorAway, putErrorBack};
[[maybe_unused]] const bool isFramed = (SetComponentCallFrame(&frameOfCalls), true);
}  // namespace

std::int32_t RSetMoviesError_priv(OSErr error) {
  if (error != noErr) {
    hasCalled = true;
    const bool isFirst = currentError == noErr;
    if (isFirst) currentError = error;
    if (!IsServiceThread()) {
      MoviesPerThreadStorage& block = *MoviesGetPerThreadStorage();
      if (isFirst) timesToldBefore = block.timesTold;
      keepFirst(block.currentError, error);
    }
    if (GetAppGlobals_priv()) {
      MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
      if (keepFirst(block->stickyError, error)) ++stickyErrors;
      tellClient(*block, error);
    }
  }
  return currentError;
}

// What failed in a client's own procedure is its own matter.
MoviesErrorKeeper::~MoviesErrorKeeper() { currentError = error_; }

MoviesErrorScope::MoviesErrorScope()
    : before_(std::exchange(currentError, noErr)), stickyBefore_(stickyErrors) {}

MoviesErrorScope::~MoviesErrorScope() {
  if (before_ != noErr) currentError = before_;
}

void MoviesErrorScope::forget() {
  ZeroOutMoviesError();
  // Another thread's failure stays, where both share one.
  if (stickyErrors != stickyBefore_) ResetMoviesStickyError(noErr);
  stickyErrors = stickyBefore_;
}

void RSetInvalidMovie_priv() { RSetMoviesError_priv(invalidMovie); }
void RSetInvalidTrack_priv() { RSetMoviesError_priv(invalidTrack); }
void RSetInvalidMedia_priv() { RSetMoviesError_priv(invalidMedia); }

void ZeroOutMoviesError() {
  hasCalled = true;
  currentError = noErr;
  if (IsServiceThread()) return;
  std::atomic<OSErr>& shared = MoviesGetPerThreadStorage()->currentError;
  if (shared != noErr) shared = noErr;
}

std::int32_t RGetMoviesError_priv() { return currentError; }

OSErr GetMoviesError_priv() {
  OSErr error = currentError;
  if (!IsServiceThread()) {
    MoviesPerThreadStorage& block = *MoviesGetPerThreadStorage();
    if (!hasCalled) {
      error = block.currentError;
      if (error != noErr) ++block.timesTold;
    } else if (timesToldBefore != block.timesTold) {
      error = noErr;
    }
  }
  ZeroOutMoviesError();
  return error;
}

OSErr GetMoviesStickyError_priv() {
  return GetAppGlobals_priv() ? MoviesGetPerThreadStorage()->stickyError.load() : noMoviesOnThread;
}

void ClearMoviesStickyError_priv() {
  if (GetAppGlobals_priv()) ResetMoviesStickyError(0);
}

void ResetMoviesStickyError(OSErr value) { MoviesGetPerThreadStorage()->stickyError = value; }

void SetMoviesErrorProc_priv(MoviesErrorUPP procedure, Word refCon) {
  if (!GetAppGlobals_priv()) return;
  MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
  block->errorRefCon = refCon;
  block->errorProc = procedure;
}
