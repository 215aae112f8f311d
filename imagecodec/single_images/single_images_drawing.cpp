// Drawing single images the way pixel maps are drawn, so that they can also be recorded.
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/references.h"
#include "imagecodec/single_images.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"

namespace {

// Draws compressed images by wrapping them in a pixel map and giving that to the standard pixel
// procedure. DecompressImage and FDecompressImage fill in the pixel map, Destination makes the
// wanted pixels the current port, and draw makes the call and fetches its result from the thread's
// storage. The port, the matte's lock and the progress component are given back when the local
// objects end.
constexpr std::uint32_t lowAccuracy = 0x200;

// Draws with the pixel procedure that was Grevel's own, so that the image can also be recorded.
OSErr draw(const PixMap& image, const Rect* source, const MatrixRecord& matrix, std::int16_t mode,
           RgnHandle mask, PixMapHandle matte, const Rect* matteRect) {
  CodecThreadState* thread = ICMGetPerThreadStorage();
  if (!thread) return memFullErr;
  // Clears what earlier work on this thread may have left, since the result comes back through
  // shared state and not from the call below.
  thread->isCancelled = false;
  LMSetGVErr(noErr);
  InitCodecManager()->standardPixels(&image, source ? source : &image.bounds, &matrix, mode, mask,
                                     matte ? *matte : nullptr, matteRect, drawsThroughPortsBits);
  return thread->drawingResult;
}

// Keeps the matte's record and its pixels where they are.
class MatteLock {
 public:
  // The record is locked first, as a member, and then the pixels. At the end the pixels' earlier
  // state is restored before the record is released.
  explicit MatteLock(PixMapHandle matte)
      : record_(reinterpret_cast<Handle>(matte)), matte_(matte), state_(GetPixelsState(matte)) {
    LockPixels(matte);
  }
  ~MatteLock() { SetPixelsState(matte_, state_); }
  MatteLock(const MatteLock&) = delete;
  MatteLock& operator=(const MatteLock&) = delete;

 private:
  const HandleLock record_;
  PixMapHandle matte_;
  std::uint32_t state_;
};

// Images go to the current port. Where a client names the pixels of another one, that is current meanwhile.
class Destination {
 public:
  explicit Destination(PixMapHandle pixels) {
    CGrafPtr port;
    GetPort(&port);
    const PixMapHandle current = GetPortPixMap(port);
    // A handle that holds no pixel map isn't refused: the image then goes to the current port.
    if (pixels == current || !isPixelMap(pixels)) return;
    if (const CGrafPtr other = FindPortOfPixMap(pixels)) {
      SetGWorld(other, nullptr);
      return;
    }
    // A copy of the current port's record names the same pixels, so the port can stay, with its
    // clipping.
    if ((**pixels).baseAddr == (**current).baseAddr && (**pixels).bounds == (**current).bounds) return;
    const PixMapForCodec there(**pixels);
    // The pixels belong to no port, so a world is made over them for the time of the drawing. If
    // that fails, the port is unchanged and the callers stop at error().
    error_ = makeWorldOver(there.record, &world_);
    if (world_) SetGWorld(world_.get(), nullptr);
  }
  OSErr error() const { return error_; }

 private:
  OwnedWorld world_;
  // Declared after world_ so that it ends earlier: the old port is current again before the world
  // goes away.
  const SavedWorld before_;
  OSErr error_ = noErr;
};

}  // namespace

OSErr DecompressImage(const void* data, ImageDescriptionHandle description, PixMapHandle destination,
                      const Rect* sourceRect, const Rect* toRect, std::int16_t mode, RgnHandle mask) {
  InitCodecManager();
  if (!isImageDescription(description) || !data || !destination || !toRect) return paramErr;
  PixMap image{};
  const OSErr error =
      SetCompressedPixMapInfo(&image, description, data, (*description)->dataSize, nullptr, nullptr);
  if (error != noErr) return error;
  const Destination there(destination);
  if (there.error() != noErr) return there.error();
  MatrixRecord matrix;
  // Without a source rectangle the whole image is fitted into toRect.
  RectMatrix(&matrix, sourceRect ? sourceRect : &image.bounds, toRect);
  return draw(image, sourceRect, matrix, static_cast<std::int16_t>(mode | fastDrawing), mask, nullptr,
              nullptr);
}

OSErr FDecompressImage(const void* data, ImageDescriptionHandle description, PixMapHandle destination,
                       const Rect* sourceRect, const MatrixRecord* matrix, std::int16_t mode, RgnHandle mask,
                       PixMapHandle matte, const Rect* matteRect, std::uint32_t accuracy, Component,
                       std::int32_t bufferSize, const ICMDataProcRecord* dataProc,
                       const ICMProgressProcRecord* progress) {
  InitCodecManager();
  if (!isImageDescription(description) || !data || !destination) return paramErr;
  // The pixel map refers to this progress record, so it is declared first and lasts until the
  // drawing is done.
  const ProgressInUse reporting(progress);
  PixMap image{};
  const OSErr error =
      SetCompressedPixMapInfo(&image, description, data, bufferSize, dataProc, reporting.get());
  if (error != noErr) return error;
  const Destination there(destination);
  if (there.error() != noErr) return there.error();
  if (accuracy <= lowAccuracy) mode |= fastDrawing;
  const MatrixRecord& placing = matrix ? *matrix : identityMatrix;
  if (!matte) return draw(image, sourceRect, placing, mode, mask, nullptr, nullptr);
  // draw passes the matte on as a plain pointer to its record, which would no longer be right if
  // the record moved.
  const MatteLock lock(matte);
  return draw(image, sourceRect, placing, mode, mask, matte, matteRect ? matteRect : &(*matte)->bounds);
}
