// The kinds of image that this plug-in compresses and decompresses. A new one is a row in `kinds`, and its coder.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "frame.h"
#include "strip.h"

// For one of a kind's depths. The quality, from 0 to 1024, says how exact colours are.
using MakeCoder = std::unique_ptr<StripCoder>(int depth, std::uint32_t quality);
MakeCoder makeRunCoder, makeColorCellCoder, makeIndexCellCoder;

struct ImageKind {
  OSType type, mark;
  std::string_view name;
  MakeCoder* makeCoder;
  bool isLossless;
  bool hasDifferences;   // between frames
  std::uint16_t depths;  // as in CodecInfo::formatFlags
  std::uint16_t compressionSpeed, decompressionSpeed;
  std::uint8_t compressionLevel;
};

inline constexpr ImageKind kinds[] = {
    {'rle ', 'kRLE', "Runs", makeRunCoder, true, true, 0x7FF, 400, 200, 100},
    {'rpza', 'kRPZ', "Thumbnails", makeColorCellCoder, false, false, 0x010, 300, 100, 180},
    {'smc ', 'kSMC', "Graphics", makeIndexCellCoder, true, true, 0x78F, 600, 200, 140},
};

// All depths that there are, in the order of their flags. From 33 on they are greys of 32 bits less.
inline constexpr std::array<std::int16_t, 11> allDepths = {1, 2, 4, 8, 16, 32, 24, 33, 34, 36, 40};

constexpr bool hasDepth(const ImageKind& kind, int depth) {
  for (std::size_t i = 0; i < allDepths.size(); ++i) {
    if (allDepths[i] == depth) return kind.depths >> i & 1;
  }
  return false;
}
constexpr int bitsOf(int depth) { return depth > 32 ? depth - 32 : depth; }
// What the pixels of such an image are in memory.
constexpr std::int16_t pixelFormatOf(std::int16_t depth) { return depth == 24 ? std::int16_t{32} : depth; }

// Rows of a pixel map from the corner of a rectangle on, which must lie in its bounds.
Strip stripAt(const PixMap& map, const Rect& rect, int row, int rows);

// Tells the client how far it is, now and then. True: that is enough.
bool isStopped(const ICMProgressProcRecord& progress, int row, int rows);

// A component cannot ask which kind it is, so each kind has functions of its own, which are made of templates with it.
template <std::size_t number>
inline constexpr ImageKind kindAt = kinds[number];
std::span<const ComponentOperation> compressorOperations(std::size_t kind);
std::span<const ComponentOperation> decompressorOperations(std::size_t kind);

[[nodiscard]] OSErr describeCodec(const ImageKind& kind, CodecInfo* info);
