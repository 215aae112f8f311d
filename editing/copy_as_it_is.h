// A second movie that plays what a movie plays now.
#pragma once

#include <vector>

#include "kinemo/movie_creation.h"
#include "kinemo/types.h"

// Stores the movie and opens it again, with these wishes besides. What is not stored is taken along: the data
// that a name would not lead to, which tracks are on, how they sound, the time and the selection. The copy
// chooses no tracks by itself.
[[nodiscard]] OSErr copyAsItIs(Movie movie, std::vector<KMNewMovieProperty> wishes, Movie* copy);
