// Opening the movie that a data reference names, in whatever format it is.
#pragma once

#include "movie/movie.h"

// `id` may be NULL: the movie's resource in a file, see NewMovieFromFile. The options may be NULL.
[[nodiscard]] OSErr NewMovieFromDataRefPriv_priv(Movie* movie, std::uint32_t flags, std::int16_t* id,
                                                 Handle dataRef, OSType dataRefType,
                                                 const MovieCreationOptions* options);
