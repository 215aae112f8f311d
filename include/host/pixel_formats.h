// The table of pixel formats: how the pixels of each lie in memory. All that is known of a format follows from
// its row: pixel buffers, conversions, codecs for uncompressed images, and what a format loses.
//
// A row of pixels is made of blocks: the fewest pixels that lie in whole bytes. In memory the last block of a row is
// whole, also where the row ends within it, but for planes whose pixels share nothing.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>

#include "host/types.h"

// What the numbers of a pixel mean. Between formats of one kind nothing is lost but the bits that the other
// one does not have; greys are colours that are all the same.
enum class PixelKind : std::uint8_t { colors, greys, video };

// In how many bytes numbers lie that are larger than one.
enum class PixelWords : std::uint8_t { bytes, little16, little32, big16 };

// Which numbers there are, of 256. Usually all of them, but in video brightness 16 to 235, and colours around
// 128.
enum class PixelRange : std::uint8_t {
  usual,
  fromZero,    // brightness 0 to 219
  aroundZero,  // colours of video
  likeVideo,   // alpha 16 to 235
};

// One of the numbers of a pixel.
struct PixelPart {
  std::uint8_t bits = 0;  // 0: the format has none
  // Where the lowest bits of its samples lie, from the first byte of the block on.
  std::array<std::uint8_t, 6> places{};
  std::uint8_t sharedBy = 1;  // so many pixels next to each other
  std::uint8_t plane = 0;
  PixelRange range = PixelRange::usual;
};

struct PixelPlane {
  std::uint8_t bytes = 0;  // of a block; 0: there is no such plane
  std::uint8_t rows = 1;   // of the image that share one of the plane
};

struct PixelFormat {
  OSType code;
  PixelKind kind;
  PixelWords words;
  std::uint8_t pixels;  // of a block
  std::array<PixelPlane, 3> planes;
  // Alpha, and red, green and blue; or grey; or brightness, blue and red.
  std::array<PixelPart, 4> parts;
  std::uint8_t rowUnit = 1;  // stored rows have a multiple of so many bytes

  // Several planes lie behind a record each.
  int planeCount() const { return planes[1].bytes == 0 ? 1 : planes[2].bytes == 0 ? 2 : 3; }
  bool hasAlpha() const { return parts[0].bits != 0; }
  int mostBits() const {
    int most = 0;
    for (const PixelPart& part : parts) most = std::max<int>(most, part.bits);
    return most;
  }
  bool isDeep() const { return mostBits() > 8; }
  bool hasDeepColors() const { return kind == PixelKind::colors && isDeep(); }
  // What a pixel takes in memory, in all planes. A part of a bit counts as one.
  int bitsPerPixel() const {
    int bits = 0;
    for (const PixelPlane& plane : planes) bits += plane.bytes * 8 / plane.rows;
    return (bits + pixels - 1) / pixels;
  }
  // Whether pixels next to each other share their colours.
  bool sharesColors() const { return parts[2].sharedBy > 1; }
  // The pixels that there are in memory where a row of so many ends.
  std::size_t storedPixels(std::size_t count, std::size_t plane) const {
    for (const PixelPart& part : parts) {
      if (part.plane == plane && part.sharedBy > 1) return (count + pixels - 1) / pixels * pixels;
    }
    return count;
  }
  std::size_t bytesOf(std::size_t count, std::size_t plane = 0) const {
    return storedPixels(count, plane) * planes[plane].bytes / pixels;
  }
  std::size_t storedRowBytes(std::size_t count) const {
    return (bytesOf(count) + rowUnit - 1) / rowUnit * rowUnit;
  }
};

// Pixels of 8 bits or less: indices of colours, and greys from 33 on. They have no rows in the table.
inline constexpr OSType indexedFormats[] = {1, 2, 4, 8, 33, 34, 36, 40};
constexpr bool isIndexed(OSType format) {
  return std::find(std::begin(indexedFormats), std::end(indexedFormats), format) != std::end(indexedFormats);
}
// Whether Grevel draws such pixels by themselves. In others of the table it draws by way of 32.
constexpr bool isGrevels(OSType format) { return isIndexed(format) || format == 16 || format == 32; }
constexpr int bitsOfDepth(OSType depth) { return static_cast<int>(depth > 32 ? depth - 32 : depth); }

std::span<const PixelFormat> pixelFormats();
// NULL for others.
const PixelFormat* findPixelFormat(OSType code);
bool isVideoFormat(OSType code);
