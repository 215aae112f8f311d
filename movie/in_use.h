// Movies that an operation works on while clients are told of its progress.
#pragma once

#include <vector>

#include "kinemo/types.h"

// A client may dispose of the movie or of its tracks meanwhile, or leave the library, as programs do when the
// user quits. The records stay for as long as this lives, and so does the library.
class MovieInUse {
 public:
  explicit MovieInUse(Movie movie);
  ~MovieInUse();
  MovieInUse(const MovieInUse&) = delete;
  MovieInUse& operator=(const MovieInUse&) = delete;

 private:
  const Movie movie_;
  std::vector<Track> tracks_;
};
