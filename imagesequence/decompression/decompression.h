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
[[nodiscard]] OSErr DoBandedDecompress(ICMSequence sequence, const FrameWork& work);

// --- Inside

// Whether a copy from one rectangle to another does what the sequence's matrix does. Else the codec has to.
bool isCopiedUpright(ICMSequence sequence);

// What a codec gets of the image: all that its stage draws, or a band of it.
struct StageBand {
  const void* data;
  std::int32_t top, bottom;    // rows of the stage's image
  std::int32_t firstRow;       // the one that the data begins with
  std::int32_t firstDrawnRow;  // the one that its image buffer begins with
  bool isFirst, isLast;
};
StageBand wholeImage(ICMSequence stage, const void* data);

// The parameters of a stage's codec for as long as the object lives. It keeps the matrix and the pixels.
class CodecParameters {
 public:
  CodecParameters(ICMSequence stage, const FrameWork& work, const StageBand& band);

  CodecDecompressParams record{};

 private:
  MatrixRecord matrix_;
  const PixMapForCodec pixels_;
};
