// The options of compression sessions, inside the library.
#pragma once

#include "host/components.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "kinemo/compression_options.h"
#include "kinemo/image_properties.h"
#include "kinemo/multi_pass_storage.h"

inline constexpr std::uint32_t mostDataRateLimits = 2;

// The options that are plain values; kinemo/compression_options.h says what they mean. -1 is no limit.
struct CompressionValues {
  std::int32_t mostDelayedFrames = -1;
  std::int64_t longestDelay = -1;
  bool reordersFrames = false, changesFrameTimes = false, completesLater = false;
  Component compressor = nullptr;  // or an instance
  std::uint32_t depth = 24, quality = 512;
  std::int32_t keyFrameRate = 0, partialKeyFrameRate = 0;
  std::int32_t averageDataRate = 0;
  ICMDataRateLimit dataRateLimits[mostDataRateLimits]{};
  std::uint32_t dataRateLimitCount = 0;
  std::uint16_t ends = 0;
  bool isTemporal = false, needsDurations = false, wasCompressed = false, isLive = false;
  std::uint32_t timeForFrame = 0;
  std::uint64_t frameCount = 0;
  Fixed frameRate = 0;
  OSType scalingMode = 0;
  CleanAperture aperture{};
  PixelAspectRatio pixelAspect{};
  FieldInformation fields{};
  Fixed aspectFactor = fixedOne;
};

struct SessionOptionsState {
  CompressionValues values;
  OwnedHandle compressorSettings, colors;
  Owned<ICMMultiPassStorageRef> storage;
};
struct ICMCompressionSessionOptions : MRObject, SessionOptionsState {};

// A session without options has the usual values.
const CompressionValues& valuesOf(ICMCompressionSessionOptionsRef options);

// Puts a new copy of the handle, or none for NULL, in the place of what is there, which stays after an error.
[[nodiscard]] OSErr replaceByCopy(Handle source, OwnedHandle* place);
