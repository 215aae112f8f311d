// The pixels behind a bitmap or pixel map, as they are now. Blocks never move by themselves, so a surface
// holds until somebody changes the record or its pixels: make a new one after every call to the outside.
#pragma once

#include <cstdint>
#include <span>

#include "host/grevel/colors/color_tables.h"
#include "host/grevel/pixel.h"
#include "host/grevel/pixels.h"

struct Surface {
  Surface() = default;
  explicit Surface(const BitMap* record);
  explicit Surface(PixMapHandle map) : Surface(map ? *map : nullptr) {}

  // False: there are no pixels that may be touched, or of a format that only PlainPart can read.
  explicit operator bool() const { return base != nullptr; }
  std::uint8_t* row(int v) const { return base + (v - bounds.top) * rowBytes; }
  int width() const { return bounds.right - bounds.left; }

  std::uint8_t* base = nullptr;  // the first pixel
  std::ptrdiff_t rowBytes = 0;
  Rect bounds{};
  int depth = 0;                      // bits of a pixel: 1, 2, 4, 8, 16 or 32
  std::span<const ColorSpec> colors;  // up to depth 8
  bool isPixelMap = false;
};

// The bytes from one row to the next, also when they stand in the extension.
std::int32_t rowLength(const BitMap* record);

// The value of a colour in these pixels: the nearest entry of the table, or the bits themselves, opaque at
// depth 32.
std::uint32_t pixelValue(const Surface& surface, const RGBColor& color);

// The colours of all pixel values up to depth 8.
struct Palette {
  explicit Palette(const Surface& surface);
  Pixel colors[256];
};

// Reads `count` pixels of a row from column `h` on, all within the bounds. The palette is the surface's.
void readPixels(const Surface& surface, const Palette& palette, int v, int h, int count, Pixel* out);

// Writes pixels of a row. The matcher is for the surface's colours; NULL above depth 8.
void writePixels(const Surface& surface, ColorMatcher* matcher, int v, int h, int count, const Pixel* in);
