// Which tracks of a movie go on with which tracks of a clip that is inserted into it.
#pragma once

#include <vector>

#include "kinemo/types.h"
#include "movie/records.h"

struct TrackPair {
  Track source, destination;  // without a destination the source needs a new track
  bool referencesAgree;       // what both refer to is paired too
};

// All tracks that a movie has now.
inline std::vector<Track> tracksOf(Movie movie) {
  return {(*movie)->tracks, (*movie)->tracks + (*movie)->trackCount};
}

// One for each track of the clip, in its order. Only tracks that are there now are paired.
std::vector<TrackPair> pairTracks(Movie clip, Movie movie);
