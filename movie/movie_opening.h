// What every way of opening a stored movie has in common.
#pragma once

#include "kinemo/stored_movies.h"
#include "movie/movie.h"

// Makes the movie, or adds to the one that `movie` holds (flag addToExistingMovie), and finds its data. A
// data reference that is not found is recorded as the movies error and leaves its track disabled; only when
// none is found there is no movie. The data reference is where the movie is stored; a reference of the movie
// to its own file is replaced by it. `dataRefWasChanged` and the options may be NULL.
[[nodiscard]] OSErr PrivateGetMoviePublicMovie_priv(PublicMovieReadState* state, Movie* movie,
                                                    std::uint32_t flags, bool* dataRefWasChanged,
                                                    Handle dataRef, OSType dataRefType,
                                                    const MovieCreationOptions* options);

// Tells the media that their movie is complete, and makes the movie ready for its client. After a failure the
// movie is disposed of, unless the flags say that it was there before.
[[nodiscard]] OSErr PrivateGetMoviePublicMovieComplete_priv(Movie* movie, std::uint32_t flags);

// Gives a movie that is there the contents, the settings and the time of the other one, which goes.
[[nodiscard]] OSErr moveInto(Movie existing, Movie other);

// Those flags that hold as long as the movie lives.
void keepCreationFlags(Movie movie, std::uint32_t flags);

// Flags of both, beside those of kinemo/movies.h.
enum MovieOpeningFlags : std::uint32_t {
  addToExistingMovie = 0x40,
  dontCompleteMedia = 0x80,
};
