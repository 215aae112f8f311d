/*
 * Computes where the pixels of a buffer lie from its size, the description of its format and the
 * client's wishes, without touching any memory. The description is read into blocks, these give
 * the rows of one plane with its margins, and layOutPixels places the result. Packed pixels fill
 * the block alone, while planes follow one another behind a table of records. The arithmetic is
 * done in 64 bits, and results above INT32_MAX are refused.
 */
#include "host/vistrel/layout.h"

#include <numeric>

#include "host/mirel/array.h"
#include "host/vistrel/numbers.h"

namespace {

constexpr std::int64_t mostMargin = 32767, mostAlignment = 65536;

// The unit need not be a power of two: 100 becomes 128 for 32, and 144 for 48.
std::int64_t roundedUp(std::int64_t value, std::int64_t unit) { return (value + unit - 1) / unit * unit; }

// A plane of a format, or all of a packed one.
struct Blocks {
  std::int64_t width, height, bits, horizontalSubsampling, verticalSubsampling;

  // Missing values count as 1, but missing bits as 0, which areSound then rejects.
  explicit Blocks(MRDictionaryRef description)
      : width(numberIn(description, kVIPixelFormatBlockWidth, 1)),
        height(numberIn(description, kVIPixelFormatBlockHeight, 1)),
        bits(numberIn(description, kVIPixelFormatBitsPerBlock, 0)),
        horizontalSubsampling(numberIn(description, kVIPixelFormatHorizontalSubsampling, 1)),
        verticalSubsampling(numberIn(description, kVIPixelFormatVerticalSubsampling, 1)) {}

  // Must hold before rowsOf divides by these values. The upper limits keep its products within 64
  // bits.
  bool areSound() const {
    const auto isSmall = [](std::int64_t value) { return value >= 1 && value <= 1024; };
    return isSmall(width) && height == 1 && bits >= 1 && bits <= 65536 && isSmall(horizontalSubsampling) &&
           isSmall(verticalSubsampling);
  }
  // Of so many pixels of this plane.
  std::int64_t bitsOf(std::int64_t columns) const { return (columns + width - 1) / width * bits; }
};

// Where one plane begins, with its margins, and how long its rows are.
struct Rows {
  // In bytes: before leads from the start of the plane to its first image pixel, and size includes
  // the margins.
  std::int64_t before = 0, bytesPerRow = 0, size = 0;
  std::int32_t width = 0, height = 0;
};

Rows rowsOf(const Blocks& blocks, const PixelLayout& layout, std::int64_t alignment) {
  const std::int64_t h = blocks.horizontalSubsampling, v = blocks.verticalSubsampling;
  Rows rows;
  // A partly covered sample still needs its place: 101 columns with a subsampling of 2 make 51.
  rows.width = static_cast<std::int32_t>((layout.width + h - 1) / h);
  rows.height = static_cast<std::int32_t>((layout.height + v - 1) / v);
  // The image itself begins with a whole byte and a whole block.
  std::int64_t left = roundedUp((layout.margins.left + h - 1) / h, blocks.width);
  while (blocks.bitsOf(left) % 8) left += blocks.width;
  const std::int64_t top = (layout.margins.top + v - 1) / v, right = (layout.margins.right + h - 1) / h,
                     bottom = (layout.margins.bottom + v - 1) / v;
  // Margin and image are rounded to blocks separately, since the image starts a block of its own.
  // For 101 pixels of 1 bit and a left margin of 3, the margin grows to 8 and the row takes (8 +
  // 101 + 7) / 8 = 14 bytes, or 32 once aligned to 32.
  const std::int64_t bytes = (blocks.bitsOf(left) + blocks.bitsOf(rows.width + right) + 7) / 8;
  rows.bytesPerRow = roundedUp(bytes, alignment);
  rows.before = top * rows.bytesPerRow + blocks.bitsOf(left) / 8;
  rows.size = (top + rows.height + bottom) * rows.bytesPerRow;
  return rows;
}

}  // namespace

