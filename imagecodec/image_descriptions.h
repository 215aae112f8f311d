// Descriptions of images, inside the library.
#pragma once

#include "host/memory.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"

// Whether the handle is there and holds all that the description says. The bytes behind it may come from a
// file, and clients keep handles for too long.
inline bool isImageDescription(ImageDescriptionHandle description) {
  if (!description || !*description) return false;
  const Size size = QRMemGetHandleSize(reinterpret_cast<Handle>(description));
  return size >= Size{sizeof(ImageDescription)} && (*description)->size <= size;
}

// Whether an index means the same in both tables. NULL agrees with any.
bool areSameColors(CTabHandle one, CTabHandle other);
bool haveSameColors(ImageDescriptionHandle one, ImageDescriptionHandle other);

// How an image is being compressed.
struct CompressedFormat {
  OSType codec;
  std::uint32_t temporalQuality, spatialQuality;
  std::int16_t depth;
};

// Makes the handle the description of an image from this compressor, whose data size is not known yet.
[[nodiscard]] OSErr FillImageDescriptor(const CompressedFormat& format, const CodecInfo& compressor,
                                        std::int16_t width, std::int16_t height, Fixed hRes, Fixed vRes,
                                        ImageDescriptionHandle description);
