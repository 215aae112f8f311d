// How the pixels of a buffer lie in one block of memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/pixel_buffers.h"

struct PlaneLayout {
  std::int32_t width = 0, height = 0;
  std::size_t offset = 0, bytesPerRow = 0;
};

// Columns and rows around the image.
struct PixelMargins {
  std::int32_t left = 0, top = 0, right = 0, bottom = 0;
};

struct PixelLayout {
  static constexpr std::size_t mostPlanes = 14;

  std::int32_t width = 0, height = 0;
  OSType format = 0;
  PixelMargins margins;
  std::size_t offset = 0;  // of the first pixel, or of the plane records
  std::size_t bytesPerRow = 0, size = 0;
  std::size_t planeCount = 0;      // 0: packed pixels
  PlaneLayout planes[mostPlanes];  // their offsets count from the plane records
};

// Attributes say margins and alignment, and may be NULL. paramErr: no such size or description.
[[nodiscard]] OSErr layOutPixels(std::int32_t width, std::int32_t height, OSType format,
                                 MRDictionaryRef description, MRDictionaryRef attributes,
                                 PixelLayout* layout);

PixelMargins marginsIn(MRDictionaryRef attributes);
