// Fixed-point points and rectangles, and the matrix that places pictures.
#pragma once

#include "host/types.h"

struct FixedPoint {
  Fixed x, y;
  constexpr bool operator==(const FixedPoint&) const = default;
};

struct FixedRect {
  Fixed left, top, right, bottom;
  constexpr bool operator==(const FixedRect&) const = default;
};

// Three rows of three, row by row. The point (x, y) becomes (x', y') with h = u*x + v*y + w,
// x' = (a*x + c*y + tx) / h and y' = (b*x + d*y + ty) / h.
struct MatrixRecord {
  Fixed a, b;
  Fract u;
  Fixed c, d;
  Fract v;
  Fixed tx, ty;
  Fract w;
  constexpr bool operator==(const MatrixRecord&) const = default;
};
static_assert(sizeof(MatrixRecord) == 36);

inline constexpr MatrixRecord identityMatrix{0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000};
