#include "movie/movie.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/handles.h"
#include "movie/tasking.h"

OSErr TaskMovie_priv(Movie, std::uint32_t, std::uint32_t*) { return 0; }
void DisposeMovie_priv(Movie) {}
OSErr ForEachMedia_priv(Movie, MediaProc, Word) { return 0; }

OSErr CopyHandleData_priv(Handle from, Handle to) {
  return QRMemPtrToXHand(*from, to, QRMemGetHandleSize(from));
}
