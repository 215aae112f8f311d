#include "movie/seeds.h"

#include <atomic>
#include <utility>

namespace {

std::atomic<std::uint32_t> highestCleared{0};

}  // namespace

void bumpSeed(std::uint32_t* seed) {
  if (*seed == 0) *seed = highestCleared;
  if (++*seed == 0) ++*seed;
}

void clearSeed(std::uint32_t* seed) {
  const std::uint32_t old = std::exchange(*seed, 0);
  std::uint32_t highest = highestCleared;
  while (highest < old && !highestCleared.compare_exchange_weak(highest, old)) continue;
}

std::uint32_t latestClearing() { return highestCleared; }
