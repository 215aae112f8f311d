// The chains that a search still has to look at, the cheapest first.
#pragma once

#include <cstdint>
#include <vector>

struct ChainStep;

// A heap of its own, since it decides between chains that cost the same: the codecs of a film must not depend
// on how a standard library breaks ties. Equal chains never change places.
class ChainPriorityQueue {
 public:
  bool isEmpty() const { return entries_.empty(); }
  void insert(ChainStep* chain, std::int64_t cost);
  ChainStep* takeBest();  // NULL when it is empty

 private:
  struct Entry {
    ChainStep* chain;
    std::int64_t cost;
  };
  std::vector<Entry> entries_;
};
