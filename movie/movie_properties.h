// Properties of movies, by class and identifier.
#pragma once

#include "movie/records.h"

OSErr KMSetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value);
