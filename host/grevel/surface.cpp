/*
 * Finds the pixels behind a bitmap or pixel map record and converts rows of them to and from Pixel
 * values. A Surface reads the record once, and sets its base only when format, bounds and row
 * length fit together; the functions for rows rely on that and check nothing themselves. Up to
 * depth 8, pixels are indices, which a Palette turns into colours and a ColorMatcher finds for
 * colours.
 */
#include "host/grevel/surface.h"

#include <cstring>

#include "host/fast_loop.h"
#include "host/grevel/geometry.h"
#include "host/memory.h"

namespace {

// The address of records whose pixels are never touched.
bool isNowhere(Ptr pixels) { return reinterpret_cast<std::intptr_t>(pixels) == -1; }

// Holds only for records that are pixel maps, because a plain bitmap ends before the further
// fields.
const PixMap& asPixMap(const BitMap* record) { return *static_cast<const PixMap*>(record); }

int knownDepth(std::intptr_t depth) {
  // Grey depths are given as 32 more than their bits: 40 becomes 8, while 35 becomes 3 and is
  // refused.
  if (depth > 32 && depth <= 40) depth -= 32;  // greys
  const bool known = depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16 || depth == 32;
  return known ? static_cast<int>(depth) : 0;
}

FAST_LOOP void read15Bits(const Big<std::uint16_t>* __restrict pixels, int count, Pixel* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = from15Bits(pixels[i]);
}
FAST_LOOP void write15Bits(const Pixel* __restrict in, int count, Big<std::uint16_t>* __restrict pixels) {
  for (int i = 0; i < count; ++i) pixels[i] = to15Bits(in[i]);
}

}  // namespace

std::int32_t rowLength(const BitMap* record) {
  const auto field = static_cast<std::uint16_t>(record->rowBytes);
  if (field != rowBytesInExtension) return field & 0x7FFF;
  const Handle extension = asPixMap(record).extension;
  const Size needed = offsetof(PixMapExtension, signature);
  // The extension may be shorter than the struct, so it must reach to the end of rowBytes before
  // that is read. A length of 0 makes Surface leave its base NULL.
  if (!extension || !*extension || QRMemGetHandleSize(extension) < needed) return 0;
  return reinterpret_cast<PixMapExtension*>(*extension)->rowBytes;
}

Surface::Surface(const BitMap* record) {
  if (!record) return;
  isPixelMap = static_cast<std::uint16_t>(record->rowBytes) & pixelMapMark;
  Ptr pixels = record->baseAddr;
  depth = 1;
  if (isPixelMap) {
    const PixMap& map = asPixMap(record);
    if (map.packType == compressedPixels) return;
    // Here baseAddr holds a handle, and one more step leads to the pixels.
    if (pixels && map.version & pixelsInHandle) pixels = *reinterpret_cast<Handle>(pixels);
    const auto kind = map.pixelFormat.to<OSType>();
    // Format 0 leaves the depth to pixelSize, and small formats are depths themselves. Larger ones
    // become 0, which means no usable pixels.
    depth = knownDepth(kind == 0 ? map.pixelSize : kind < 0x10000 ? static_cast<int>(kind) : 0);
    if (depth <= 8 && depth > 0) colors = entriesOf(map.colorTable, depth);
  } else {
    colors = standardColors(1);
  }
  bounds = record->bounds;
  rowBytes = rowLength(record);
  // A row must hold all its pixels, rounded up to whole bytes: 10 pixels of depth 1 need 2. The
  // other fields are already set, so bounds and depth can be read even when the base stays NULL.
  const std::int64_t needed = (std::int64_t{width()} * depth + 7) / 8;
  if (depth == 0 || EmptyRect(&bounds) || rowBytes < needed || isNowhere(pixels)) return;
  base = reinterpret_cast<std::uint8_t*>(pixels);
}

std::uint32_t pixelValue(const Surface& surface, const RGBColor& color) {
  if (surface.depth == 32) {
    return 0xFF000000u | color.red >> 8 << 16 | color.green >> 8 << 8 | color.blue >> 8;
  }
  if (surface.depth == 16) return to15Bits(pixelOf(color));
  return static_cast<std::uint32_t>(nearestEntry(surface.colors, color));
}

Palette::Palette(const Surface& surface) {
  // Above depth 8 the colours stay unset, and readPixels does not look at them there.
  if (surface.depth > 8) return;
  const int known = static_cast<int>(surface.colors.size());
  for (int i = 0; i < 1 << surface.depth; ++i) {
    // Pixels may hold values beyond the end of a short table, so these get a colour too.
    colors[i] = i < known ? pixelOf(surface.colors[i].color()) : opaque;
  }
}

void readPixels(const Surface& surface, const Palette& palette, int v, int h, int count, Pixel* out) {
  const std::uint8_t* row = surface.row(v);
  const int first = h - surface.bounds.left;
  if (surface.depth == 32) {
    std::memcpy(out, row + 4 * first, 4 * static_cast<std::size_t>(count));
    return;
  }
  if (surface.depth == 16) {
    return read15Bits(reinterpret_cast<const Big<std::uint16_t>*>(row) + first, count, out);
  }
  if (surface.depth == 8) {
    for (int i = 0; i < count; ++i) out[i] = palette.colors[row[first + i]];
    return;
  }
  const int depth = surface.depth, mask = (1 << depth) - 1;
  for (int i = 0; i < count; ++i) {
    const int bit = (first + i) * depth;
    // The leftmost pixel is in the highest bits of a byte. At depth 2, pixel 5 begins at bit 10:
    // byte 1, shifted right by 8 - 2 - 2 = 4.
    out[i] = palette.colors[row[bit / 8] >> (8 - depth - bit % 8) & mask];
  }
}

void writePixels(const Surface& surface, ColorMatcher* matcher, int v, int h, int count, const Pixel* in) {
  std::uint8_t* row = surface.row(v);
  const int first = h - surface.bounds.left;
  if (surface.depth == 32) {
    std::memcpy(row + 4 * first, in, 4 * static_cast<std::size_t>(count));
    return;
  }
  if (surface.depth == 16) {
    return write15Bits(in, count, reinterpret_cast<Big<std::uint16_t>*>(row) + first);
  }
  if (surface.depth == 8) {
    for (int i = 0; i < count; ++i) row[first + i] = matcher->find(in[i]);
    return;
  }
  const int depth = surface.depth, mask = (1 << depth) - 1;
  for (int i = 0; i < count; ++i) {
    const int bit = (first + i) * depth, shift = 8 - depth - bit % 8;
    std::uint8_t& byte = row[bit / 8];
    // Neighbours share the byte, so only the bits of this pixel are replaced. The index is not
    // masked and must fit the depth, or it would spill into the pixel to the left.
    byte = static_cast<std::uint8_t>((byte & ~(mask << shift)) | matcher->find(in[i]) << shift);
  }
}
