#include "images.h"

#include <utility>

#include "host/buffer_attachments.h"
#include "host/errors.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "kinemo/pixel_transfers.h"

OSErr ImageMaker::make(std::int32_t width, std::int32_t height, Image* image, std::int32_t format) {
  const Lock lock(mutex_);
  if (!pool_ || format != format_ || width != width_ || height != height_) {
    const Owned<MRMutableDictionaryRef> attributes(
        MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
    const std::pair<MRStringRef, std::int32_t> numbers[] = {{kVIPixelBufferPixelFormatTypeKey, format},
                                                            {kVIPixelBufferWidthKey, width},
                                                            {kVIPixelBufferHeightKey, height},
                                                            {kVIPixelBufferBytesPerRowAlignmentKey, 64}};
    for (const auto& [key, value] : numbers) {
      const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &value));
      if (!attributes || !number) return memFullErr;
      MRDictionarySetValue(attributes, key, number);
    }
    VIPixelBufferPoolRelease(std::exchange(pool_, nullptr));
    if (const OSErr error = VIPixelBufferPoolCreate(nullptr, nullptr, attributes, &pool_)) return error;
    format_ = format;
    width_ = width;
    height_ = height;
  }
  return VIPixelBufferPoolCreatePixelBuffer(nullptr, pool_, image->out());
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
  return error == noErr ? copyPixels(from, *image) : error;
}

OSErr openPicture(VIPixelBufferRef image, Picture* picture) {
  const std::int32_t width = VIPixelBufferGetWidth(image), height = VIPixelBufferGetHeight(image);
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
