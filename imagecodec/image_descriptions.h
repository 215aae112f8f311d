// Descriptions of images, inside the library.
#pragma once

#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"

// How an image is being compressed.
struct CompressedFormat {
  OSType codec;
  std::uint32_t temporalQuality, spatialQuality;
  std::int16_t depth;
};

// Makes the handle the description of an image from this compressor, whose data size is not known yet.
OSErr FillImageDescriptor(const CompressedFormat& format, const CodecInfo& compressor, std::int16_t width,
                          std::int16_t height, Fixed hRes, Fixed vRes, ImageDescriptionHandle description);
