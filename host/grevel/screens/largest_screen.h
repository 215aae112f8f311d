// How much memory the pixels of a screen may take.
#pragma once

#include <cstddef>

inline constexpr std::size_t largestScreen = 64 << 20;
