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
OSErr decompress(MediaHandler* handler, std::int64_t number, Handle* data, Picture* picture) {
  VideoDecoder& decoder = handler->decoder;
  std::int64_t next = std::max<std::int64_t>(handler->samples().syncSampleAtOrBefore(number), 1);
  if (decoder.last() >= next && decoder.last() <= number) next = decoder.last() + 1;
  for (; next <= number; ++next) {
    OwnedHandle description;
    OSErr error = readSample(handler, next, description.out(), data);
    if (error == noErr) error = decoder.decode(next, description, *data);
    if (error != noErr) return error;
  }
  return decoder.copyTo(picture);
}

OSErr render(MediaHandler* handler, std::int64_t number, Handle* data, Picture* picture) {
  OwnedHandle description;
  if (const OSErr error = copySampleDescription(handler, number, description.out())) return error;
  if (QRMemGetHandleSize(description) < static_cast<Size>(sizeof(ImageDescription))) return paramErr;
  const auto& image = *reinterpret_cast<const ImageDescription*>(*Handle{description});
  if (image.codec != 'raw ' || image.depth != 32) return decompress(handler, number, data, picture);
  if (const OSErr error = readSample(handler, number, description.out(), data)) return error;
  return copyPixels(*reinterpret_cast<const ImageDescription*>(*Handle{description}), *data, picture);
}

}  // namespace

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  // Large blocks are dear: each page of a new one has to be cleared first.
  Handle data = handler->frameData.release();
  const OSErr error = render(handler, shown.number, &data, picture);
  handler->frameData.reset(data);
  return error;
}
