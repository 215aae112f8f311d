// How much memory the pixels of a screen, or of all displays side by side, may take. There is room for three
// displays of 3840 x 2160.
#pragma once

#include <cstddef>

inline constexpr std::size_t largestScreen = (sizeof(void*) > 4 ? 128 : 64) << 20;
