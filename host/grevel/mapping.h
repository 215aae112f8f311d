// How coordinates are moved, and mapped from one rectangle onto another, everywhere.
#pragma once

#include <cstdint>

#include "host/cut.h"
#include "host/grevel/geometry.h"

constexpr int widthOf(const Rect& r) { return r.right - r.left; }
constexpr int heightOf(const Rect& r) { return r.bottom - r.top; }

constexpr Rect moved(const Rect& r, int dh, int dv) {
  return {cut(r.top + dv), cut(r.left + dh), cut(r.bottom + dv), cut(r.right + dh)};
}

// Divides and rounds to the nearest, halves up. The divisor is not 0.
constexpr std::int64_t nearestQuotient(std::int64_t a, std::int64_t b) {
  if (b < 0) {
    a = -a;
    b = -b;
  }
  const std::int64_t twice = 2 * a + b;
  return twice / (2 * b) - (twice % (2 * b) < 0);
}

// Moves and scales one coordinate as the line from `from` to `fromEnd` becomes the one from `to` to `toEnd`.
constexpr std::int16_t mapped(int value, int from, int fromEnd, int to, int toEnd) {
  if (fromEnd == from) return cut(to);
  return cut(to + nearestQuotient((std::int64_t{value} - from) * (toEnd - to), fromEnd - from));
}
