// The basic types that the host and everything on it share.
//
// What holds for all calls of the host: records, texts and room for answers must be there, unless the call
// says what it does without. A handle, port, window, control, list or the like may be missing, or gone by
// now: the call then answers an error, NULL or zero, or does nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/big.h"
#include "host/word.h"

using OSErr = std::int16_t;          // 0, or one of the numbers in host/errors.h
using OSType = std::uint32_t;        // a four-character code, as a number: 'moov'
using TextEncoding = std::uint32_t;  // see host/text.h
using Size = std::intptr_t;          // a count of bytes
using Ptr = char*;                   // a fixed block
using Handle = char**;               // the address of a master pointer, see host/memory.h
using wide = std::int64_t;
using UniChar = char16_t;

using Fixed = std::int32_t;  // 16.16
using Fract = std::int32_t;  // 2.30

// Length-prefixed text: the first byte says how many follow.
using Str255 = unsigned char[256];
using Str63 = unsigned char[64];
using ConstStr255Param = const unsigned char*;

struct Point {
  std::int16_t v, h;
  constexpr bool operator==(const Point&) const = default;
};
constexpr Word::Word(Point point)
    : value_(static_cast<std::int32_t>(static_cast<std::uint32_t>(point.v) << 16 |
                                       static_cast<std::uint16_t>(point.h))) {}

// The pixels from left to right - 1 and top to bottom - 1.
struct Rect {
  std::int16_t top, left, bottom, right;
  constexpr bool operator==(const Rect&) const = default;
};

// A rectangle as it lies in files, pictures and regions.
struct BigRect {
  Big<std::int16_t> top, left, bottom, right;
  constexpr BigRect() = default;
  constexpr BigRect(const Rect& r) : top(r.top), left(r.left), bottom(r.bottom), right(r.right) {}
  constexpr operator Rect() const { return {top, left, bottom, right}; }
};

struct RGBColor {
  std::uint16_t red, green, blue;
  constexpr bool operator==(const RGBColor&) const = default;
};

// A four-character code with characters beyond ASCII: "\251chp"_code.
consteval OSType operator""_code(const char* text, std::size_t length) {
  if (length != 4) throw "a code has four characters";
  OSType code = 0;
  for (std::size_t i = 0; i < 4; ++i) code = code << 8 | static_cast<unsigned char>(text[i]);
  return code;
}
