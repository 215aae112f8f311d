/*
 * Makes images from a pool, turns them into another pixel format, and opens their memory for
 * drawing. convert() goes through make(), which holds the lock just while the pool is asked, so
 * pixels are copied without it. convert() does not call copyAttachments(), so callers who want the
 * attachments on a copy have to do that.
 */
#include "images.h"

#include "host/buffer_attachments.h"
#include "kinemo/pixel_transfers.h"

OSErr ImageMaker::make(std::int32_t width, std::int32_t height, Image* image, std::int32_t format) {
  const Lock lock(mutex_);
  return pool_.make({static_cast<OSType>(format), width, height}, image->out());
}

namespace {

OSErr copyPixels(VIPixelBufferRef from, VIPixelBufferRef to) {
  ICMPixelConversionHelper helper = nullptr;
  OSErr error = ICMCreatePixelConversionHelper(&helper);
  if (error == noErr) error = ICMCopyFromPixelBufferToPixelBufferWithHelper(from, to, helper, 0, 0);
  ICMReleasePixelConversionHelper(helper);
  return error;
}

}  // namespace

OSErr ImageMaker::convert(VIPixelBufferRef from, Image* image, std::int32_t format) {
  if (VIPixelBufferGetPixelFormatType(from) == static_cast<OSType>(format)) {
    *image = Image::retained(from);
    return noErr;
  }
  const OSErr error = make(VIPixelBufferGetWidth(from), VIPixelBufferGetHeight(from), image, format);
  // When copying fails, image already holds the new buffer, so callers must go by the error.
  return error == noErr ? copyPixels(from, *image) : error;
}

OSErr openPicture(VIPixelBufferRef image, Picture* picture) {
  const std::int32_t width = VIPixelBufferGetWidth(image), height = VIPixelBufferGetHeight(image);
  // The casts below would wrap larger sizes: 40000 would become -25536.
  if (width > INT16_MAX || height > INT16_MAX) return paramErr;
  return picture->createOver(static_cast<std::int16_t>(width), static_cast<std::int16_t>(height),
                             VIPixelBufferGetBaseAddress(image),
                             static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(image)));
}

void copyAttachments(VIPixelBufferRef from, VIPixelBufferRef to) {
  constexpr auto mode = kVIAttachmentModeShouldPropagate;
  if (const auto attachments = heldAttachments(from, mode)) {
    VIBufferSetAttachments(to, attachments, mode);
  }
}
