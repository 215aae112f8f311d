// Films whose picture is turned, but lies beside its place since nobody has moved it back, as telephones
// write them.
#pragma once

#include <vector>

#include "host/matrix.h"
#include "kinemo/types.h"

// While it lives, the pictures of one movie lie where they are to go in another one, whose pictures would
// else have them beside it. What is only copied into an empty movie stays where it is.
class PicturesInPlace {
 public:
  PicturesInPlace(Movie from, Movie to);
  ~PicturesInPlace();
  PicturesInPlace(const PicturesInPlace&) = delete;
  PicturesInPlace& operator=(const PicturesInPlace&) = delete;

 private:
  std::vector<Track> moved_;
  FixedPoint corner_{}, goal_{};
};
