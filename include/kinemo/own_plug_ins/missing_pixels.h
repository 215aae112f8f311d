// Images that claim to be larger than their data can make them.
#pragma once

#include <algorithm>

#include "kinemo/image_descriptions.h"
#include "kinemo/pixel_formats.h"

// Pixels that are not compressed are there or not: an image that only claims to be huge gets no memory. Of smaller ones
// what there is can be shown. `rows`: how many of them are needed.
inline bool lacksPixels(const ImageDescription& image, int rows, std::int64_t dataSize) {
  constexpr std::int64_t manyPixels = 10'000'000;
  const std::int64_t width = image.width, height = image.height;
  if (width * height < manyPixels) return false;
  const bool isRaw = image.codec == 'raw ';
  const int leastBits =
      std::max<int>(KMGetPixelSize(isRaw ? static_cast<OSType>(+image.depth) : +image.codec), isRaw);
  return dataSize < width * leastBits / 8 * (rows - 1);
}
