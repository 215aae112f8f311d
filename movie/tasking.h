// Serving movies.
#pragma once

#include "movie/records.h"

// Serves one movie for the current time; the flags are those of movie tasking.
OSErr TaskMovie_priv(Movie movie, std::uint32_t flags, std::uint32_t* result);

// Lets the movie's idle manager ask for a pass when the movie has something to do.
void setupNextTaskMovieTime_priv(Movie movie);

// Tells a media handler of its track's display matrix, its clip, or both. The clip is what the track shows
// now.
void CallMediaMatrixChanged_priv(Media media, bool matrixChanged, bool clipChanged);
