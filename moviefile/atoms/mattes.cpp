#include "moviefile/atoms/mattes.h"

#include "editing/mattes.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/memory.h"
#include "imagecodec/image_descriptions.h"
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
  const SavedWorld before;
  SetGWorld(made, nullptr);
  const PixMapHandle pixels = GetPortPixMap(made);
  LockPixels(pixels);
  const HandleLock lock(data);
  // The description may promise more than there is.
  const auto size = static_cast<std::int32_t>(QRMemGetHandleSize(data));
  const OSErr error = size > 0 ? PrivateDecompressImage({description, *data, size}, {}) : OSErr{badMovieAtom};
  return error == noErr ? CopyMatte_priv(pixels, matte) : error;
}

OSErr CompressMatte_priv(PixMapHandle matte, ImageDescriptionHandle* description, Handle* data) {
  *description = nullptr;
  *data = nullptr;
  constexpr OSType codecType = 'rle ';
  constexpr std::uint32_t lossless = 0x400;
  std::int32_t size = 0;
  OSErr error =
      GetMaxCompressionSize(matte, nullptr, (*matte)->pixelSize, lossless, codecType, anyCodec, &size);
  if (error != noErr) return error;
  OwnedHandle image(QRMemNewHandle(4)), bytes(QRMemNewHandle(size));
  if (!image || !bytes) return memFullErr;
  const auto made = reinterpret_cast<ImageDescriptionHandle>(Handle{image});
  {
    const HandleLock lock(bytes);
    error = CompressImage(matte, nullptr, lossless, codecType, made, *Handle{bytes});
  }
  if (error == noErr) error = QRMemSetHandleSize(bytes, (*made)->dataSize);
  if (error != noErr) return error;
  image.release();
  *description = made;
  *data = bytes.release();
  return noErr;
}
