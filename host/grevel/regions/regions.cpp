/*
 * Carries out the region calls by reading handles into span lists, computing there and writing the
 * result back. change, copy and combine hold that pattern for most calls that alter a region, and
 * the outcome is left as the drawing error. The working lists first() and second() belong to the
 * thread and are reused from call to call. OpenRgn and CloseRgn instead gather an outline in the
 * current port and turn it into a region at the end.
 */
#include "host/grevel/regions.h"

#include "host/grevel/port.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/surface.h"
#include "host/memory.h"
#include "host/thread_owned.h"

namespace {

// Any call here may overwrite these lists, so a function must not call another region function
// while it still needs what it has read.
[[gnu::tls_model("initial-exec")]] constinit thread_local ThreadOwned<SpanList> ownFirst, ownSecond;
SpanList& first() { return ownFirst.get(); }
SpanList& second() { return ownSecond.get(); }

// Changes a region by a function that changes its spans, and leaves the result as the drawing error.
template <typename Change>
void change(RgnHandle region, Change change) {
  withoutExceptions(
      [&] {
        readRegion(region, first());
        change(first());
        setDrawingError(writeRegion(first(), region));
      },
      tellShortMemory);
}

OSErr copy(RgnHandle from, RgnHandle to) {
  return withoutExceptions(
      [&]() -> OSErr {
        readRegion(from, first());
        return setDrawingError(writeRegion(first(), to));
      },
      tellShortMemory);
}

// Both regions are read before `out` is written, so `out` may be either of them.
void combine(RgnHandle a, RgnHandle b, SetOperation operation, RgnHandle out) {
  withoutExceptions(
      [&] {
        readRegion(a, first());
        readRegion(b, second());
        // The list may be input and output at once, because the span version builds its result
        // elsewhere and swaps it in.
        combine(first(), second(), operation, first());
        setDrawingError(writeRegion(first(), out));
      },
      tellShortMemory);
}

}  // namespace

RgnHandle NewRgn() {
  OSErr error;
  const auto region = reinterpret_cast<RgnHandle>(QRMemNewHandle(sizeof(RegionRecord), &error));
  if (region) **region = {sizeof(RegionRecord), Rect{}};
  // Set on success as well, which clears an earlier error. A failed call returns null.
  setDrawingError(error);
  return region;
}

void DisposeRgn(RgnHandle region) {
  if (region) QRMemDisposeHandle(reinterpret_cast<Handle>(region));
}

// The copy goes through a span list, so a region with unsound rows arrives as the rectangle of its
// bounds.
void CopyRgn(RgnHandle from, RgnHandle to) { copy(from, to); }

void SetEmptyRgn(RgnHandle region) { setDrawingError(writeRegion(SpanList(), region)); }

void SetRectRgn(RgnHandle region, std::int16_t left, std::int16_t top, std::int16_t right,
                std::int16_t bottom) {
  // The arguments begin with left, the fields of Rect with top.
  setDrawingError(writeRegion(SpanList({top, left, bottom, right}), region));
}

void RectRgn(RgnHandle region, const Rect* rect) { setDrawingError(writeRegion(SpanList(*rect), region)); }

void SectRgn(RgnHandle a, RgnHandle b, RgnHandle out) { combine(a, b, SetOperation::intersect, out); }
void UnionRgn(RgnHandle a, RgnHandle b, RgnHandle out) { combine(a, b, SetOperation::unite, out); }
void DiffRgn(RgnHandle a, RgnHandle b, RgnHandle out) { combine(a, b, SetOperation::subtract, out); }

void OffsetRgn(RgnHandle region, std::int16_t dh, std::int16_t dv) {
  change(region, [&](SpanList& spans) { offset(spans, dh, dv); });
}

void InsetRgn(RgnHandle region, std::int16_t dh, std::int16_t dv) {
  change(region, [&](SpanList& spans) { inset(spans, dh, dv); });
}

void MapRgn(RgnHandle region, const Rect* from, const Rect* to) {
  change(region, [&](SpanList& spans) { map(spans, *from, *to); });
}

// The bounds settle this without reading the rows.
bool EmptyRgn(RgnHandle region) {
  const Rect bounds = storedBounds(region);
  return EmptyRect(&bounds);
}

// Comparing words is enough, because equal shapes have equal words once readRegion has checked
// them.
bool EqualRgn(RgnHandle a, RgnHandle b) {
  return withoutExceptions([&] {
    readRegion(a, first());
    readRegion(b, second());
    return first() == second();
  });
}

bool IsRegionRectangular(RgnHandle region) {
  return withoutExceptions([&] {
    readRegion(region, first());
    return first().isRect();
  });
}

bool PtInRgn(Point point, RgnHandle region) {
  return withoutExceptions([&] {
    readRegion(region, first());
    return contains(first(), point);
  });
}

bool RectInRgn(const Rect* rect, RgnHandle region) {
  return withoutExceptions([&] {
    readRegion(region, first());
    return meets(first(), *rect);
  });
}

