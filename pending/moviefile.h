// While stored movies cannot be read, a test can say what is in one.
#pragma once

#include <functional>

#include "kinemo/stored_movies.h"

extern std::function<OSErr(PublicMovieReadState* state, Movie movie)> storedMovie;

// While movies do not arrive bit by bit, a test can say how much of one is there.
struct ArrivingMovie {
  bool needsTimeTable = false, needsExtentTable = false;
  TimeValue loadedTime = 0;
  bool playsThrough = false;
  std::int32_t status = -1;  // what its monitor answers; below 0: it has none
};
extern ArrivingMovie arrivingMovie;
