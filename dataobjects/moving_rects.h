// Rectangles that clients move by one of their edges or corners.
#pragma once

#include <algorithm>

#include "host/cut.h"

// As far as all of it has coordinates: it keeps its size.
inline void moveRect(Rect* rect, std::int64_t down, std::int64_t right) {
  const auto move = [](std::int16_t& low, std::int16_t& high, std::int64_t by) {
    by = std::clamp<std::int64_t>(by, INT16_MIN - low, INT16_MAX - high);
    low = cut(low + by);
    high = cut(high + by);
  };
  move(rect->top, rect->bottom, down);
  move(rect->left, rect->right, right);
}
