// What a decompression sequence remembers of what it has drawn.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "imagecodec/pixel_transfer.h"

// How the last frame reached its destination.
enum ScreenAccess : std::int16_t { throughImageBuffer = 1, direct = 3 };

// The last frame.
struct LastFrame {
  struct {
    Ptr address;
    std::int32_t rowBytes;
    Rect bounds;
    std::uint32_t colorSeed;
  } destination;
  RgnHandle clip;
  Fixed gamma;
  ScreenAccess access;
  PixMap pixels;  // where it was drawn directly
  bool screenIsValid;
};

// The part of a stage's picture that may be drawn, and that is.
struct DrawnPart {
  MaskBitMap mask;
  // Codecs may leave parts of a picture transparent: what they have drawn of the image buffer, or without one
  // may draw of the destination for that reason. NULL: all.
  RgnHandle part;
  MaskBitMap bits;
};
