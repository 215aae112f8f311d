#include "foundation/movies_error.h"

#include "foundation/app_globals.h"
#include "foundation/thread_storage.h"

namespace {
// The first failure wins, also when two threads that share the block fail at once.
void keepFirst(std::atomic<OSErr>& place, OSErr error) {
  OSErr none = 0;
  place.compare_exchange_strong(none, error);
}
}  // namespace

std::int32_t RSetMoviesError_priv(OSErr error) {
  MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
  if (error != noErr) {
    keepFirst(block->currentError, error);
    if (GetAppGlobals_priv()) {
      keepFirst(block->stickyError, error);
      if (MoviesErrorUPP procedure = block->errorProc) procedure(error, block->errorRefCon);
    }
  }
  return block->currentError;
}

MoviesErrorKeeper::~MoviesErrorKeeper() {
  if (error_ != noErr) keepFirst(MoviesGetPerThreadStorage()->currentError, error_);
}

MoviesErrorScope::MoviesErrorScope() {
  MoviesPerThreadStorage* block = MoviesGetPerThreadStorage();
  stickyBefore_ = block->stickyError;
  before_ = block->currentError.exchange(noErr);
}

MoviesErrorScope::~MoviesErrorScope() {
  if (before_ != noErr) MoviesGetPerThreadStorage()->currentError = before_;
}

void MoviesErrorScope::forget() {
  ZeroOutMoviesError();
  ResetMoviesStickyError(stickyBefore_);
}

void RSetInvalidMovie_priv() { RSetMoviesError_priv(invalidMovie); }
void RSetInvalidTrack_priv() { RSetMoviesError_priv(invalidTrack); }
void RSetInvalidMedia_priv() { RSetMoviesError_priv(invalidMedia); }

void ZeroOutMoviesError() { MoviesGetPerThreadStorage()->currentError = 0; }
std::int32_t RGetMoviesError_priv() { return MoviesGetPerThreadStorage()->currentError; }
OSErr GetMoviesError_priv() { return MoviesGetPerThreadStorage()->currentError.exchange(0); }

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
