// The rule by which coordinates are mapped from one rectangle onto another, everywhere.
#pragma once

#include <cstdint>

#include "host/grevel/geometry.h"

constexpr std::int16_t cut(std::int64_t value) {
  return static_cast<std::int16_t>(value < -32768 ? -32768 : value > 32767 ? 32767 : value);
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
