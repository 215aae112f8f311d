// Pixels in memory in any format of the table, row by row. A row may begin and end within a block: the other
// pixels of that block stay as they are.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/pixel_formats.h"

struct PixelArea {
  struct Plane {
    std::uint8_t* start = nullptr;
    std::ptrdiff_t rowBytes = 0;
  };

  const PixelFormat* format = nullptr;
  int width = 0;
  std::array<Plane, 3> planes{};
  bool is709 = false;  // the matrix of video

  std::uint8_t* row(int y, std::size_t plane = 0) const {
    return planes[plane].start + y / format->planes[plane].rows * planes[plane].rowBytes;
  }
};

// To and from 32.
void readRow(const PixelArea& area, int x, int y, int count, std::uint8_t* argb);
void writeRow(const PixelArea& area, int x, int y, int count, const std::uint8_t* argb);

// Every value is the nearest that the other format has, if both have more than 8 bits or are of one kind. Else 8
// bits of each are looked at.
void copyRow(const PixelArea& from, int fromX, int fromY, const PixelArea& to, int toX, int toY, int count);

// Replaces each brightness, or each colour, by the entry of a table for all numbers of 16 bits. Brightness of
// video lies between 16 and 235 times 256 in it.
void mapRow(const PixelArea& area, int x, int y, int count, const std::uint16_t* table);
