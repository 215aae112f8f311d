// Going through the tracks of a movie while clients are called.
#pragma once

#include <cstddef>

#include "kinemo/types.h"

// They may dispose of tracks, add some and reorder them: each that is left has its turn.
//
//   for (TrackWalk walk(movie); const Track track = walk.next();) tell(track);
class TrackWalk {
 public:
  explicit TrackWalk(Movie movie) : movie_(movie) {}
  Track next();  // NULL behind the last one, and when the movie is gone

 private:
  const Movie movie_;
  Track latest_ = nullptr, following_ = nullptr;
  std::ptrdiff_t place_ = 0;  // of the latest
};
