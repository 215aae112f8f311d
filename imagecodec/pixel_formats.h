// Pixel formats inside the library.
#pragma once

#include "kinemo/pixel_formats.h"

// Fill the registry when the codec manager starts, and empty it at its end.
void INIT_PixelFormatInfo();
void TERM_PixelFormatInfo();

inline constexpr Fixed usualVideoGamma = 0x23333, largeVideoGamma = 0x238E4;  // 2.2 and 2.2222

// Whether this is one of Grevel's depths and not a four-character code.
constexpr bool isDepth(OSType format) { return format < 0x10000; }
