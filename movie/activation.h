// Active movies, the part of a movie that plays, and getting ready to play.
#pragma once

#include "movie/records.h"

void SetMovieActive_priv(Movie movie, bool active);

// Only this part plays; a start of -1 stands for the whole movie.
void SetMovieActiveSegment_priv(Movie movie, TimeValue start, TimeValue duration);

// Lets the media prepare to play from a time at a rate. The first form records its result.
OSErr PrerollMovie_priv(Movie movie, TimeValue time, Fixed rate);
OSErr PrivatePrerollMovie_priv(Movie movie, TimeValue time, Fixed rate);
