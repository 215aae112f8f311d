/*
 * Fills shapes with an 8 by 8 pattern in two colours, or inverts pixels through it. fillSpans
 * clips the shape through Drawing, then visits the surfaces under it, builds an Ink for the depth
 * and colours of each and fills span by span. Where there are fine pixels the same is done once
 * more for them, with the finer shape if one was given. Ink works on whole bytes and masks the
 * first and last where a span ends inside them.
 */
#include "host/grevel/shapes/fill.h"

#include <cstring>

#include "host/grevel/fine_pixels.h"
#include "host/grevel/regions/clip.h"
#include "host/grevel/screens.h"

namespace {

// What the rows of a surface are filled with. A row repeats every 8 pixels, which are as many bytes as a
// pixel has bits; here they are repeated to 64 bytes, so that 32 of them can be had from any place.
class Ink {
 public:
  // Patterns keep to the first pixel of the record, whose bounds are `pixels`, on whichever screen they continue.
  Ink(const Surface& surface, const Rect& pixels, const GrevelPort& port, const Pattern& pattern,
      std::int16_t mode)
      : inverts_(mode == penXor), depth_(surface.depth) {
    const bool solid = pattern == solidPattern || pattern == plainPattern;
    const std::uint32_t all = depth_ == 32 ? 0x00FFFFFF : depth_ == 16 ? 0x7FFF : (1u << depth_) - 1;
    const std::uint32_t on = inverts_ ? all : pixelValue(surface, port.foreground);
    const std::uint32_t off = inverts_ ? 0 : pixelValue(surface, port.background);
    // The pattern starts at the record's corner: a surface that begins 1027 pixels further right
    // starts with pattern column 1027 & 7 = 3.
    const int dh = surface.bounds.left - pixels.left, dv = surface.bounds.top - pixels.top;
    rowMask_ = solid ? 0 : 7;
    for (int v = 0; v <= rowMask_; ++v) {
      const int bits = pattern.rows[(v + dv) & 7];
      for (int h = 0; h < 8; ++h) put(v, h, bits >> (7 - ((h + dh) & 7)) & 1 ? on : off);
      repeat(v);
    }
  }

  // Columns count from the first one of the surface, rows too.
  void fill(std::uint8_t* row, int v, int left, int right) const {
    const std::uint8_t* bytes = rows_[v & rowMask_];
    const std::int64_t from = std::int64_t{left} * depth_, to = std::int64_t{right} * depth_;
    std::int64_t first = from / 8;
    const std::int64_t last = to / 8;
    // These mask the bits inside the first and last byte: at 1 bit a pixel, columns 3 to 13 give
    // head 0x1F in byte 0 and tail 0xF8 in byte 1. A right edge on a byte boundary gives tail 0,
    // and that byte, which may lie past the row, is left alone.
    const int head = 0xFF >> (from % 8), tail = 0xFF00 >> (to % 8) & 0xFF;
    if (first == last) return fillPart(row[first], bytes[first & 31], head & tail);
    if (from % 8 != 0) {
      fillPart(row[first], bytes[first & 31], head);
      ++first;
    }
    if (tail != 0) fillPart(row[last], bytes[last & 31], tail);
    fillBytes(row + first, bytes + (first & 31), static_cast<std::size_t>(last - first));
  }

 private:
  void put(int v, int h, std::uint32_t value) {
    std::uint8_t* row = rows_[v];
    if (depth_ < 8) {
      std::uint8_t& byte = row[h * depth_ / 8];
      // The first pixel takes the highest bits: at 4 bits, pixel 3 goes to byte 1 with a shift of
      // 0.
      const int shift = 8 - depth_ - h * depth_ % 8;
      byte = static_cast<std::uint8_t>(byte | value << shift);
      return;
    }
    for (int i = depth_ / 8; i > 0; --i, value >>= 8) row[h * depth_ / 8 + i - 1] = value & 0xFF;
  }

  void repeat(int v) {
    for (std::size_t i = depth_; i < sizeof(rows_[v]); ++i) rows_[v][i] = rows_[v][i - depth_];
  }

  void fillPart(std::uint8_t& byte, int value, int mask) const {
    byte = static_cast<std::uint8_t>(inverts_ ? byte ^ (value & mask) : (byte & ~mask) | (value & mask));
  }

  void fillBytes(std::uint8_t* to, const std::uint8_t* bytes, std::size_t count) const {
    if (inverts_) {
      for (std::size_t i = 0; i < count; ++i) to[i] ^= bytes[i & 31];
      return;
    }
    // The pattern repeats after as many bytes as the depth, which divides 32, so the source need
    // not advance. It starts at byte 31 at the latest, so 32 bytes from there stay within the 64.
    for (; count >= 32; count -= 32, to += 32) std::memcpy(to, bytes, 32);
    std::memcpy(to, bytes, count);
  }

  alignas(16) std::uint8_t rows_[8][64]{};
  int rowMask_ = 0;
  bool inverts_;
  int depth_;
};

void fill(const Surface& surface, const Ink& ink, const SpanList& shape) {
  const Rect& bounds = surface.bounds;
  for (const Band& band : shape) {
    const int bottom = std::min<int>(band.bottom, bounds.bottom);
    for (int v = std::max<int>(band.top, bounds.top); v < bottom; ++v) {
      std::uint8_t* row = surface.row(v);
      for (Span span : band.spans) {
        const int left = std::max(span.left, bounds.left), right = std::min(span.right, bounds.right);
        if (left < right) ink.fill(row, v - bounds.top, left - bounds.left, right - bounds.left);
      }
    }
  }
}

}  // namespace

void fillSpans(GrevelPort& port, const SpanList& shape, const Pattern& pattern, std::int16_t mode,
               const SpanList* fineShape) {
  const Drawing drawing(port, shape);
  if (!drawing) return;
  // Finer edges lie elsewhere.
  const FinePixels fine(*port.pixMap, fineShape ? drawing.partSeen(shape.bounds()) : drawing.pixels);
  forEachSurface(*port.pixMap, drawing.pixels.bounds(), [&](const Surface& surface) {
    fill(surface, Ink(surface, (**port.pixMap).bounds, port, pattern, mode), drawing.pixels);
  });
  if (!fine) return;
  SpanList area = fine.area;
  if (fineShape) combine(area, *fineShape, SetOperation::intersect, area);
  // Here the pattern starts at the fine surface's own corner and counts in small pixels.
  fill(fine.surface(), Ink(fine.surface(), fine.surface().bounds, port, pattern, mode), area);
}
