/*
 * Turns a matte from a pixel map into a compressed image with its description, and back. Reading
 * draws the image into a temporary offscreen world and hands out a copy of its pixels. Writing
 * first enlarges a matte that doesn't begin at the corner, then compresses it without loss. Both
 * set their results to null first, so a caller finds nothing in them after an early error.
 */
#include "moviefile/atoms/mattes.h"

#include <algorithm>

#include "editing/mattes.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/memory.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/single_images.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "moviefile/atoms/reading.h"

OSErr DeCompressMatte_priv(PixMapHandle* matte, ImageDescriptionHandle description, Handle data) {
  *matte = nullptr;
  if (!isImageDescription(description) || !data) return badMovieAtom;
  GWorldPtr made = nullptr;
  if (const OSErr error = NewImageGWorld(&made, description, 0)) return error;
  const OwnedWorld world(made);
  // Puts the caller's drawing world back on each way out, since the next line changes it.
  const SavedWorld before;
  SetGWorld(made, nullptr);
  const PixMapHandle pixels = GetPortPixMap(made);
  LockPixels(pixels);
  const HandleLock lock(data);
  // The description may promise more than there is.
  const auto size = static_cast<std::int32_t>(QRMemGetHandleSize(data));
  const OSErr error = size > 0 ? PrivateDecompressImage({description, *data, size}, {}) : OSErr{badMovieAtom};
  // The world goes away on return, so the caller gets a copy that doesn't depend on it.
  return error == noErr ? CopyMatte_priv(pixels, matte) : error;
}

namespace {

// Of its place only the width and the height are stored. So it is made larger, as far as the track's corner:
// white hides, as all does that lies outside of a matte.
OSErr extendToCorner(PixMapHandle matte, GWorldPtr* extended) {
  const Rect& place = (*matte)->bounds;
  if (place.left == 0 && place.top == 0) return noErr;
  // A matte from (10, 20) to (210, 120) gets a world from (0, 0) to (210, 120). At least 1 each
  // way keeps the rectangle from being empty.
  const Rect all{0, 0, std::max<std::int16_t>(place.bottom, 1), std::max<std::int16_t>(place.right, 1)};
  if (const OSErr error = KMNewGWorld(extended, 32, &all, nullptr, nullptr, 0)) return error;
  const SavedWorld before;
  SetGWorld(*extended, nullptr);
  EraseRect(&all);
  // Cleared so that the error returned below is that of the copying and not an older one.
  LMSetGVErr(noErr);
  DoCopyBits(*matte, *GetPortPixMap(*extended), &place, &place, copyMode, nullptr, false, nullptr);
  return GVError();
}

}  // namespace

OSErr CompressMatte_priv(PixMapHandle matte, ImageDescriptionHandle* description, Handle* data) {
  *description = nullptr;
  *data = nullptr;
  GWorldPtr extended = nullptr;
  OSErr error = extendToCorner(matte, &extended);
  // Owns the world before the error is looked at, so it is freed even when the copying into it
  // failed. It is null when the matte already began at the corner.
  const OwnedWorld owned(extended);
  if (error != noErr) return error;
  if (extended) matte = GetPortPixMap(extended);
  constexpr OSType codecType = 'rle ';
  constexpr std::uint32_t lossless = 0x400;
  constexpr std::int16_t chosenByCompressor = 0;
  std::int32_t size = 0;
  error = GetMaxCompressionSize(matte, nullptr, chosenByCompressor, lossless, codecType, anyCodec, &size);
  if (error != noErr) return error;
  // The description starts with a token size, as CompressImage resizes its handle. The bytes get
  // the largest size the codec may need.
  OwnedHandle image(QRMemNewHandle(4)), bytes(QRMemNewHandle(size));
  if (!image || !bytes) return memFullErr;
  const auto made = reinterpret_cast<ImageDescriptionHandle>(Handle{image});
  {
    const HandleLock lock(bytes);
    error = CompressImage(matte, nullptr, lossless, codecType, made, *Handle{bytes});
  }
  // Cuts the buffer down to what was really written. The block above has ended the lock by then.
  if (error == noErr) error = QRMemSetHandleSize(bytes, (*made)->dataSize);
  if (error != noErr) return error;
  // Both handles pass to the caller only here; until then each error frees them.
  image.release();
  *description = made;
  *data = bytes.release();
  return noErr;
}
