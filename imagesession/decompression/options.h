// The options of decompression sessions and of their frames, inside the library.
#pragma once

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "kinemo/decompression_sessions.h"
#include "kinemo/times.h"

// Those that are plain values; kinemo/decompression_sessions.h says what they mean.
struct DecompressionValues {
  bool needsDisplayOrder = true;
  Component decompressor = nullptr;  // or an instance
  std::uint32_t accuracy = 512;
  std::int32_t fieldMode = 0;
  std::uint32_t mostBuffers = 0;
  TimeRecord outputAhead{0, 600, nullptr};
  KMUUID uuid{};
  std::uint32_t slid = 0, wrow = 0;
  OSType apertureMode = 'clea';
};

struct DecompressionOptionsState {
  DecompressionValues values;
  OwnedHandle preferredCodecs;
  std::uint32_t preferredCodecsSeed = 0;  // counts the changes
};
struct ICMDecompressionSessionOptions : MRObject, DecompressionOptionsState {};

// A session without options has the usual values.
const DecompressionValues& valuesOf(ICMDecompressionSessionOptionsRef options);
// The flags of a sequence that decodes fields like this, of those in `fieldFlags`.
inline constexpr std::uint32_t fieldFlags = 0x440;
std::uint32_t fieldFlagsOf(const DecompressionValues& values);

struct FrameOptionsState {
  bool isDifference = false;
  Owned<VIPixelBufferRef> forcedBuffer;
  Owned<ICMDecompressionSessionRef> session;
  // What the session's decompressor keeps for these options.
  ComponentInstance decompressor = nullptr;  // one that has such options, or NULL
  Word extended;
};
struct ICMDecompressionFrameOptions : MRObject, FrameOptionsState {};
