// Plavo: graphics in floating-point coordinates, and colour spaces.
#pragma once

#include "host/mirel/object.h"

struct PVPoint {
  float x, y;
  constexpr bool operator==(const PVPoint&) const = default;
};

struct PVRect {
  PVPoint origin;
  float width, height;
  constexpr bool operator==(const PVRect&) const = default;
};

// Both are core objects.
using PVDataProviderRef = const struct PVDataProvider*;
using PVColorSpaceRef = const struct PVColorSpace*;

// Hands out bytes that stay where they are. `release`, which may be NULL, is called with `info` and the bytes
// when nobody needs them any more. NULL when memory is short: then the bytes are still the caller's.
PVDataProviderRef PVDataProviderCreateWithData(const void* info, const void* bytes, Size size,
                                               void (*release)(const void* info, const void* bytes,
                                                               Size size));

// The colours of an ICC profile with that many components, each in a range of two numbers, least and most.
// NULL when the profile has another number of them.
PVColorSpaceRef PVColorSpaceCreateICCBased(std::size_t components, const float* ranges,
                                           PVDataProviderRef profile);
std::size_t PVColorSpaceGetNumberOfComponents(PVColorSpaceRef space);
// A new copy of the profile.
MRDataRef PVColorSpaceCopyICCProfile(PVColorSpaceRef space);
