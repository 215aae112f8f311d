// Pictures of video samples.
#include <cstring>

#include "handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

namespace {

bool isPlain(const ImageDescription& image, const StoredSample& sample) {
  return image.codec == 'raw ' && image.depth == 32 && image.width > 0 && image.height > 0 &&
         sample.size == std::int64_t{4} * image.width * image.height;
}

// Pixels of 32 bits, which lie in the file as in memory.
OSErr readPixels(MediaHandler* handler, const ImageDescription& image, const StoredSample& sample,
                 Picture* picture) {
  const std::int16_t width = image.width, height = image.height;
  if (const OSErr error = picture->create(width, height)) return error;
  const std::int64_t rowSize = std::int64_t{4} * width;
  std::uint8_t* const pixels = picture->row(0);
  const OSErr error =
      handler->data().read(sample.dataRef, sample.offset, pixels, static_cast<std::uint32_t>(sample.size));
  if (error) return error;
  // A picture may have longer rows than a file.
  const bool isTight = height == 1 || picture->row(1) == pixels + rowSize;
  for (std::int32_t y = height - 1; y > 0 && !isTight; --y) {
    std::memmove(picture->row(y), pixels + y * rowSize, static_cast<std::size_t>(rowSize));
  }
  return noErr;
}

}  // namespace

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  // Decoding is most of the work. The picture is made when somebody can see it.
  if (!shown.waits && handler->display.isHidden()) {
    handler->display.sentTo = shown.start;
    return dataStillArriving;
  }
  // Whoever decodes asks for the frames in the order in which they are needed. A server that was asked for this one would
  // begin with it.
  StoredSample sample;
  if (const OSErr error = findSample(handler, shown.number, true, &sample)) return error;
  if (QRMemGetHandleSize(sample.description) < static_cast<Size>(sizeof(ImageDescription))) return paramErr;
  const auto& image = *reinterpret_cast<const ImageDescription*>(*Handle{sample.description});
  if (isPlain(image, sample)) {
    const OSErr error =
        shown.waits ? OSErr{noErr} : handler->data().availability(sample.dataRef, sample.offset, sample.size);
    if (error) return error;
    if (readPixels(handler, image, sample, picture) == noErr) return noErr;
  }
  return handler->decoder.render(shown, picture);
}
