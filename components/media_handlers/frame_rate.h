// How many pictures a media shows in a second.
#pragma once

#include <cstdint>

#include "kinemo/types.h"

// Counts the pictures while they are shown, for about a second at a time.
class RunningFrameRate {
 public:
  void start();  // also when the movie stops
  void frameIsShown();
  Fixed perSecond() const;

 private:
  std::uint64_t since_ = 0;  // microseconds
  std::int32_t count_ = 0;
  Fixed last_ = 0;  // of the second before
};
