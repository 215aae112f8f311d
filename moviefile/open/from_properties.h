// Opening a movie by a list of properties. The call is described in kinemo/movie_creation.h.
#pragma once

#include "kinemo/movie_creation.h"

[[nodiscard]] OSErr NewMovieFromProperties_priv(std::uint32_t inputCount, KMNewMovieProperty* input,
                                                std::uint32_t outputCount, KMNewMovieProperty* output,
                                                Movie* movie);