void GetRegionBounds(RgnHandle region, Rect* bounds) { *bounds = storedBounds(region); }

// Starts an outline and lowers the pen level, which CloseRgn raises again.
void OpenRgn() {
  GrevelPort& port = *currentPort();
  withoutExceptions(
      [&] {
        // Made before the port is touched, so a lack of memory leaves the port as it was.
        auto outline = std::make_shared<Outline>();
        // A second OpenRgn drops the first outline but does not lower the pen again, since one
        // CloseRgn raises it by just one.
        if (!port.outline) --port.penLevel;
        port.outline = std::move(outline);
        setDrawingError(noErr);
      },
      tellShortMemory);
}

void CloseRgn(RgnHandle out) {
  GrevelPort& port = *currentPort();
  if (!port.outline) return;
  ++port.penLevel;
  // Taken out of the port first, so the port is closed even if the filling below fails.
  const std::shared_ptr<Outline> outline = std::move(port.outline);
  withoutExceptions(
      [&] {
        fillOutline(outline->lines, wholePlane, first());
        // What lies both within the lines and within the shapes drops out, so a shape inside an
        // outline cuts a hole.
        combine(first(), outline->shapes, SetOperation::exclude, first());
        setDrawingError(writeRegion(first(), out));
      },
      tellShortMemory);
}

// Makes a region of the set bits. Each row is scanned for changes between 0 and 1, and each run of
// ones becomes a span; `region` is not written before all rows have fitted.
OSErr BitMapToRegion(RgnHandle region, const BitMap* bitmap) {
  return withoutExceptions(
      [&]() -> OSErr {
        const Surface surface(bitmap);
        if (!surface || surface.depth != 1) return setDrawingError(paramErr);
        const Rect& bounds = surface.bounds;
        SpanBuilder builder(first());
        for (int v = bounds.top; v < bounds.bottom; ++v) {
          const std::uint8_t* row = surface.row(v);
          builder.rows(v, v + 1);
          int left = 0;
          bool open = false;
          for (int i = 0; i < bounds.right - bounds.left; ++i) {
            const std::uint8_t byte = row[i / 8];
            // A byte that continues the current state is skipped whole. In 0x0F 0xFF 0x80 a span
            // opens at 4, the second byte is skipped, and bit 17 closes it: 4 to 17.
            if (i % 8 == 0 && byte == (open ? 0xFF : 0)) {
              i += 7;  // nothing changes within this byte
              continue;
            }
            // The highest bit of a byte is the leftmost pixel.
            if ((byte >> (7 - i % 8) & 1) == open) continue;
            open = !open;
            if (open) {
              left = i;
            } else {
              builder.add(bounds.left + left, bounds.left + i);
            }
          }
          // A run that reaches the right side has no closing 0. Ending it at the bounds also
          // leaves out padding bits that a skipped byte took in.
          if (open) builder.add(bounds.left + left, bounds.right);
          // Gives up at the first row that makes the region too large, rather than scanning the
          // rest.
          if (storedSize(builder.size()) > largestRegion) return setDrawingError(bitmapTooLargeErr);
        }
        builder.finish();
        const OSErr error = writeRegion(first(), region);
        return setDrawingError(error == regionTooLargeErr ? OSErr{bitmapTooLargeErr} : error);
      },
      tellShortMemory);
}

OSErr HandleToRgn(Handle storage, RgnHandle out) {
  const auto region = reinterpret_cast<RgnHandle>(storage);
  const Size size = storage && *storage ? QRMemGetHandleSize(storage) : 0;
  // The size in the head must not claim more than the handle holds. What is wrong within the rows
  // is left to readRegion.
  if (size < static_cast<Size>(sizeof(RegionRecord)) || size < (**region).size) {
    SetEmptyRgn(out);
    // Has to follow SetEmptyRgn, which sets the drawing error itself.
    return setDrawingError(paramErr);
  }
  return copy(region, out);
}

// Both handles have the same layout, so the copy is the same in either direction, and `out` is
// resized to fit.
OSErr RgnToHandle(RgnHandle region, Handle out) {
  return HandleToRgn(reinterpret_cast<Handle>(region), reinterpret_cast<RgnHandle>(out));
}

OSErr GVAssureCompatibleRegionFormat(RgnHandle) { return noErr; }

// Answers 0 if the region covers the rectangle, which then stays as it is, and 1 if it was cut to
// the bounds of the common part. With a region from 0 to 10 across, a rectangle from 5 to 15 of
// the same rows becomes 5 to 10.
std::int16_t TrimRect(RgnHandle region, Rect* rect, bool) {
  return withoutExceptions(
      [&]() -> std::int16_t {
        readRegion(region, first());
        setDrawingError(noErr);
        if (covers(first(), *rect)) return 0;
        combine(first(), SpanList(*rect), SetOperation::intersect, first());
        *rect = first().bounds();
        return 1;
      },
      tellShortMemory);
}
