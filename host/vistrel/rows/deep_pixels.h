// Pixels in 16 bits for each number, and what these are in pixels of another kind.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/vistrel/rows/rows.h"

struct DeepPixels {
  static constexpr int most = 192;  // in whole blocks of every format

  // As in a format's row; alpha and colours from 0 to 65535.
  std::array<std::array<std::uint16_t, most>, 4> parts;

  void copyPixels(const DeepPixels& from, int first, int to, int count);

  // From the numbers of one area to those of the other.
  void change(const PixelArea& from, const PixelArea& to, int count);

  // To and from 32. Video of 8 bits becomes the same as on the fast ways.
  void toARGB(const PixelArea& area, int count, std::uint8_t* argb);
  void fromARGB(const PixelArea& area, int count, const std::uint8_t* argb);
};

// Whether no number means anything else in the other area.
bool areOfOneKind(const PixelArea& from, const PixelArea& to);
