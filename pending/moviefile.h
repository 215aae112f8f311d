// While movies do not arrive bit by bit, a test can say how much of one is there.
#pragma once

#include "kinemo/types.h"

struct ArrivingMovie {
  bool needsTimeTable = false, needsExtentTable = false;
  TimeValue loadedTime = 0;
  bool playsThrough = false;
  std::int32_t status = -1;  // what its monitor answers; below 0: it has none
};
extern ArrivingMovie arrivingMovie;
