// The inner copies, behind CopyBits and the standard bits procedure.
#pragma once

#include "host/grevel/copying/copy_rows.h"
#include "host/grevel/port.h"

// A copy as it is asked for: the records are looked into only when the copy begins.
struct CopyRequest {
  const BitMap* source;
  Rect from, to;
  std::int16_t mode;
  RgnHandle mask = nullptr;       // in the coordinates of `to`; NULL for none
  const BitMap* matte = nullptr;  // how much of the source counts, see CopyDeepMask; NULL for all
  Rect matteRect{};
};

// Copies into the port: clipped to it, on every screen that it crosses, and after its notifications. `to` is
// in its coordinates. Nothing is drawn while the pen level is below 0. Leaves its result as the drawing
// error.
void copyIntoPort(GrevelPort& port, const CopyRequest& request);

// Copies straight into pixels, limited by their bounds. The port only gives its colours, for bitmaps and for
// the modes that need some. Leaves its result as the drawing error.
void copyIntoPixels(const GrevelPort& colors, const CopyRequest& request, const BitMap* target);
