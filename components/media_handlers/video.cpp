// Pictures that lie in their samples as pixels of 32 bits, row by row.
#include <cstring>

#include "handler.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "render.h"

OSErr renderVideo(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  OwnedHandle description, data;
  if (const OSErr error = readSample(handler, shown.number, description.out(), data.out())) return error;
  if (QRMemGetHandleSize(description) < static_cast<Size>(sizeof(ImageDescription))) return paramErr;
  const auto& image = *reinterpret_cast<const ImageDescription*>(*Handle{description});
  const std::int16_t width = image.width, height = image.height;
  if (image.codec != 'raw ' || image.depth != 32 || width <= 0 || height <= 0) return paramErr;
  const std::size_t rowSize = std::size_t{4} * static_cast<std::size_t>(width);
  if (static_cast<std::size_t>(QRMemGetHandleSize(data)) / rowSize < static_cast<std::size_t>(height))
    return paramErr;
  if (const OSErr error = picture->create(width, height)) return error;
  for (std::int32_t y = 0; y < height; ++y) {
    std::memcpy(picture->row(y), *Handle{data} + static_cast<std::size_t>(y) * rowSize, rowSize);
  }
  return noErr;
}
