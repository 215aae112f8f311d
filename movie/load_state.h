// How far a movie can be played while its data is still arriving.
#pragma once

#include "movie/records.h"

// -1 after an error, 10000 playable, 20000 playable to the end, 100000 complete.
std::int32_t GetMovieLoadState_priv(Movie movie);
std::int32_t KMGetMoviePlayabilityState_priv(Movie movie);
