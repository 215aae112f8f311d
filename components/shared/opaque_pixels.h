// Copying pixels of 32 bits whose alpha values mean nothing.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "host/fast_loop.h"

// The copy is opaque. Both begin where a pixel does. This goes over every frame.
FAST_LOOP inline void copyOpaquePixels(void* to, const void* from, std::size_t count) {
  constexpr auto alpha = std::bit_cast<std::uint32_t>(std::array<std::uint8_t, 4>{0xFF, 0, 0, 0});
  auto* target = static_cast<char*>(to);
  const auto* source = static_cast<const char*>(from);
  for (std::size_t i = 0; i < count; ++i) {
    std::uint32_t pixel;
    std::memcpy(&pixel, source + 4 * i, 4);
    pixel |= alpha;
    std::memcpy(target + 4 * i, &pixel, 4);
  }
}
