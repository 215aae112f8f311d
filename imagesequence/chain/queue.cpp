/*
 * Keeps a binary heap in a vector, with the children of entry n at 2n + 1 and 2n + 2: insert lets
 * a new entry rise from the end, and takeBest lets the last entry sink from the front.
 */
#include "imagesequence/chain/queue.h"

#include <utility>

void ChainPriorityQueue::insert(ChainStep* chain, std::int64_t cost) {
  entries_.push_back({chain, cost});
  std::size_t place = entries_.size() - 1;
  while (place > 0) {
    const std::size_t above = (place - 1) / 2;
    if (entries_[above].cost <= entries_[place].cost) break;
    std::swap(entries_[above], entries_[place]);
    place = above;
  }
}

ChainStep* ChainPriorityQueue::takeBest() {
  if (entries_.empty()) return nullptr;
  ChainStep* const best = entries_.front().chain;
  entries_.front() = entries_.back();
  entries_.pop_back();
  for (std::size_t place = 0;;) {
    std::size_t below = 2 * place + 1;
    if (below >= entries_.size()) break;
    // Of two children that cost the same, the left one is taken.
    if (below + 1 < entries_.size() && entries_[below + 1].cost < entries_[below].cost) ++below;
    if (entries_[place].cost <= entries_[below].cost) break;
    std::swap(entries_[place], entries_[below]);
    place = below;
  }
  return best;
}
