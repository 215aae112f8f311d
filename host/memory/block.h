// The memory behind handles and fixed blocks: a block knows what it belongs to.
#pragma once

#include <cstddef>

#include "host/memory/master.h"

// Lies in front of every block and keeps it aligned for any type.
struct alignas(std::max_align_t) BlockHeader {
  Master* owner;   // NULL: a fixed block
  Size fixedSize;  // of a fixed block
};

inline BlockHeader* headerOf(const void* block) {
  return static_cast<BlockHeader*>(const_cast<void*>(block)) - 1;
}

// Whether a test wants this request for memory to fail: every request asks once.
bool shallFail();

// As long as it lives, no request of this thread fails because a test wants it: for what a program counts on,
// such as its constant strings.
class WithoutFailure {
 public:
  WithoutFailure();
  ~WithoutFailure();
  WithoutFailure(const WithoutFailure&) = delete;
  WithoutFailure& operator=(const WithoutFailure&) = delete;

 private:
  int requestsToFailure_;
};

// A new block of `size` bytes, NULL when memory is short.
char* allocateBlock(Size size, bool clear);

// A larger block with the contents of the old one (or of none), which is gone. Of `room`, the bytes that
// would be welcome, it answers those that the block got. NULL when there is no memory even for `size`, and
// then the old block is as it was.
char* growBlock(char* old, Size size, Size* room);

// Gives back what lies behind the first `size` bytes. The block may move.
char* trimBlock(char* old, Size size);

void freeBlock(char* block);
