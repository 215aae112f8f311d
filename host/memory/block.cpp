/*
 * Gets, resizes and frees memory from the C library with a BlockHeader in front of each block.
 * Callers see only the address behind the header and fill in the header themselves. A counter for
 * each thread lets tests make a chosen request fail.
 */
#include "host/memory/block.h"

#include <cstdlib>
#include <limits>
#include <utility>

#include "host/memory.h"
#include "host/testing/memory.h"

namespace {

[[gnu::tls_model("initial-exec")]] constinit thread_local int requestsToFailure = 0;  // 0: none is to fail

// Leaves room for the header, so that the sum still fits into a Size.
constexpr Size largest = std::numeric_limits<Size>::max() - static_cast<Size>(sizeof(BlockHeader));

// shallFail comes first, so that requests with a bad size count as well.
bool mayAllocate(Size size) { return !shallFail() && size >= 0 && size <= largest; }

std::size_t withHeader(Size size) { return static_cast<std::size_t>(size) + sizeof(BlockHeader); }

char* behindHeader(void* memory) {
  return memory ? static_cast<char*>(memory) + sizeof(BlockHeader) : nullptr;
}

}  // namespace

// With 3, two requests pass and the third fails; the counter then rests at 0.
bool shallFail() { return requestsToFailure > 0 && --requestsToFailure == 0; }

WithoutFailure::WithoutFailure() : requestsToFailure_(std::exchange(requestsToFailure, 0)) {}
WithoutFailure::~WithoutFailure() { requestsToFailure = requestsToFailure_; }

char* allocateBlock(Size size, bool clear) {
  if (!mayAllocate(size)) return nullptr;
  const std::size_t bytes = withHeader(size);
  return behindHeader(clear ? std::calloc(1, bytes) : std::malloc(bytes));
}

char* growBlock(char* old, Size size, Size* room) {
  if (!mayAllocate(size)) return nullptr;
  void* memory = old ? headerOf(old) : nullptr;
  // Asks for the welcome size first and falls back to the needed one. A failed realloc leaves the
  // old block alone, so the second try can still use it.
  if (*room > size) {
    if (void* larger = std::realloc(memory, withHeader(*room))) return behindHeader(larger);
  }
  *room = size;
  return behindHeader(std::realloc(memory, withHeader(size)));
}

char* trimBlock(char* old, Size size) {
  void* smaller = std::realloc(headerOf(old), withHeader(size));
  // When realloc fails, the old block is still valid and simply stays too large.
  return smaller ? behindHeader(smaller) : old;
}

void freeBlock(char* block) {
  if (block) std::free(headerOf(block));
}

MemoryFailure::MemoryFailure(int n) { requestsToFailure = n; }
MemoryFailure::~MemoryFailure() { requestsToFailure = 0; }
bool MemoryFailure::happened() const { return requestsToFailure == 0; }
