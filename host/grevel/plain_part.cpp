/*
 * Lets drawing work on foreign pixel formats by way of a 32-bit copy. The constructor finds the
 * format and converts the wanted part row by row into the copy, which the public surface
 * describes. The caller then calls beginDrawing(), draws into the surface, and calls putBack(),
 * which compares the copy with its earlier contents and writes back what differs. Where there is
 * nothing to convert, the surface stays without pixels.
 */
#include "host/grevel/plain_part.h"

#include <cstring>

#include "host/big.h"
#include "host/grevel/errors.h"
#include "host/grevel/geometry.h"
#include "host/grevel/thread_state.h"

namespace {

// At the beginning of pixels that lie in several planes.
struct PlanePlace {
  Big<std::int32_t> offset, rowBytes;
};

// NULL: Grevel's own, or unknown.
const PixelFormat* otherFormatOf(const BitMap* record) {
  if (!record || !(static_cast<std::uint16_t>(record->rowBytes) & pixelMapMark)) return nullptr;
  const PixMap& map = *static_cast<const PixMap*>(record);
  if (map.packType == compressedPixels) return nullptr;
  // A record made by setDepth() states no format, so its depth serves as the format's number.
  const auto stated = map.pixelFormat.to<OSType>();
  const OSType format = stated ? stated : static_cast<OSType>(map.pixelSize);
  return isGrevels(format) ? nullptr : findPixelFormat(format);
}

PixelArea areaOf(const PixMap& map, const PixelFormat* format) {
  PixelArea area{format, map.bounds.right - map.bounds.left, {}};
  Ptr pixels = map.baseAddr;
  if (pixels && map.version & pixelsInHandle) pixels = *reinterpret_cast<Handle>(pixels);
  const std::int32_t rowBytes = rowLength(&map);
  const auto least = static_cast<std::int64_t>(format->bytesOf(static_cast<std::size_t>(area.width)));
  const auto base = reinterpret_cast<std::uint8_t*>(pixels);
  // An address of -1 counts as no pixels, like NULL; the area then has no planes.
  if (!base || reinterpret_cast<std::intptr_t>(base) == -1) return area;
  if (format->planeCount() == 1) {
    // Rows shorter than the width needs would make reading run past them, so such a record gets no
    // plane.
    if (rowBytes >= least) area.planes[0] = {base, rowBytes};
    return area;
  }
  for (std::size_t i = 0; i < static_cast<std::size_t>(format->planeCount()); ++i) {
    const PlanePlace place = reinterpret_cast<const PlanePlace*>(base)[i];
    // With several planes, the record's own row length is not used: each place at the start gives
    // an offset from there and a row length.
    area.planes[i] = {base + place.offset, place.rowBytes};
  }
  return area;
}

}  // namespace

PlainPart::PlainPart(const BitMap* record, const Rect& part) {
  const PixelFormat* const format = otherFormatOf(record);
  Rect inside;
  if (!format || !SectRect(&part, &record->bounds, &inside)) return;
  area_ = areaOf(*static_cast<const PixMap*>(record), format);
  if (!area_.planes[0].start) return;
  bounds_ = record->bounds;
  const std::size_t width = static_cast<std::size_t>(inside.right - inside.left);
  copy_.resize(width * static_cast<std::size_t>(inside.bottom - inside.top));
  // The surface points into the copy, which must therefore keep its size and place while somebody
  // draws.
  surface.base = reinterpret_cast<std::uint8_t*>(copy_.data());
  surface.rowBytes = static_cast<std::ptrdiff_t>(width * sizeof(Pixel));
  surface.bounds = inside;
  surface.depth = 32;
  surface.isPixelMap = true;
  for (int v = inside.top; v < inside.bottom; ++v)
    readRow(area_, inside.left - bounds_.left, v - bounds_.top, surface.width(), surface.row(v));
}

// Pixels that were brighter than white look white before and after they are erased. Where the format has no alpha,
// that of the copy tells whether something has been drawn.
void PlainPart::beginDrawing() {
  constexpr Pixel notDrawn = Pixel{0xFE} << alphaShift;
  if (!area_.format->hasAlpha()) {
    // Something drawn in the same colour but with full alpha thus still differs from before: 0xFF
    // against 0xFE.
    for (Pixel& pixel : copy_) pixel = (pixel & ~opaque) | notDrawn;
  }
  // Taken after the marking, or putBack() would find every marked pixel changed. It must also
  // precede putBack(), which walks both copies in step.
  before_ = copy_;
}

void PlainPart::putBack() const {
  const int count = surface.width();
  const Pixel *now = copy_.data(), *old = before_.data();
  for (int v = surface.bounds.top; v < surface.bounds.bottom; ++v, now += count, old += count) {
    for (int h = 0; h < count; ++h) {
      // Collects neighbouring changes into one run. If pixels 2 to 4 of a row differ, first is 2,
      // h stops at 5, and three pixels are written; the loop may then step over 5, known to be
      // equal.
      const int first = h;
      while (h < count && now[h] != old[h]) ++h;
      if (h == first) continue;
      // The area counts from the record's corner, the surface from the part's, hence the
      // differences.
      writeRow(area_, surface.bounds.left - bounds_.left + first, v - bounds_.top, h - first,
               reinterpret_cast<const std::uint8_t*>(now + first));
    }
  }
}

bool areUnknownPixels(const BitMap* record) {
  // An empty record has no pixels that could be unknown, so it is no error.
  return record && !EmptyRect(&record->bounds) && Surface(record).depth == 0 && !otherFormatOf(record);
}

void tellOfUnknownPixels(const BitMap* record) {
  if (areUnknownPixels(record)) setDrawingError(depthErr);
}
