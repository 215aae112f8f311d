// Coordinates and counts where only 16 bits are kept.
#pragma once

#include <cstdint>

// The nearest number that fits into 16 bits.
constexpr std::int16_t cut(std::int64_t value) {
  return static_cast<std::int16_t>(value < INT16_MIN ? INT16_MIN : value > INT16_MAX ? INT16_MAX : value);
}
