// Writing a movie, without its samples, as it is stored.
#pragma once

#include "kinemo/stored_movies.h"

// Writes the atom 'moov' to the state's target, see write_target.h. Dates and the current time in the movie
// are those of now.
[[nodiscard]] OSErr PrivateMakePublicMovie_priv(Movie movie, PublicMovieWriteState* state);
