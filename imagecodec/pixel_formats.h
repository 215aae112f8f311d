// Pixel formats inside the library.
#pragma once

#include "host/grevel/pixels.h"
#include "kinemo/pixel_formats.h"

// Fill the registry when the codec manager starts, and empty it at its end.
void INIT_PixelFormatInfo();
void TERM_PixelFormatInfo();

inline constexpr Fixed usualVideoGamma = 0x23333, largeVideoGamma = 0x238E4;  // 2.2 and 2.2222

// Whether this is one of Grevel's depths and not a four-character code.
constexpr bool isDepth(OSType format) { return format < 0x10000; }

// The depth of an image that keeps what these pixels say: the bits of a video pixel are no depth.
std::int16_t imageDepthOf(const PixMap& map);

// Whether pixels of both lie in memory alike: greys of a depth are like colours of it.
constexpr bool areAlike(OSType a, OSType b) {
  constexpr OSType greys = 0x20, deepestGrey = 40;
  const bool areDepths = a <= deepestGrey && b <= deepestGrey && a != greys && b != greys;
  return a == b || (areDepths && (a & ~greys) == (b & ~greys));
}
