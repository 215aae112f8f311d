// Which tracks of a movie go on with which tracks of a clip that is inserted into it.
#pragma once

#include <vector>

#include "kinemo/types.h"

struct TrackPair {
  Track source, destination;  // without a destination the source needs a new track
  bool referencesAgree;       // what both refer to is paired too
};

// One for each track of the clip, in its order. Only tracks that are there now are paired.
std::vector<TrackPair> pairTracks(Movie clip, Movie movie);
