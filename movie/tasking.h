// Serving movies inside the library. The calls that clients have too are described in kinemo/movie_tasking.h.
#pragma once

#include "kinemo/movie_tasking.h"
#include "kinemo/types.h"

void MoviesTask_priv(Movie movie, std::int32_t maxMilliseconds);
void TaskMovie_priv(Movie movie, std::uint32_t flags, std::uint32_t* outFlags);
bool IsMovieDone_priv(Movie movie);

// Of threads that share their movies each belongs to the one that gives it its turns, whoever has opened it.
void takeOver(Movie movie);

// Something has changed that only a pass brings to the screen.
void wantTask(Movie movie);
// Lets the movie's idle manager ask for a pass when the movie has something to do.
void setupNextTaskMovieTime_priv(Movie movie);

// Tells a media handler of its track's display matrix, its clip, or both. The clip is what the track shows
// now.
void CallMediaMatrixChanged_priv(Media media, bool matrixChanged, bool clipChanged);
