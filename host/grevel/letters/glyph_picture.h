// One letter as pixels.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "host/grevel/pixel.h"

// How much of each pixel the letter covers, or, for emoji, its colours, which are multiplied by their alpha.
struct GlyphPicture {
  // From the pixel in which the letter begins on the baseline to the upper left one.
  int left = 0, top = 0;
  int width = 0, height = 0;
  std::vector<std::uint8_t> weights;
  std::vector<Pixel> colors;
};

// One at its place in a port.
struct PlacedPicture {
  int h, v;  // of its upper left pixel
  std::shared_ptr<const GlyphPicture> picture;
};
