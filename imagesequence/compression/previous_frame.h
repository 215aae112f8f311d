// The frame before, on which the next one builds.
#pragma once

#include "imagesequence/compression.h"

Rect sizeOf(const Rect& rect);

// Makes the world as it is wanted. Unless the old one stays, the sequence that draws into it has to go first.
[[nodiscard]] OSErr renewWorld(GWorldPtr* world, const BandWorld& wanted, ICMSequence* user);

// The frame that was just compressed, with the pixels that the compressor got.
struct CompressedFrame {
  OSType format;
  CTabHandle colors;
  Rect size;  // at (0, 0)
  const void* data;
  std::int32_t dataSize;  // 0: the data is not at hand
  bool isInWork;          // the codec still reads its pixels, and those of the frame before
  // Copies the compressor's pixels.
  std::function<void(const PixMap& to, const Rect& rect)> copy;
};

// Keeps the frame when its flags say so: as its reader will see it, which may be less than the original, or
// as the compressor got it.
void keepFrame(ICMSequence sequence, const CompressedFrame& frame);

// Gives up the frame before, and what brought frames into other forms.
void endCompression(ICMSequence sequence);
