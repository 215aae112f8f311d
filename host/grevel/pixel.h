// One pixel with all its colour, as all transfers between different depths see it.
#pragma once

#include <bit>
#include <cstdint>

#include "host/types.h"

// The four bytes alpha, red, green and blue, in this order in memory: a pixel of depth 32 as it lies there.
using Pixel = std::uint32_t;

inline constexpr bool bigEndian = std::endian::native == std::endian::big;
inline constexpr int alphaShift = bigEndian ? 24 : 0, redShift = bigEndian ? 16 : 8;
inline constexpr int greenShift = bigEndian ? 8 : 16, blueShift = bigEndian ? 0 : 24;
inline constexpr Pixel opaque = Pixel{0xFF} << alphaShift;

constexpr int alphaOf(Pixel p) { return p >> alphaShift & 0xFF; }
constexpr int redOf(Pixel p) { return p >> redShift & 0xFF; }
constexpr int greenOf(Pixel p) { return p >> greenShift & 0xFF; }
constexpr int blueOf(Pixel p) { return p >> blueShift & 0xFF; }

constexpr Pixel pixelOf(int red, int green, int blue, int alpha = 0xFF) {
  return static_cast<Pixel>(alpha) << alphaShift | static_cast<Pixel>(red) << redShift |
         static_cast<Pixel>(green) << greenShift | static_cast<Pixel>(blue) << blueShift;
}
constexpr Pixel pixelOf(const RGBColor& c) { return pixelOf(c.red >> 8, c.green >> 8, c.blue >> 8); }
constexpr RGBColor colorOf(Pixel p) {
  const auto wide = [](int component) { return static_cast<std::uint16_t>(component * 0x101); };
  return {wide(redOf(p)), wide(greenOf(p)), wide(blueOf(p))};
}

// How bright the eye sees a colour, in the unit of its components; that of a grey is its level.
constexpr int brightnessOf(int red, int green, int blue) {
  return (77 * red + 151 * green + 28 * blue + 128) >> 8;
}

// Depth 16: five bits for each channel, widened by repeating them.
constexpr std::uint16_t to15Bits(Pixel p) {
  return static_cast<std::uint16_t>(redOf(p) >> 3 << 10 | greenOf(p) >> 3 << 5 | blueOf(p) >> 3);
}
constexpr Pixel from15Bits(std::uint16_t value) {
  const auto wide = [](int bits) { return bits << 3 | bits >> 2; };
  return pixelOf(wide(value >> 10 & 31), wide(value >> 5 & 31), wide(value & 31));
}
