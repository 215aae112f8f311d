// Pictures of video samples.
#include <algorithm>
#include <cstring>

#include "handler.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

namespace {

// Pixels of 32 bits, row by row.
OSErr copyPixels(const ImageDescription& image, Handle data, Picture* picture) {
  const std::int16_t width = image.width, height = image.height;
  if (width <= 0 || height <= 0) return paramErr;
  const std::size_t rowSize = std::size_t{4} * static_cast<std::size_t>(width);
  if (static_cast<std::size_t>(QRMemGetHandleSize(data)) / rowSize < static_cast<std::size_t>(height)) {
    return paramErr;
  }
  if (const OSErr error = picture->create(width, height)) return error;
  for (std::int32_t y = 0; y < height; ++y) {
    std::memcpy(picture->row(y), *data + static_cast<std::size_t>(y) * rowSize, rowSize);
  }
  return noErr;
}

// Decompresses what the sample builds on, and the sample.
OSErr decompress(MediaHandler* handler, std::int64_t number, Picture* picture) {
  VideoDecoder& decoder = handler->decoder;
  std::int64_t next = std::max<std::int64_t>(handler->samples().syncSampleAtOrBefore(number), 1);
  if (decoder.last() >= next && decoder.last() <= number) next = decoder.last() + 1;
  for (; next <= number; ++next) {
    OwnedHandle description, data;
    OSErr error = readSample(handler, next, description.out(), data.out());
    if (error == noErr) error = decoder.decode(next, description, data);
    if (error != noErr) return error;
  }
  return decoder.copyTo(picture);
}

}  // namespace

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  OwnedHandle description, data;
  if (const OSErr error = readSample(handler, shown.number, description.out(), data.out())) return error;
  if (QRMemGetHandleSize(description) < static_cast<Size>(sizeof(ImageDescription))) return paramErr;
  const auto& image = *reinterpret_cast<const ImageDescription*>(*Handle{description});
  if (image.codec == 'raw ' && image.depth == 32) return copyPixels(image, data, picture);
  return decompress(handler, shown.number, picture);
}
