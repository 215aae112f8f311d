// Pictures of video samples.
#include <algorithm>
#include <cstring>

#include "handler.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

namespace {

// Pixels of 32 bits, which lie in the file as in memory.
OSErr readPixels(MediaHandler* handler, std::int64_t number, const ImageDescription& image,
                 Picture* picture) {
  const std::int16_t width = image.width, height = image.height;
  if (width <= 0 || height <= 0) return paramErr;
  if (const OSErr error = picture->create(width, height)) return error;
  const std::int64_t rowSize = std::int64_t{4} * width;
  std::uint8_t* const pixels = picture->row(0);
  if (const OSErr error = readWholeSample(handler, number, pixels, rowSize * height)) return error;
  // A picture may have longer rows than a file.
  const bool isTight = height == 1 || picture->row(1) == pixels + rowSize;
  for (std::int32_t y = height - 1; y > 0 && !isTight; --y) {
    std::memmove(picture->row(y), pixels + y * rowSize, static_cast<std::size_t>(rowSize));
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
  const bool isPlain = image.codec == 'raw ' && image.depth == 32;
  if (isPlain && readPixels(handler, number, image, picture) == noErr) return noErr;
  return decompress(handler, number, data, picture);
}

}  // namespace

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  // Large blocks are dear: each page of a new one has to be cleared first.
  Handle data = handler->frameData.release();
  const OSErr error = render(handler, shown.number, &data, picture);
  handler->frameData.reset(data);
  return error;
}
