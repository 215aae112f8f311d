// When to take the next step while the mouse button is held down.
#pragma once

#include <cstdint>

#include "host/clock.h"

// The first step is due at once, so that a click is one step; the next one after a pause, the others evenly.
class Pace {
 public:
  static constexpr std::uint64_t interval = 60'000'000;

  explicit Pace(std::uint64_t pause = 400'000'000) : pause_(pause) {}
  // Asked again and again; each true answer is a step.
  bool isDue() {
    const std::uint64_t now = HostNanoseconds();
    if (hasBegun_ && now < next_) return false;
    next_ = now + (hasBegun_ ? interval : pause_);
    hasBegun_ = true;
    return true;
  }

 private:
  const std::uint64_t pause_;
  std::uint64_t next_ = 0;
  bool hasBegun_ = false;
};
