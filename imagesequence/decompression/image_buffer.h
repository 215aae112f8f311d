// The world in which a frame is put together when the codec cannot draw it where it belongs.
#pragma once

#include "imagesequence/sequence.h"

struct ImageBufferWish {
  OSType format;
  Rect bounds;
  CTabHandle colors;  // NULL for the usual ones
  // The rows in which the codec can draw the image one part after the other, if it is large. 0: only as a
  // whole.
  std::int32_t bandMinimum = 0, bandIncrement = 0;
};
bool hasImageBufferFor(ICMSequence sequence, const ImageBufferWish& wish);
// Makes the buffer; keeps the one that is there, with its pixels, when it fits.
// Nothing is in a new one: many are only made to see whether a codec would draw into them.
[[nodiscard]] OSErr makeImageBuffer(ICMSequence sequence, const ImageBufferWish& wish);
// Erases one that is new, before the first picture.
void eraseNewImageBuffer(ICMSequence sequence);

// Whether an image of this size should pass through its buffer in bands.
bool isLargeImage(OSType format, const Rect& bounds);

// Tells the stage that reads the buffer how long its rows are, which the image's size does not say. Whenever
// the buffer has got other pixels.
[[nodiscard]] OSErr stateRowBytes(ICMSequence stage);

// Only drops the buffer.
void RemoveBandWorld(ICMSequence sequence);
// Drops the buffer, and the sequences that stand between this one and its destination.
void RemoveChannelBandWorld(ICMSequence sequence);
// Ends the stages behind this one.
void removeNextStages(ICMSequence sequence);
