// How many bytes the next frame may have.
#pragma once

#include <deque>
#include <vector>

#include "kinemo/compression_options.h"

class RateControl {
 public:
  // `average` in bytes a second, 0 for any number; the length of the film in seconds, 0 while nobody knows
  // it. When even the coarsest pictures are too much for the rate, the bytes are spread over the film.
  RateControl() = default;
  RateControl(double average, double length, bool isTooLow, std::vector<ICMDataRateLimit> limits)
      : average_(average), length_(length), isTooLow_(isTooLow), limits_(std::move(limits)) {}

  // For a frame that lasts so many seconds. No frame has less than the least bytes.
  double allowance(double duration, double least) const;
  void spend(double bytes, double duration);

 private:
  struct Spent {
    double time, bytes;
  };
  double average_ = 0, length_ = 0;
  bool isTooLow_ = false;
  std::vector<ICMDataRateLimit> limits_;
  double time_ = 0, bytes_ = 0;
  std::deque<Spent> recent_;  // as far as the longest limit reaches
};
