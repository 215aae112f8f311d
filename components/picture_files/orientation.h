#pragma once

#include "host/grevel.h"

// How cameras store what they held upright, or turned. Numbers from 1 to 8 name the side of the picture that
// the first row is, and the one that the first column is.
class Orientation {
 public:
  explicit Orientation(std::uint32_t number = 1)
      : isTurned(number >= 5 && number <= 8),
        startsRight_(number == 2 || number == 3 || number == 7 || number == 8),
        startsBelow_(number == 3 || number == 4 || number == 6 || number == 7) {}

  // Where a stored pixel is seen.
  Point place(std::int32_t h, std::int32_t v, std::int32_t columns, std::int32_t rows) const {
    const auto across = static_cast<std::int16_t>(startsRight_ ? columns - 1 - h : h);
    const auto down = static_cast<std::int16_t>(startsBelow_ ? rows - 1 - v : v);
    return isTurned ? Point{across, down} : Point{down, across};
  }
  bool isTurned;  // rows are columns

 private:
  bool startsRight_, startsBelow_;
};
