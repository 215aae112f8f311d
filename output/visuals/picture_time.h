// The time of the picture that was seen last, for movies that stop.
#pragma once

#include "host/mirel/owned.h"
#include "kinemo/types.h"

struct PictureTime {
  TimeRecord lastTime{};  // of the movie, after its last pass or its last jump
  // The time of the picture that was seen before that, as the context has it. While the context still has the
  // same, it knows nothing of where the movie is now.
  Owned<MRTypeRef> beforeJump;
};
