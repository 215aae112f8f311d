// What other subsystems call of movies, tracks and media.
#pragma once

#include "movie/records.h"

// Serves one movie for the current time; the flags are those of movie tasking.
OSErr TaskMovie_priv(Movie movie, std::uint32_t flags, std::uint32_t* result);

// Takes a movie down with all it has. Does nothing when it is not in the calling thread's list.
void DisposeMovie_priv(Movie movie);

// Calls the procedure for every media of the movie, also after a failure; answers the first error and records
// it.
using MediaProc = OSErr (*)(Media media, Word refCon);
OSErr ForEachMedia_priv(Movie movie, MediaProc procedure, Word refCon);
