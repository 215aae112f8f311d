/*
 * Turns a copy request into copies of rows. The destination rectangle and the mask become a list
 * of spans, cut down by the port or by the bounds of the target, and the source becomes one
 * surface, however its pixels are stored. Then copyRows runs for each surface of the target around
 * that area. Where the target also has fine pixels, the same copy is repeated into them at their
 * scale, or they are given up.
 */
#include "host/grevel/copying/copy.h"

#include <optional>
#include <vector>

#include "host/grevel/fine_pixels.h"
#include "host/grevel/mapping.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/regions/clip.h"
#include "host/grevel/screens.h"

namespace {

// The pixels that a record shows, in one surface, also when they lie on several screens.
class Source {
 public:
  // Leaves `surface` empty when there is no record or its pixels cannot be had, which copyArea
  // tests before it goes on.
  Source(const BitMap* record, const Rect& needed, const GrevelPort& port) {
    if (!record) return;
    if (screenOf(record)) {
      gather(record, needed);
      return;
    }
    surface = Surface(record);
    if (!surface) {
      plain_.emplace(record, needed);
      surface = plain_->surface;
    }
    // A bitmap has no colours of its own: its 0 bits get the port's background colour and its 1
    // bits the foreground colour.
    if (surface.isPixelMap) return;
    const auto entry = [](const RGBColor& c) { return ColorSpec{0, c.red, c.green, c.blue}; };
    bitmapColors_[0] = entry(port.background);
    bitmapColors_[1] = entry(port.foreground);
    surface.colors = bitmapColors_;
  }
  // `surface` may point into the buffers of this object, so a copy of it would still use those of
  // the first one.
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  Surface surface;

 private:
  void gather(const BitMap* record, const Rect& needed) {
    SpanList shown;
    pixelArea(record, shown);
    combine(shown, SpanList(needed), SetOperation::intersect, shown);
    const Rect area = shown.bounds();
    bool isWhole = false;
    // A screen that holds the whole area is used in place, which saves the detour over a buffer.
    // Only an area that no single screen holds is put together below.
    forEachSurface(record, area, [&](const Surface& screen) {
      Rect part;
      SectRect(&screen.bounds, &area, &part);
      if (part != area) return;
      surface = screen;
      isWhole = true;
    });
    if (isWhole || EmptyRect(&area)) return;

    surface.bounds = area;
    surface.depth = 32;
    surface.rowBytes = 4 * std::ptrdiff_t{surface.width()};
    // The area is a bounding rectangle, so screens of different sizes can leave gaps in it. Pixels
    // there keep this first value.
    gathered_.resize(static_cast<std::size_t>(surface.width()) * (area.bottom - area.top), opaque);
    surface.base = reinterpret_cast<std::uint8_t*>(gathered_.data());
    forEachSurface(record, area, [&](const Surface& screen) {
      Rect part;
      SectRect(&screen.bounds, &area, &part);
      const Palette palette(screen);
      for (int v = part.top; v < part.bottom; ++v) {
        auto* row = reinterpret_cast<Pixel*>(surface.row(v)) + (part.left - area.left);
        readPixels(screen, palette, v, part.left, part.right - part.left, row);
      }
    });
  }

  std::vector<Pixel> gathered_;
  std::optional<PlainPart> plain_;
  ColorSpec bitmapColors_[2];
};

SpanList areaOf(const CopyRequest& request) {
  SpanList area(request.to);
  // The scaling later divides by the size of this rectangle, so a copy from an empty one must end
  // with an empty area.
  if (EmptyRect(&request.from)) area.clear();
  if (request.mask) {
    SpanList mask;
    readRegion(request.mask, mask);
    combine(area, mask, SetOperation::intersect, area);
  }
  return area;
}

OSErr errorOf(const BitMap* source, const BitMap* target) {
  return areUnknownPixels(source) || areUnknownPixels(target) ? OSErr{depthErr} : OSErr{noErr};
}

// Of pictures that are made smaller more is seen there. Others look better when they are enlarged in the end.
void copyFine(const PixelCopy& copy, FinePixels& fine, const FinePixels& source) {
  // A source of 100 pixels drawn over 50 has detail to spare: at a scale of 2 it fills 100 fine
  // pixels one to one.
  const bool shrinks = widthOf(copy.from) > widthOf(copy.to) || heightOf(copy.from) > heightOf(copy.to);
  const int sourceScale = source ? source.scale() : 1;
  if ((!source && !shrinks) || !fitsScaled(copy.to, fine.scale()) || !fitsScaled(copy.from, sourceScale))
    return fine.giveUp();
  copyRows({source ? source.surface() : copy.source, scaled(copy.from, sourceScale),
            scaled(copy.to, fine.scale()), copy.mode, copy.operation, copy.background, copy.matte},
           fine.surface(), fine.area);
}

void copyArea(const GrevelPort& port, const CopyRequest& request, const BitMap* target,
              const SpanList& area) {
  const Source source(request.source, request.from, port);
  if (!source.surface) return;
  const PlainPart plainMatte(request.matte, request.matteRect);
  const Surface matteSurface = plainMatte.surface ? plainMatte.surface : Surface(request.matte);
  const Matte matte{matteSurface, request.matteRect};
  // A matte that was asked for but has no pixels or covers nothing stops the copy. Going on
  // without it would draw the source in full.
  if (request.matte && (!matteSurface || EmptyRect(&request.matteRect))) return;
  // Holds only references to the source's surface and to the matte, so both must live until the
  // last copy below is done.
  const PixelCopy copy{source.surface,
                       request.from,
                       request.to,
                       request.mode,
                       port.operation,
                       port.background,
                       request.matte ? &matte : nullptr};
  const FinePixels fineSource(request.source, SpanList(request.from));
  FinePixels fine(target, area);
  forEachSurface(target, area.bounds(), [&](const Surface& surface) { copyRows(copy, surface, area); });
  if (fine) copyFine(copy, fine, fineSource);
}

}  // namespace

void copyIntoPort(GrevelPort& port, const CopyRequest& request) {
  withoutExceptions(
      [&] {
        const Drawing drawing(port, areaOf(request));
        if (drawing) copyArea(port, request, *port.pixMap, drawing.pixels);
        setDrawingError(errorOf(request.source, port.pixMap ? *port.pixMap : nullptr));
      },
      tellShortMemory);
}

void copyIntoPixels(const GrevelPort& colors, const CopyRequest& request, const BitMap* target) {
  withoutExceptions(
      [&] {
        SpanList area = areaOf(request);
        combine(area, SpanList(target->bounds), SetOperation::intersect, area);
        if (!area.empty()) copyArea(colors, request, target, area);
        setDrawingError(errorOf(request.source, target));
      },
      tellShortMemory);
}
