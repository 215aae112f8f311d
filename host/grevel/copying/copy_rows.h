// The copy between two surfaces, behind all transfers.
#pragma once

#include "host/grevel/spans.h"
#include "host/grevel/surface.h"

// A picture that says how much of the source counts, pixel by pixel: black all, white nothing.
struct Matte {
  const Surface& surface;
  Rect rect;  // what of it is laid over the destination
};

struct PixelCopy {
  const Surface& source;
  Rect from, to;
  std::int16_t mode;
  RGBColor operation, background;  // for the modes that need them
  const Matte* matte;              // or NULL
};

// Changes the pixels of the target that lie in `area`, which lies within `to`.
void copyRows(const PixelCopy& copy, const Surface& target, const SpanList& area);
