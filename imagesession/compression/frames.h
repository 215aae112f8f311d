// The two kinds of frames of a compression session, inside the library.
#pragma once

#include "imagesession/compression/encoder.h"

// Holds what a session knows of a frame on its way into the compressor and on its way out. Both
// states keep the Encoder, so it lives as long as a frame does, even after the session object has
// gone. The encoder in turn keeps frames in its lists, and end() in session.cpp breaks that circle
// by emptying them.
struct EncodedFrameState {
  Kept<Encoder> encoder;
  Owned<MRAllocatorRef> dataAllocator;
  std::uint8_t* data = nullptr;
  std::uint32_t bufferSize = 0, dataSize = 0;
  std::uint32_t decodeNumber = 0, displayNumber = 0;
  std::uint32_t validTimeFlags = 0;
  TimeValue64 decodeTimeStamp = 0, displayTimeStamp = 0, decodeDuration = 0, displayDuration = 0;
  std::uint32_t sampleFlags = 0;
  std::uint16_t frameType = unknownFrameType;
  // Negative until it is set, which lies outside the 0 to 1 of a measured value.
  float similarity = -1;
  Word sourceRefCon;
};
struct OpaqueICMEncodedFrame : MRObject, EncodedFrameState {};

struct SourceFrameState {
  Kept<Encoder> encoder;
  Owned<VIPixelBufferRef> buffer;
  bool isCopy = false;  // the buffer is not the client's
  TimeValue64 displayTimeStamp = 0, displayDuration = 0;
  std::uint32_t validTimeFlags = 0;
  Owned<ICMCompressionFrameOptionsRef> options;
  ICMSourceTrackingCallbackRecord tracking{};
  std::uint32_t displayNumber = 0;
  Word refCon;

  // Under the session's lock
  bool isWithCompressor = false;
  bool isDone = false;  // emitted or dropped

  void tell(std::uint32_t flags) const {
    if (tracking.procedure) tracking.procedure(tracking.refCon, flags, refCon, nullptr);
  }
};
struct ICMCompressorSourceFrame : MRObject, SourceFrameState {};

const char* nameOfFrameType(std::uint16_t type);
