// Kinds of matrices, clips and pixels, as far as they matter to codecs.
#pragma once

#include "host/grevel/regions.h"
#include "host/matrix.h"
#include "host/types.h"

// What a matrix does, in the bits with which codecs say what they can do.
std::uint32_t classifyMatrix(const MatrixRecord& matrix);

enum ClipClass : std::int32_t {
  nothingIsClipped = 0,
  rowsAreClipped = 1,  // at the top and at the bottom
  clippedToRect = 2,
  clippedToShape = 4,
};
// How the region cuts what the matrix makes of the rectangle. A drawing error when memory is short.
[[nodiscard]] OSErr classifyClipRegion(const Rect& rect, const MatrixRecord& matrix, RgnHandle region,
                                       std::int32_t* clip);

struct DepthClass {
  enum : std::int16_t { unknown, grey, greyAlpha, color, colorAlpha };

  std::int16_t depth, kind;
  std::int32_t bitsPerPixel;
};
DepthClass getDepthClassFromPixelFormat(OSType format);
