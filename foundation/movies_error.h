// The movies error of the calling thread: what operations record and entry points clear.
#pragma once

#include "kinemo/errors.h"

// Records a failure; 0 changes nothing. The first one since the last clear stays the current error, which is
// also the answer, so that an operation can end with `return RSetMoviesError_priv(error)`.
std::int32_t RSetMoviesError_priv(OSErr error);
// Records the result of an operation and answers just that, whatever failed earlier in the same call.
inline OSErr recorded(OSErr error) {
  RSetMoviesError_priv(error);
  return error;
}
void RSetInvalidMovie_priv();
void RSetInvalidTrack_priv();
void RSetInvalidMedia_priv();

// Forgets the current error, as every entry point does first.
void ZeroOutMoviesError();

// The current error; the second form also clears it.
std::int32_t RGetMoviesError_priv();
[[nodiscard]] OSErr GetMoviesError_priv();

// Keeps the current error while the client's procedures are called, whose own calls of the library clear it.
// Around plug-ins the component registry does that.
class MoviesErrorKeeper {
 public:
  MoviesErrorKeeper() : error_(static_cast<OSErr>(RGetMoviesError_priv())) {}
  ~MoviesErrorKeeper();
  MoviesErrorKeeper(const MoviesErrorKeeper&) = delete;
  MoviesErrorKeeper& operator=(const MoviesErrorKeeper&) = delete;

 private:
  OSErr error_;
};

// Around steps that tell of their failure by the movies error only. An older error is hidden from them, and
// comes back at the end of the scope in place of theirs.
class MoviesErrorScope {
 public:
  MoviesErrorScope();
  ~MoviesErrorScope();
  MoviesErrorScope(const MoviesErrorScope&) = delete;
  MoviesErrorScope& operator=(const MoviesErrorScope&) = delete;

  // The first failure of the steps so far.
  [[nodiscard]] OSErr error() const { return static_cast<OSErr>(RGetMoviesError_priv()); }
  // Another way worked: what failed in this scope is no error, nor a sticky one.
  void forget();

 private:
  OSErr before_, stickyBefore_;
};

[[nodiscard]] OSErr GetMoviesStickyError_priv();
void ClearMoviesStickyError_priv();
// Puts a saved sticky error back.
void ResetMoviesStickyError(OSErr value);
void SetMoviesErrorProc_priv(MoviesErrorUPP procedure, Word refCon);
