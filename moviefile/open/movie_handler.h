// The data handler through which a movie is opened.
#pragma once

#include "host/components.h"
#include "movie/movie.h"

// Opens it as the client's options want it, which may be NULL. The security policy may refuse the data.
// `inPlaceOf`: the movie that the new one goes into, or NULL.
[[nodiscard]] OSErr openMovieHandler(Handle dataRef, OSType type, const MovieCreationOptions* options,
                                     Movie inPlaceOf, OwnedInstance* handler);
