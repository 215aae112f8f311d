// Finding the data of a movie that is being opened.
#pragma once

#include "movie/movie.h"

// Where the movie is stored, which a reference of the movie to its own file stands for; the handle may be
// NULL.
struct MovieLocation {
  Handle dataRef;
  OSType type;
};

struct DataRefsFound {
  OSErr error = 0;  // why the search ended before its end
  bool hasReferences = false;
  bool any = false;      // of them can be used
  bool changed = false;  // the data of one lies elsewhere than the movie says
  OSErr firstFailure = 0, lastFailure = 0;
};

// Resolves every data reference of every media. Those that are not found are marked (dataRefWasNotResolved),
// and equal references share what comes out. What the movie may not use is taken out of it.
DataRefsFound resolveDataRefs(Movie movie, std::uint32_t flags, MovieLocation location,
                              const PublicMovieReadState& reading);
