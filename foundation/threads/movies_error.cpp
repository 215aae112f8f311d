#include "foundation/movies_error.h"

#include "foundation/app_globals.h"
#include "foundation/thread_storage.h"
#include "host/component_frame.h"
#include "host/service_role.h"

namespace {
// The library's own threads share the block of clients that never entered, and would hide their error.
constinit thread_local std::atomic<OSErr> errorOfServiceThread = noErr;

std::atomic<OSErr>& currentError() {
  return IsServiceThread() ? errorOfServiceThread : MoviesGetPerThreadStorage()->currentError;
}

// The first failure wins, also when two threads that share the block fail at once.
void keepFirst(std::atomic<OSErr>& place, OSErr error) {
  OSErr none = 0;
  place.compare_exchange_strong(none, error);
}

// Plug-ins call the library as clients do, and each such call forgets the error: so what was recorded before
// is put away while a plug-in runs. Without an error, which is nearly always, this costs one look.
Word putErrorAway() {
  std::atomic<OSErr>& current = currentError();
  return current == noErr ? noErr : current.exchange(noErr);
}
void putErrorBack(Word before) {
  if (before != Word(noErr)) currentError() = before.to<OSErr>();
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
    keepFirst(currentError(), error);
    if (GetAppGlobals_priv()) {
      MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
      keepFirst(block->stickyError, error);
      tellClient(*block, error);
    }
  }
  return currentError();
}

// What failed in a client's own procedure is its own matter.
MoviesErrorKeeper::~MoviesErrorKeeper() { currentError() = error_; }

MoviesErrorScope::MoviesErrorScope() {
  stickyBefore_ = MoviesGetPerThreadStorage()->stickyError;
  before_ = currentError().exchange(noErr);
}

MoviesErrorScope::~MoviesErrorScope() {
  if (before_ != noErr) currentError() = before_;
}

void MoviesErrorScope::forget() {
  ZeroOutMoviesError();
  ResetMoviesStickyError(stickyBefore_);
}

void RSetInvalidMovie_priv() { RSetMoviesError_priv(invalidMovie); }
void RSetInvalidTrack_priv() { RSetMoviesError_priv(invalidTrack); }
void RSetInvalidMedia_priv() { RSetMoviesError_priv(invalidMedia); }

void ZeroOutMoviesError() { currentError() = 0; }
std::int32_t RGetMoviesError_priv() { return currentError(); }
OSErr GetMoviesError_priv() { return currentError().exchange(0); }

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
