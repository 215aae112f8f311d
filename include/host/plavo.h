// Plavo: graphics in floating-point coordinates.
#pragma once

struct PVPoint {
  float x, y;
  constexpr bool operator==(const PVPoint&) const = default;
};

struct PVRect {
  PVPoint origin;
  float width, height;
  constexpr bool operator==(const PVRect&) const = default;
};
