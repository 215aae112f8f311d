/*
 * Measures a rate on a clock that runs only from an answer's first bytes until pause, so that gaps
 * between answers don't count. take adds to a total and notes points on that clock. now divides
 * what came since an older point by the time since.
 */
#include "speed.h"

#include <algorithm>

namespace {
constexpr std::uint64_t shortest = second / 10, remembered = 5 * second;
}

void Speed::take(std::uint64_t now, std::int64_t bytes) {
  if (!isSending_) since_ = now;
  isSending_ = true;
  total_ += bytes;
  if (first_ == 0) first_ = bytes;
  const std::uint64_t at = expectedUntil(now);
  if (!points_.empty() && at - points_.back().at < shortest) return;
  points_.push_back({at, total_});
  while (points_.size() > 2 && at - points_[1].at >= remembered) points_.pop_front();
}

void Speed::pause(std::uint64_t now) {
  expected_ = expectedUntil(now);
  isSending_ = false;
}

std::int64_t Speed::now(std::uint64_t now) const {
  if (points_.empty()) return 0;
  const std::uint64_t at = expectedUntil(now);
  Point from = points_.front();
  for (const Point& each : points_) {
    if (at - each.at >= remembered) from = each;
  }
  // The first bytes have waited for nobody; they count only while there are no others.
  const std::int64_t bytes = total_ == first_ ? first_ : total_ - from.total;
  // Bytes that come at once count as a tenth of a second: 1000 of them give 10000 a second.
  const std::uint64_t elapsed = std::max(at - from.at, shortest);
  return static_cast<std::int64_t>(static_cast<double>(bytes) * second / static_cast<double>(elapsed));
}

Speed::Measured Speed::sinceFirst(std::uint64_t now) const {
  return {total_ == first_ ? first_ : total_ - first_, expectedUntil(now)};
}
