// A second movie that plays what a movie plays now. What is stored of one does not tell all of that.
#pragma once

#include <vector>

#include "kinemo/movie_creation.h"
#include "kinemo/types.h"

// Stores the movie and opens it again, with these wishes besides. What is not stored is taken along: the data
// that a name would not lead to, which tracks are on, how they sound, the time and the selection. The copy
// chooses no tracks by itself.
[[nodiscard]] OSErr copyAsItIs(Movie movie, std::vector<KMNewMovieProperty> wishes, Movie* copy);

// The same of a part; described in kinemo/movie_parts.h.
[[nodiscard]] OSErr KMCopyMoviePart_priv(Movie movie, Track onlyTrack, TimeValue start, TimeValue duration,
                                         Movie* part);

// For a movie that is opened later, or by somebody else: what has to be stored beside it, and what makes it play
// like that.
[[nodiscard]] OSErr getWhatPlays(Movie movie, Handle stored);
void playAsStored(Movie movie, Handle stored);
