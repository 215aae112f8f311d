// Copying pixels whose alpha values, which come first, mean nothing.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "host/fast_loop.h"

// `Pixel` has a byte for each of four numbers, or more. The copy is opaque. Both begin where a pixel does. This goes
// over every frame.
template <typename Pixel>
__attribute__((always_inline)) inline void copyPixelsAsOpaque(char* to, const char* from, std::size_t count) {
  constexpr std::size_t size = sizeof(Pixel);
  Pixel alpha = 0;
  std::memset(&alpha, 0xFF, size / 4);
  for (std::size_t i = 0; i < count; ++i) {
    Pixel pixel;
    std::memcpy(&pixel, from + size * i, size);
    pixel |= alpha;
    std::memcpy(to + size * i, &pixel, size);
  }
}

// Of 32 bits.
FAST_LOOP inline void copyOpaquePixels(void* to, const void* from, std::size_t count) {
  copyPixelsAsOpaque<std::uint32_t>(static_cast<char*>(to), static_cast<const char*>(from), count);
}
// Of 64 bits.
FAST_LOOP inline void copyDeepOpaquePixels(void* to, const void* from, std::size_t count) {
  copyPixelsAsOpaque<std::uint64_t>(static_cast<char*>(to), static_cast<const char*>(from), count);
}
