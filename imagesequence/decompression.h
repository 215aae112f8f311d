// Decompressing one frame onto one device.
#pragma once

#include "imagecodec/pixel_transfer.h"
#include "imagesequence/sequence.h"

struct FrameWork {
  PixMap* pixels;  // the device's, in the port's coordinates
  RgnHandle clip;  // NULL for none
  const void* data;
  ICMCompletionProcRecord* completion;  // NULL: the frame is done when the call returns
  const ICMProgressProcRecord* progress;
  std::uint16_t* outFlags;
  const ICMFrameTimeRecord* time;  // NULL: now
  bool onlyPrepares;               // no frame is drawn yet
};
OSErr DoBandedDecompress(ICMSequence sequence, const FrameWork& work);

// --- Inside

// Whether a copy from one rectangle to another does what the sequence's matrix does. Else the codec has to.
bool isCopiedUpright(ICMSequence sequence);

// Where a codec draws: straight onto the device, or into the image buffer, from where the frame is copied on.
struct CodecTarget {
  CGrafPtr port;
  const PixMap* pixels;
  MatrixRecord matrix;
  Rect sourceRect, destinationRect;
  std::int16_t mode;
  RgnHandle clip;
};
CodecTarget targetOf(ICMSequence sequence, const FrameWork& work);

// The parameters of a codec for as long as the object lives. It keeps the target's matrix and pixels.
class CodecParameters {
 public:
  CodecParameters(ICMSequence sequence, const FrameWork& work, const CodecTarget& target);

  CodecDecompressParams record{};

 private:
  const MatrixRecord matrix_;
  const PixMapForCodec pixels_;
};

// Finds a codec that can draw the sequence's frames as they are to be drawn now, and makes the image buffer
// that it needs. noCodec when there is none.
OSErr chooseCodec(ICMSequence sequence, const FrameWork& work);
// Only opens the codec that comes first.
OSErr openFirstCodec(ICMSequence sequence);
