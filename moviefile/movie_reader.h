// Reading stored movies.
#pragma once

#include "kinemo/types.h"

// The bytes of a stored movie, and how far they have been read.
struct PublicMovieReadState;

// Reads the stored movie into this one.
[[nodiscard]] OSErr GetPublicMovie_priv(PublicMovieReadState* state, Movie movie);
