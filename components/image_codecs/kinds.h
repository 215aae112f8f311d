// The three kinds of image that this plug-in compresses and decompresses.
#pragma once

#include <array>
#include <memory>
#include <string_view>

#include "frame.h"
#include "strip.h"

struct ImageKind {
  OSType type, mark;
  std::string_view name;
  bool hasDifferences;   // between frames
  std::uint16_t depths;  // as in CodecInfo::formatFlags
  std::uint16_t compressionSpeed, decompressionSpeed;
  std::uint8_t compressionLevel;
};

// All depths that there are, in the order of their flags. From 33 on they are greys of 32 bits less.
inline constexpr std::array<std::int16_t, 11> allDepths = {1, 2, 4, 8, 16, 32, 24, 33, 34, 36, 40};

inline constexpr ImageKind runs{'rle ', 'kRLE', "Runs", true, 0x7FF, 400, 200, 100};
inline constexpr ImageKind colorCells{'rpza', 'kRPZ', "Thumbnails", false, 0x010, 300, 100, 180};
inline constexpr ImageKind indexCells{'smc ', 'kSMC', "Graphics", true, 0x78F, 600, 200, 140};

constexpr bool hasDepth(const ImageKind& kind, int depth) {
  for (std::size_t i = 0; i < allDepths.size(); ++i) {
    if (allDepths[i] == depth) return kind.depths >> i & 1;
  }
  return false;
}
constexpr int bitsOf(int depth) { return depth > 32 ? depth - 32 : depth; }
// What the pixels of such an image are in memory.
constexpr std::int16_t pixelFormatOf(std::int16_t depth) { return depth == 24 ? std::int16_t{32} : depth; }

std::unique_ptr<StripCoder> makeCoder(const ImageKind& kind, int depth, std::uint32_t quality);

// Rows of a pixel map from the corner of a rectangle on, which must lie in its bounds.
Strip stripAt(const PixMap& map, const Rect& rect, int row, int rows);

// Tells the client how far it is, now and then. True: that is enough.
bool isStopped(const ICMProgressProcRecord& progress, int row, int rows);

// Each kind needs functions of its own, since a component cannot ask which one it is.
template <const ImageKind& kind>
std::span<const ComponentOperation> compressorOperations();
template <const ImageKind& kind>
std::span<const ComponentOperation> decompressorOperations();

OSErr describeCodec(const ImageKind& kind, CodecInfo* info);
