// Coordinates and counts where only 16 bits are kept.
#pragma once

#include <cstdint>

#include "host/types.h"

// The nearest number that fits into 16 bits.
constexpr std::int16_t cut(std::int64_t value) {
  return static_cast<std::int16_t>(value < INT16_MIN ? INT16_MIN : value > INT16_MAX ? INT16_MAX : value);
}

constexpr Rect rectOf(std::int64_t top, std::int64_t left, std::int64_t bottom, std::int64_t right) {
  return {cut(top), cut(left), cut(bottom), cut(right)};
}
