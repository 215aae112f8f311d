// What the clock of a movie with sound needs to know of the device that plays it.
#pragma once

#include <atomic>
#include <cstdint>

// All in microseconds. The device's thread writes it.
struct SoundClock {
  std::atomic<std::int64_t> ahead = 0;  // of the host's clock
  // When the next sound is heard that the device asks for, by the host's clock, and how much it asks for at
  // once.
  std::atomic<std::int64_t> nextBlock = 0, blockLength = 0;

  // How long a movie that starts now has to wait, so that its first sound is heard. A device that asks for its
  // sound only when that is due needs no time.
  std::int64_t delayOfStart(std::int64_t now) const {
    constexpr std::int64_t rounding = 1000, toPrepare = 5000;
    const std::int64_t next = nextBlock, length = blockLength;
    if (next <= now + rounding) return 0;
    const bool isAskedForBefore = next - length < now + toPrepare;
    return next - now + (isAskedForBefore ? length : 0);
  }
};
