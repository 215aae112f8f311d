#include "movie/movie.h"
#include "kinemo/errors.h"
#include "movie/tasking.h"

OSErr TaskMovie_priv(Movie, std::uint32_t, std::uint32_t*) { return 0; }
void DisposeMovie_priv(Movie) {}
OSErr ForEachMedia_priv(Movie, MediaProc, Word) { return 0; }

