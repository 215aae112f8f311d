// The end of a movie.
#pragma once

#include "kinemo/types.h"

// Frees the movie with all it has, also one that is only half made and in no list yet.
void takeDownMovie(Movie movie);
