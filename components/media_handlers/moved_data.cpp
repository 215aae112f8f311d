/*
 * Merges byte ranges moved by the same distance and cuts them to a wanted range; piecesOf needs
 * the sorted, non-overlapping list that a successful joinStretches leaves.
 */
#include "moved_data.h"

#include <algorithm>

bool joinStretches(std::vector<MovedStretch>* stretches) {
  std::ranges::sort(*stretches, {}, &MovedStretch::start);
  std::vector<MovedStretch> joined;
  for (const MovedStretch& each : *stretches) {
    if (!joined.empty() && each.distance == joined.back().distance && each.start <= joined.back().end) {
      joined.back().end = std::max(joined.back().end, each.end);
      continue;
    }
    // Ends are exclusive, so touching is no conflict; on failure the list stays sorted but
    // unjoined.
    if (!joined.empty() && each.start < joined.back().end) return false;
    joined.push_back(each);
  }
  *stretches = std::move(joined);
  return true;
}

std::vector<MovedStretch> piecesOf(std::span<const MovedStretch> stretches, std::int64_t start,
                                   std::int64_t end) {
  std::vector<MovedStretch> pieces;
  auto next = std::ranges::upper_bound(stretches, start, {}, &MovedStretch::start);
  // The stretch before may reach past start: with 0 to 10 and 10 to 20, start 5 finds the second.
  if (next != stretches.begin()) --next;
  for (; next != stretches.end() && next->start < end; ++next) {
    const std::int64_t from = std::max(start, next->start), to = std::min(end, next->end);
    if (from < to) pieces.push_back({from, to, next->distance});
  }
  return pieces;
}
