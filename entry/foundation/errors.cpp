// The calls that report the movies error or change whose it is: they leave it as it is when they begin.
#include "kinemo/errors.h"

#include "entry/enter.h"
#include "foundation/thread_storage.h"

OSErr GetMoviesError() { return GetMoviesError_priv(); }
OSErr EnterMoviesOnThread(std::uint32_t flags) { return EnterMoviesOnThread_priv(flags); }
OSErr ExitMoviesOnThread() { return ExitMoviesOnThread_priv(); }

OSErr GetMoviesStickyError() { return enter(GetMoviesStickyError_priv); }
void ClearMoviesStickyError() { enter(ClearMoviesStickyError_priv); }
void SetMoviesErrorProc(MoviesErrorUPP procedure, Word refCon) {
  enter(SetMoviesErrorProc_priv, procedure, refCon);
}
