// Masks as bitmaps and as regions.
#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/pixels/plain_pixels.h"

namespace {

// Dark pixels of the matte, in the coordinates of a rectangle of the source's size at (0, 0).
OSErr matteToRegion(const BitMap* matte, const Rect& matteRect, const Rect& size, RgnHandle out) {
  // A matte in a format that only codecs read becomes a 32-bit copy here, with the same
  // coordinates, so matteRect fits either.
  const PlainPixels greys(matte, matteRect);
  if (greys.error() != noErr) return greys.error();
  GWorldPtr made = nullptr;
  const BandWorld wanted{size.right, size.bottom, size.bottom, 0, 1, nullptr, nullptr, 8, true};
  if (const OSErr error = GetNewGWorld(&made, wanted)) return error;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  OSErr error = noErr;
  // A failure with ditherMode only leads to the second try with copyMode; if that fails too, its
  // error is the one returned.
  for (const std::int16_t mode : {ditherMode, copyMode}) {
    EraseRect(&size);
    CopyBits(greys.get(), *GetPortPixMap(made), &matteRect, &size, mode, nullptr);
    error = GVError();
    if (error == noErr) error = BitMapToRegion(out, *GetPortPixMap(made));
    // A dithered picture may be too scattered for a region.
    if (error == noErr) return noErr;
  }
  return error;
}

void copyDeepMask(const BitMap* from, const BitMap* matte, const BitMap* to, const Rect* fromRect,
                  const Rect* matteRect, const Rect* toRect, std::int16_t mode, RgnHandle mask) {
  const PlainPixels source(from, *fromRect), greys(matte, *matteRect), destination(to, *toRect);
  for (const PlainPixels* each : {&source, &greys, &destination}) {
    if (each->error() != noErr) return LMSetGVErr(each->error());
  }
  InitCodecManager()->copyDeepMask(source.get(), greys.get(), destination.get(), fromRect, matteRect, toRect,
                                   mode, mask);
  // A destination that was not copied has been drawn into directly. After an error a copy is
  // dropped, and the caller's pixels stay as they were.
  if (destination.areCopied() && GVError() == noErr) destination.putBack(to, *toRect, mask);
}

}  // namespace

// A null baseAddr tells the caller of failure: it is cleared first and set only after the last
// step that can fail. The handle in pixels outlives the call, and a later call that needs as many
// bytes uses it again. Without a region the mask is just erased, which counts as success.
void CreateMaskBitMap(RgnHandle region, MaskBitMap* mask, const Rect* toRect) {
  const Rect bounds = mask->bounds;
  const std::int32_t rowBytes = (bounds.right - bounds.left + 62) / 32 * 4;
  const Size size = Size{rowBytes} * (bounds.bottom - bounds.top);
  mask->baseAddr = nullptr;
  mask->rowBytes = static_cast<std::int16_t>(rowBytes);
  if (!mask->pixels || QRMemGetHandleSize(mask->pixels) != size) {
    if (mask->pixels) QRMemDisposeHandle(mask->pixels);
    mask->pixels = QRMemNewHandle(size);
  }
  if (!mask->pixels) return;
  GWorldPtr made = nullptr;
  if (KMNewGWorldFromPtr(&made, 1, &bounds, nullptr, nullptr, 0, *mask->pixels, rowBytes) != noErr) return;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  EraseRect(&bounds);
  if (region) {
    const OwnedRgn moved(NewRgn());
    if (!moved) return;
    CopyRgn(region, moved.get());
    if (GVError() != noErr) return;
    // Moves the top left corner of toRect to (0, 0): with left at 40, a point at 50 lands at 10.
    OffsetRgn(moved.get(), static_cast<std::int16_t>(-toRect->left), static_cast<std::int16_t>(-toRect->top));
    PaintRgn(moved.get());
    if (GVError() != noErr) return;
  }
  mask->baseAddr = *mask->pixels;
}

void CheapCopyDeepMask(const BitMap* from, const BitMap* matte, const BitMap* to, const Rect* fromRect,
                       const Rect* matteRect, const Rect* toRect, std::int16_t mode, RgnHandle mask,
                       BitsProcedure bits) {
  if (!bits) return copyDeepMask(from, matte, to, fromRect, matteRect, toRect, mode, mask);
  Rect size = *fromRect;
  // A source from (10, 20) to (110, 70) gives a size from (0, 0) to (100, 50), the space in which
  // matteToRegion builds its region and from which MapRgn stretches it onto toRect.
  OffsetRect(&size, static_cast<std::int16_t>(-size.left), static_cast<std::int16_t>(-size.top));
  const OwnedRgn region(NewRgn());
  OSErr error = region ? matteToRegion(matte, *matteRect, size, region.get()) : OSErr{memFullErr};
  if (error == noErr) {
    MapRgn(region.get(), &size, toRect);
    error = GVError();
  }
  if (error == noErr && mask) {
    // The mask is in the coordinates of the destination, so it can be applied only after MapRgn.
    SectRgn(region.get(), mask, region.get());
    error = GVError();
  }
  // Without the matte the picture is whole, but it is there.
  bits(from, fromRect, toRect, mode, error == noErr ? region.get() : mask);
}