PixelMargins marginsIn(MRDictionaryRef attributes) {
  const auto margin = [&](MRStringRef key) {
    // Negative wishes count as none, and large ones are cut to the limit instead of failing.
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(numberIn(attributes, key, 0), 0, mostMargin));
  };
  return {margin(kVIPixelBufferExtendedPixelsLeftKey), margin(kVIPixelBufferExtendedPixelsTopKey),
          margin(kVIPixelBufferExtendedPixelsRightKey), margin(kVIPixelBufferExtendedPixelsBottomKey)};
}

// After an error the layout may be partly filled and must not be used.
OSErr layOutPixels(std::int32_t width, std::int32_t height, OSType format, MRDictionaryRef description,
                   MRDictionaryRef attributes, PixelLayout* layout) {
  const std::int64_t wanted = numberIn(attributes, kVIPixelBufferBytesPerRowAlignmentKey, 1);
  const std::int64_t own = numberIn(description, kVIPixelBufferBytesPerRowAlignmentKey, 32);
  const auto isSound = [](std::int64_t value) { return value >= 1 && value <= mostAlignment; };
  if (!description || width < 1 || height < 1 || !isSound(wanted) || !isSound(own)) return paramErr;
  // Rows must suit both the client and the format: 48 and 32 give 96.
  const std::int64_t alignment = std::lcm(wanted, own);
  *layout = {width, height, format, marginsIn(attributes)};

  const auto planes = static_cast<MRArrayRef>(MRDictionaryGetValue(description, kVIPixelFormatPlanes));
  const MRIndex count = planes ? MRArrayGetCount(planes) : 0;
  // A single plane is treated like packed pixels, so planeCount stays 0 and no records are needed.
  if (count < 2) {
    const Blocks blocks(count ? static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(planes, 0))
                              : description);
    if (!blocks.areSound()) return paramErr;
    const Rows rows = rowsOf(blocks, *layout, alignment);
    if (rows.size > INT32_MAX) return memFullErr;
    layout->offset = static_cast<std::size_t>(rows.before);
    layout->bytesPerRow = static_cast<std::size_t>(rows.bytesPerRow);
    layout->size = static_cast<std::size_t>(rows.size);
    return noErr;
  }

  if (count > static_cast<MRIndex>(PixelLayout::mostPlanes)) return paramErr;
  layout->planeCount = static_cast<std::size_t>(count);
  // The offset of the layout stays 0, so the records lie at the start of the memory and the first
  // plane after them.
  std::int64_t end = roundedUp(static_cast<std::int64_t>(layout->planeCount * sizeof(VIPlaneRecord)), 16);
  for (MRIndex i = 0; i < count; ++i) {
    const Blocks blocks(static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(planes, i)));
    if (!blocks.areSound()) return paramErr;
    // An odd number of 16 bytes keeps the rows of a plane apart in the processor's cache.
    Rows rows = rowsOf(blocks, *layout, alignment);
    // The distance is split into whole rows and a rest because the row length may change below.
    // With 64 bytes per row, 136 is 2 rows and 8 bytes; with 80 it becomes 168.
    const std::int64_t before = rows.before % rows.bytesPerRow, above = rows.before / rows.bytesPerRow,
                       total = rows.size / rows.bytesPerRow;
    // Only without a wish for alignment, which this could break: 64 becomes 80.
    if (wanted == 1) rows.bytesPerRow |= 16;
    layout->planes[i] = {rows.width, rows.height,
                         static_cast<std::size_t>(end + above * rows.bytesPerRow + before),
                         static_cast<std::size_t>(rows.bytesPerRow)};
    end += total * rows.bytesPerRow;
    // Checked after each plane, so the sum never grows far beyond the limit.
    if (end > INT32_MAX) return memFullErr;
  }
  // Spreads the whole block over the rows of the image, so that row length times height covers all
  // planes. An end of 1000 with 30 rows gives 34, rounded to 36, and a size of 1080.
  layout->bytesPerRow = static_cast<std::size_t>(roundedUp((end + height - 1) / height, 4));
  layout->size = layout->bytesPerRow * static_cast<std::size_t>(height);
  return layout->size > INT32_MAX ? memFullErr : noErr;
}
