// Pictures as code and back (format.md).
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "host/types.h"

struct FrameHead {
  Big<OSType> mark;
  Big<std::uint16_t> version, kind;
  Big<std::uint16_t> width, height;
  Big<std::uint16_t> shift, reserved;
  Big<std::uint32_t> length;
};
static_assert(sizeof(FrameHead) == 20);
inline constexpr OSType frameMark = 'kFRM', codecType = 'kfrm';
inline constexpr std::uint16_t formatVersion = 4, versionOfOneStrip = 3, oldestVersion = 1;
inline constexpr int mostShift = 7;

struct Picture {
  int width = 0, height = 0;
  std::vector<std::uint8_t> bytes;  // four for each pixel
  std::size_t rowBytes() const { return std::size_t{4} * static_cast<std::size_t>(width); }
};

// Large pictures are coded in strips, each by itself, so that several processors can work on them.
inline int rowsOfStrip(int width) {
  constexpr int pixels = 0x20000;
  return std::max(pixels / std::max(width, 1), 1);
}
inline std::uint16_t versionFor(int width, int height) {
  return height > rowsOfStrip(width) ? formatVersion : versionOfOneStrip;
}

// What frames are predicted from.
struct References {
  Picture older, newer;
  // Answers the picture that nobody needs any more, whose memory is good for the next one.
  Picture take(Picture picture, std::uint16_t kind);
  // Whether there is all that such a frame needs.
  bool serve(std::uint16_t kind, int width, int height) const;
};

// Answers the picture as its reader will see it.
Picture encodePicture(const Picture& source, std::uint16_t kind, const References& references, int shift,
                      std::string* code);
// False for damaged code.
bool decodePicture(std::string_view code, std::uint16_t version, std::uint16_t kind,
                   const References& references, int shift, Picture* picture);
// No code is longer.
inline std::uint64_t longestCode(int width, int height) {
  return 64 + std::uint64_t{30} * static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height);
}
