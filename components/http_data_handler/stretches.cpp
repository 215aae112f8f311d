/*
 * Keeps ranges as a map from start to end, merged so that none touch, and so a look at the
 * neighbour of a place answers each question.
 */
#include "stretches.h"

#include <algorithm>
#include <iterator>

void Stretches::add(std::int64_t start, std::int64_t end) {
  if (start >= end) return;
  auto next = ends_.upper_bound(start);
  // Touching is enough: 0 to 10 and then 10 to 20 become 0 to 20.
  if (next != ends_.begin() && std::prev(next)->second >= start) {
    --next;
    start = next->first;
  }
  while (next != ends_.end() && next->first <= end) {
    end = std::max(end, next->second);
    next = ends_.erase(next);
  }
  ends_.emplace(start, end);
}

std::int64_t Stretches::endFrom(std::int64_t place) const {
  const auto next = ends_.upper_bound(place);
  return next == ends_.begin() ? place : std::max(place, std::prev(next)->second);
}

std::int64_t Stretches::nextFrom(std::int64_t place) const {
  const auto next = ends_.upper_bound(place);
  return next == ends_.end() ? INT64_MAX : next->first;
}
