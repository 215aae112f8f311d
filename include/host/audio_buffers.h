// Sound on its way: when it is heard, and where its samples lie.
#pragma once

#include "host/types.h"

// The time of day as film and video count it.
struct SMPTETime {
  std::uint64_t counter;  // of messages that carried the time
  std::uint32_t type;     // 0 ... 5: 24, 25, 30 with drop, 30, 29.97 and 29.97 with drop frames a second
  std::uint32_t flags;    // 1 the time is valid, 2 it runs
  std::int16_t hours, minutes, seconds, frames;
};

enum AudioTimeStampFlags : std::uint32_t {
  sampleTimeIsValid = 1,
  hostTimeIsValid = 2,
  rateScalarIsValid = 4,
  wordClockTimeIsValid = 8,
  smpteTimeIsValid = 16,
};

struct AudioTimeStamp {
  double sampleTime;
  std::uint64_t hostTime;
  double rateScalar;  // how fast samples go by, compared with the nominal rate
  std::uint64_t wordClockTime;
  SMPTETime smpteTime;
  std::uint32_t flags;  // which of the others hold
  std::uint32_t reserved;
};
static_assert(sizeof(AudioTimeStamp) == 64);

struct AudioBuffer {
  std::uint32_t channels;  // interleaved
  std::uint32_t size;      // in bytes
  void* data;
};
struct AudioBufferList {
  std::uint32_t count;
  AudioBuffer buffers[1];  // as many as counted
};
