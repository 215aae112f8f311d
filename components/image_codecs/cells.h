// Cells of 4 by 4 pixels in a strip of four rows.
#pragma once

#include <algorithm>
#include <array>

#include "strip.h"

inline constexpr int cellSide = 4;
inline constexpr int cellPixels = cellSide * cellSide;

template <class Pixel>
using Cell = std::array<Pixel, cellPixels>;

inline int cellsIn(int width) { return (width + cellSide - 1) / cellSide; }

// The pixels of a cell; those outside of the strip are like the nearest ones inside.
template <class Pixel, class Read>
Cell<Pixel> readCell(const Strip& strip, int cell, Read read) {
  Cell<Pixel> pixels;
  for (int i = 0; i < cellPixels; ++i) {
    const int h = std::min(cell * cellSide + i % cellSide, strip.width - 1);
    pixels[static_cast<std::size_t>(i)] = read(strip.row(std::min(i / cellSide, strip.height - 1)), h);
  }
  return pixels;
}

template <class Pixel, class Write>
void writeCell(const Strip& strip, int cell, const Cell<Pixel>& pixels, Write write) {
  for (int i = 0; i < cellPixels; ++i) {
    const int h = cell * cellSide + i % cellSide, v = i / cellSide;
    if (h < strip.width && v < strip.height) write(strip.row(v), h, pixels[static_cast<std::size_t>(i)]);
  }
}
