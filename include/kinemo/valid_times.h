// Which of the times of a frame count, in compression and decompression sessions.
#pragma once

#include <cstdint>

enum ICMValidTimeFlags : std::uint32_t {
  displayTimeIsValid = 1,
  displayDurationIsValid = 2,
  decodeTimeIsValid = 4,
  decodeDurationIsValid = 8,
  displayOffsetIsValid = 16,  // from the decode time to the display time: both are known
};
