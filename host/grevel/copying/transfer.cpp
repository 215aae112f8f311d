/*
 * Copies pixels between records, with a region or a matte as mask. What is copied to decides the
 * way: if the record shows the same pixels as the current port, the rectangle and the region move
 * into the port's coordinates and the copy goes through the port; else it goes straight into the
 * record, in the record's own coordinates. The port's bits procedure takes no matte, so while a
 * picture is open CopyDeepMask turns the matte into a region first. CopyMask is CopyDeepMask
 * without a region.
 */
#include "host/grevel/transfer.h"

#include <cstring>
#include <new>

#include "host/grevel/copying/copy.h"
#include "host/grevel/mapping.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screens.h"
#include "host/grevel/window_pixels.h"
#include "host/grevel/worlds.h"

namespace {

// Where the record's first pixel lies in the coordinates of the port, if they show the same pixels.
bool showsPixelsOf(const GrevelPort& port, const BitMap* record, Point& first) {
  const PixMap* map = port.pixMap ? *port.pixMap : nullptr;
  if (!map) return false;
  first = {map->bounds.top, map->bounds.left};
  const GDHandle portScreen = screenOf(map), screen = screenOf(record);
  const bool isWindows = areWindowPixels(map->baseAddr) || areWindowPixels(record->baseAddr);
  // Two screens are related by their places: if the port's begins at 0 and the record's at 1024, a
  // port map whose bounds begin at -100 gives a `first.h` of 924. Where a window's pixels are
  // involved, the memory must be the same as well.
  if (portScreen && screen && (!isWindows || map->baseAddr == record->baseAddr)) {
    const Rect &a = (**portScreen).rect, &b = (**screen).rect;
    first = {cut(first.v + b.top - a.top), cut(first.h + b.left - a.left)};
    return true;
  }
  if (record == map) return true;  // also when they are of a kind that nothing can be copied to
  const Surface pixels(map), others(record);
  return pixels && pixels.base == others.base;
}

// A mask that follows the pixels into other coordinates. Without memory for it there is no copy, rather than
// one in the wrong place.
class MovedMask {
 public:
  MovedMask(RgnHandle mask, int dh, int dv) : mask_(mask) {
    // Then the caller's own region is used; `moved_` stays null and nothing of the caller's is
    // disposed of.
    if (!mask || (dh == 0 && dv == 0)) return;
    SpanList spans;
    readRegion(mask, spans);
    offset(spans, dh, dv);
    mask_ = moved_ = NewRgn();
    if (moved_ && writeRegion(spans, moved_) == noErr) return;
    // The destructor does not run for an object whose constructor throws, so the region has to go
    // here.
    DisposeRgn(moved_);
    throw std::bad_alloc();
  }
  ~MovedMask() { DisposeRgn(moved_); }
  MovedMask(const MovedMask&) = delete;
  MovedMask& operator=(const MovedMask&) = delete;
  operator RgnHandle() const { return mask_; }

 private:
  RgnHandle mask_, moved_ = nullptr;
};

// The dark pixels of a matte as a region. A scattered one may be too large; then it is taken without
// dithering.
OSErr matteToRegion(const GrevelPort& colors, const BitMap* matte, const Rect& matteRect, const Rect& to,
                    RgnHandle mask, RgnHandle out) {
  GWorldPtr world;
  // The world has the bounds of `to`, so the region made from it is already in the port's
  // coordinates and can be cut with `mask`.
  OSErr error = NewGWorld(&world, 1, &to, nullptr, nullptr, noNewDevice);
  if (error != noErr) return error;
  for (const std::int16_t mode : {ditherMode, copyMode}) {
    const Surface pixels(world->pixMap);  // where the matte does not reach nothing is copied
    // Needed in each round, since the dithered attempt leaves its pixels behind.
    std::memset(pixels.base, 0, static_cast<std::size_t>(pixels.rowBytes) * (to.bottom - to.top));
    copyIntoPixels(colors, {matte, matteRect, to, mode}, *world->pixMap);
    error = BitMapToRegion(out, *world->pixMap);
    if (error != bitmapTooLargeErr) break;
  }
  DisposeGWorld(world);
  if (error == noErr && mask) SectRgn(out, mask, out);
  return error == noErr ? GVError() : error;
}

}  // namespace

void CopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
              std::int16_t mode, RgnHandle mask) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        Point first;
        if (!showsPixelsOf(port, to, first)) {
          return copyIntoPixels(port, {from, *fromRect, *toRect, mode, mask}, to);
        }
        // If the record begins at 0 and the port's map at -100, `dh` is -100, and a rectangle from
        // 120 on begins at 20 in the port.
        const int dh = first.h - to->bounds.left, dv = first.v - to->bounds.top;
        const MovedMask movedMask(mask, dh, dv);
        const Rect rect = moved(*toRect, dh, dv);
        setDrawingError(noErr);
        callProcedure<&GVProcs::bits>(from, fromRect, &rect, mode, movedMask);
      },
      tellShortMemory);
}

void CopyDeepMask(const BitMap* from, const BitMap* matte, const BitMap* to, const Rect* fromRect,
                  const Rect* matteRect, const Rect* toRect, std::int16_t mode, RgnHandle mask) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        Point first;
        if (!showsPixelsOf(port, to, first)) {
          return copyIntoPixels(port, {from, *fromRect, *toRect, mode, mask, matte, *matteRect}, to);
        }
        const int dh = first.h - to->bounds.left, dv = first.v - to->bounds.top;
        const MovedMask movedMask(mask, dh, dv);
        const Rect rect = moved(*toRect, dh, dv);
        // With no picture open the matte is applied directly, with its shades, and the port's bits
        // procedure is not called.
        if (!port.picture)
          return copyIntoPort(port, {from, *fromRect, rect, mode, movedMask, matte, *matteRect});
        // Leaves before a world with empty bounds would be asked for.
        if (EmptyRect(&rect)) return void(setDrawingError(noErr));
        const RgnHandle dark = NewRgn();
        const OSErr error =
            dark ? matteToRegion(port, matte, *matteRect, rect, movedMask, dark) : OSErr{memFullErr};
        setDrawingError(error);
        if (error == noErr) callProcedure<&GVProcs::bits>(from, fromRect, &rect, mode, dark);
        DisposeRgn(dark);
      },
      tellShortMemory);
}

void CopyMask(const BitMap* from, const BitMap* mask, const BitMap* to, const Rect* fromRect,
              const Rect* maskRect, const Rect* toRect) {
  CopyDeepMask(from, mask, to, fromRect, maskRect, toRect, copyMode, nullptr);
}
