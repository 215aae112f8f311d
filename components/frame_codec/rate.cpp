#include "rate.h"

#include <algorithm>
#include <cmath>
#include <limits>

double RateControl::allowance(double duration, double least) const {
  double allowed = std::numeric_limits<double>::infinity();
  if (average_ > 0) {
    // Where the film may not use what it likes, it may be a second ahead of its rate, for its first key
    // frame. At a known end it must have kept the rate.
    const double now = time_ + duration, lead = length_ > 0 ? std::max(1 - now / length_, 0.0) : 1;
    const double until = length_ > 0 && !isTooLow_ ? length_ : now + lead;
    allowed = average_ * until - bytes_;
  }
  for (const ICMDataRateLimit& limit : limits_) {
    // The frames behind it need room too.
    const double following = duration > 0 ? std::ceil(limit.duration / duration) : 0;
    double left = limit.byteCount - least * following;
    for (const Spent& spent : recent_) {
      if (spent.time > time_ - limit.duration) left -= spent.bytes;
    }
    allowed = std::min(allowed, left);
  }
  return allowed;
}

void RateControl::spend(double bytes, double duration) {
  recent_.push_back({time_, bytes});
  bytes_ += bytes;
  time_ += duration;
  float longest = 0;
  for (const ICMDataRateLimit& limit : limits_) longest = std::max(longest, limit.duration);
  while (!recent_.empty() && recent_.front().time <= time_ - longest) recent_.pop_front();
}
