// Opening stored movies.
#pragma once

#include "kinemo/types.h"

// A new movie from what the data reference names. The ID, which may be NULL, is that of the movie's resource.
[[nodiscard]] OSErr NewMovieFromDataRef_priv(Movie* movie, std::uint32_t flags, std::int16_t* id,
                                             Handle dataRef, OSType dataRefType);

// Tells a client that wanted to know it that the movie has its tracks now.
void callMovieStructureAvailableCallbackIfNecessary(Movie movie);
