// The letters of the built-in face as pixels.
#pragma once

#include <array>
#include <cstdint>

inline constexpr int glyphRows = 11;
inline constexpr int glyphRowsAboveBaseline = 8;

struct Glyph {
  int width = 0;                               // with the gap behind it; 0 for what is not seen
  std::array<std::uint8_t, glyphRows> rows{};  // the first column in the highest bit
};

// By a byte of Halden Roman, or a unit of UTF-16. What is no letter of the face is a box.
const Glyph& glyphOf(unsigned char c);
const Glyph& glyphOf(char16_t c);
