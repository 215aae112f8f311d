/*
 * Keeps a world in the destination port's pixel format, in which a caller can draw before
 * everything is copied over in one blit. setDimensions must succeed first: it makes the world that
 * erase and blitToDest work on. Clip, place, mode and colour are stored and take effect at the
 * next blitToDest. When suits says no, the format, colour table seed, size or destination has
 * changed.
 */
#include "streaming/status/offscreen.h"

#include "host/grevel/port_state.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// A pixel map without a format code is known by its depth: pixelFormat 0 with pixelSize 32 gives
// 32.
OSType formatOf(CGrafPtr port) {
  const PixMap& pixels = **GetPortPixMap(port);
  const auto format = pixels.pixelFormat.to<OSType>();
  return format ? format : static_cast<OSType>(pixels.pixelSize);
}
std::uint32_t colorSeedOf(CGrafPtr port) {
  const CTabHandle colors = (**GetPortPixMap(port)).colorTable;
  return colors ? +(*colors)->seed : 0;
}

}  // namespace

OffscreenCompositor::~OffscreenCompositor() {
  if (world_) DisposeGWorld(world_);
}

OSErr OffscreenCompositor::setDimensions(std::int16_t width, std::int16_t height) {
  const Rect bounds{0, 0, height, width};
  if (world_ && bounds == bounds_) return noErr;
  constexpr OSErr nothingToMake = -9402;
  if (EmptyRect(&bounds)) return nothingToMake;
  // The old world goes first, so the two never need memory together. After a failure world_ is
  // null, and the old bounds_ can't pass for a match.
  if (world_) DisposeGWorld(world_);
  world_ = nullptr;
  constexpr std::uint32_t inFormatOnly = 0x1000;
  const OSErr error = KMNewGWorld(&world_, formatOf(destination_), &bounds,
                                  (**GetPortPixMap(destination_)).colorTable, nullptr, inFormatOnly);
  if (error != noErr) {
    world_ = nullptr;
    return error;
  }
  bounds_ = bounds;
  LockPixels(GetPortPixMap(world_));
  erase();
  return noErr;
}

OSErr OffscreenCompositor::setClip(RgnHandle clip) {
  OwnedRgn copy;
  if (clip) {
    copy.reset(NewRgn());
    if (!copy) return memFullErr;
    CopyRgn(clip, copy.get());
    if (const OSErr error = GVError()) return error;
  }
  // Replaced once the copy has succeeded, so a failure leaves the former clip in force.
  clip_ = std::move(copy);
  return noErr;
}

void OffscreenCompositor::setGraphicsMode(std::int16_t mode, const RGBColor& color) {
  mode_ = mode;
  color_ = color;
}

bool OffscreenCompositor::suits(CGrafPtr destination, std::int16_t width, std::int16_t height) const {
  return world_ && destination == destination_ && formatOf(destination) == formatOf(world_) &&
         colorSeedOf(destination) == colorSeedOf(world_) && bounds_ == Rect{0, 0, height, width};
}

void OffscreenCompositor::erase() const {
  const SavedWorld before;
  SetGWorld(world_, nullptr);
  BackColor(whiteColor);
  EraseRect(&bounds_);
}

OSErr OffscreenCompositor::blitToDest() const {
  if (!world_) return emptyImage;
  const SavedWorld before;
  SetGWorld(destination_, device_);
  const SavedColors colors;
  RGBColor share;
  GetPortOpColor(destination_, &share);
  // The dither bit is masked off, so transparent mode with dithering also takes its colour from
  // the background.
  if ((mode_ & ~ditherMode) == transparentMode) {
    RGBBackColor(&color_);
  } else {
    SetPortOpColor(destination_, &color_);
  }
  Rect to = bounds_;
  OffsetRect(&to, place_.h, place_.v);
  CopyBits(*GetPortPixMap(world_), *GetPortPixMap(destination_), &bounds_, &to, mode_, clip_.get());
  // Read at once, before the calls below can replace it.
  const OSErr error = GVError();
  SetPortOpColor(destination_, &share);
  if (flushes_) {
    const OwnedRgn shown(NewRgn());
    if (shown) {
      RectRgn(shown.get(), &to);
      if (clip_) SectRgn(shown.get(), clip_.get(), shown.get());
      GVFlushPortBuffer(destination_, shown.get());
    }
  }
  return error;
}
