// A graphics processor that only counts what is asked of it.
#pragma once

#include <atomic>

#include "host/opengl.h"

struct GraphicsRecord {
  std::atomic<int> pictures, white, contexts;  // quadrilaterals and empty frames drawn, contexts there are
  std::int32_t place[4];                       // of the surface in the window, from below
};
