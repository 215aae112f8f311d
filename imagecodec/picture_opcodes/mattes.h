// Mattes on their way into pictures, where they are always compressed.
#pragma once

#include "imagecodec/picture_opcodes/pixel_drawing.h"

struct CompressedMatte {
  ImageInRecord image{};
  std::int32_t dataSize = 0;

  Rect rect{};
  OwnedHandle ownDescription, ownData;  // unless it came compressed

  explicit operator bool() const { return image.description != nullptr; }  // false: there is none
  std::int64_t size() const { return *this ? std::int64_t{(**image.description).size} + dataSize : 0; }
};

// Compresses the rectangle of the matte, which begins at (0, 0) from then on. A matte that is compressed
// already stays as it is.
[[nodiscard]] OSErr CompressStdPixMatte(const PixMap& matte, const Rect& rect, CompressedMatte* result);

// The same for the matte that belongs to a placement, if there is one.
[[nodiscard]] OSErr prepareMatte(const Placement& place, CompressedMatte* result);

// How many bytes of the image's data go into a picture.
[[nodiscard]] OSErr getDataSize(const CompressedImage& image, std::int32_t* size);

// Writes the description and so much data. When the data procedure fails, zeroes follow, so that the opcode
// has its length.
[[nodiscard]] OSErr putImage(const CompressedImage& image, std::int32_t dataSize);
