// The pixels behind a bitmap or pixel map, pinned for as long as the object lives.
#pragma once

#include <cstdint>

#include "host/grevel/pixels.h"

class Surface {
 public:
  explicit Surface(const BitMap* record);
  ~Surface();
  Surface(const Surface&) = delete;
  Surface& operator=(const Surface&) = delete;

  // False: there are no pixels to touch, or of a kind that Grevel does not know.
  explicit operator bool() const { return base != nullptr; }
  std::uint8_t* row(int v) const { return base + (v - bounds.top) * rowBytes; }

  std::uint8_t* base = nullptr;  // the first pixel
  std::ptrdiff_t rowBytes = 0;
  Rect bounds{};
  int depth = 0;                // bits of a pixel
  OSType format = 0;            // '2vuy' and 'yuvs', 0 for all that `depth` tells
  CTabHandle colors = nullptr;  // up to depth 8; NULL for a bitmap
  bool isPixelMap = false;

 private:
  Handle pixels_ = nullptr;
  std::uint8_t state_ = 0;
};

// The bytes from one row to the next, also when they stand in the extension.
std::int32_t rowLength(const BitMap* record);

// Rows of pixels as 0xAARRGGBB, from the column `h` on. The columns must lie within the bounds. Pixels
// without alpha are opaque. A bitmap's 1 is black and its 0 white.
void readPixels(const Surface& surface, int v, int h, int count, std::uint32_t* out);
// With the nearest colour where the surface has few.
void writePixels(const Surface& surface, int v, int h, int count, const std::uint32_t* in);
