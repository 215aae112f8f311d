// Colours, colour tables and inverse tables.
#pragma once

#include "host/types.h"

// A colour table, as it lies in files and image descriptions. Entry i is the colour of pixel value i. It is a
// plain handle of 8 + 8n bytes: the memory calls copy and dispose of it.
struct ColorSpec {
  Big<std::uint16_t> value, red, green, blue;
  constexpr RGBColor color() const { return {red, green, blue}; }
};
struct ColorTable {
  Big<std::uint32_t> seed;  // tells tables apart: equal seeds, equal colours
  Big<std::uint16_t> flags;
  Big<std::int16_t> last;  // the number of entries - 1
  ColorSpec entries[1];
};
static_assert(sizeof(ColorTable) == 16);
using CTabHandle = ColorTable**;

// A new copy of a standard table, whose seed is its number: 1, 2, 4 and 8 for the colours of these depths,
// 33, 34, 36 and 40 for their greys. The first entry is white, the last one black. NULL for any other number.
CTabHandle GetCTable(std::int16_t id);

// A fresh seed, from 1024 up, for a table of one's own. Any thread may ask.
std::uint32_t GetCTSeed();

// The pixel value of a colour on the current device, the nearest one if it has no such colour; and back.
std::uint32_t Color2Index(const RGBColor* color);
void Index2Color(std::uint32_t index, RGBColor* color);

// For every colour in `resolution` bits per channel the index of the nearest entry of a colour table. The
// cell of a colour is ((red << resolution) | green) << resolution | blue, from the high bits of each channel.
struct InverseTable {
  std::uint32_t seed;  // of the colour table
  std::int16_t resolution;
  std::uint8_t cells[2];
};
using ITabHandle = InverseTable**;

// Fills in the inverse table of a colour table. NULL and 0 stand for the current device's. GVError() tells of
// failures: memFullErr, paramErr for a resolution that is not 3, 4 or 5.
void MakeITable(CTabHandle colors, ITabHandle inverse, std::int16_t resolution);
