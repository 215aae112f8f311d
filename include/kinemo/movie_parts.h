// For exporters: a part of a movie as a movie of its own.
#pragma once

#include "kinemo/types.h"

extern "C" {

// The part plays what the movie plays now, also what is not stored of that, and reads the same data. With an only
// track it has no other one, and that is on, whichever language the movie plays. The caller disposes of it.
OSErr KMCopyMoviePart(Movie movie, Track onlyTrack, TimeValue start, TimeValue duration, Movie* part);

}  // extern "C"
