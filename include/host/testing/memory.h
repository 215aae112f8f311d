// Forgotten handles, and memory that runs short.
#pragma once

#include <cstddef>

// The handles that this thread made, less those that it disposed of. A leak checker does not see
// handles that were forgotten, since they can all be found.
std::ptrdiff_t HandlesInUse();

// The n-th request for memory from now on, counted on this thread, finds none, also when it is for
// a core object. What grows within its room asks for nothing. `happened()` tells whether it came to that, so
// that a test can try n = 1, 2, 3 ... until a call gets by without.
class MemoryFailure {
 public:
  explicit MemoryFailure(int n);
  ~MemoryFailure();
  MemoryFailure(const MemoryFailure&) = delete;
  MemoryFailure& operator=(const MemoryFailure&) = delete;
  bool happened() const;
};
