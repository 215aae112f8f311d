// Tracks that play through the movie's audio context.
#pragma once

#include "movie/records.h"

bool trackWantsAudioContext(Track track);

// The movie's audio context; a movie without one first gets one for the default output device. NULL when that
// fails.
KMAudioContext assureMovieAudioContext(Movie movie);
