// What a compression sequence keeps from one frame to the next.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/ports.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/types.h"

struct CompressionState {
  std::uint32_t spatialQuality, temporalQuality;
  std::int32_t keyFrameRate, framesSinceKey;
  bool codecIsAhead;  // it would build on a frame that does not count
  ICMDataRateParams dataRate;
  std::uint32_t packetSize;

  // The frame before: the client's, or a copy of it.
  PixMapHandle previousFrame;
  Rect previousRect;
  GWorldPtr previousBuffer;
  GWorldPtr olderBuffer;   // what a codec that goes on after its call still compares with
  ICMSequence auxiliary;   // decompresses frames into that buffer
  bool isPreviousChanged;  // not by that

  CTabHandle ownColors;  // where the client gave none

  ICMSequence conversion;           // brings the source into a format that Grevel does not know
  struct FrameCompression* frames;  // see frame_compression.h
};
