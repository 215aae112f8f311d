// Handles beside the plain C and C++ ways. At most: 4 times malloc and free, 10 times std::vector.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "host/memory.h"

// Two pairs of benchmarks set handles against plain memory: making and freeing a block of 64
// bytes, and growing one block by many small appends. DoNotOptimize shows the pointer to the
// outside, without which the compiler could remove the allocation altogether.
static void mallocAndFree(benchmark::State& state) {
  for (auto _ : state) {
    void* block = std::malloc(64);
    benchmark::DoNotOptimize(block);
    std::free(block);
  }
}
BENCHMARK(mallocAndFree);

static void newAndDisposedHandle(benchmark::State& state) {
  for (auto _ : state) {
    Handle handle = QRMemNewHandle(64);
    benchmark::DoNotOptimize(handle);
    QRMemDisposeHandle(handle);
  }
}
BENCHMARK(newAndDisposedHandle);

// Together with the 16 bytes of each append this makes 16,000,000 bytes.
constexpr int appends = 1'000'000;
constexpr char bytes[16] = {};

static void millionAppendsToVector(benchmark::State& state) {
  for (auto _ : state) {
    std::vector<char> all;
    // Nothing is reserved, so the vector's growth is timed as the handle's is.
    for (int i = 0; i < appends; ++i) all.insert(all.end(), std::begin(bytes), std::end(bytes));
    benchmark::DoNotOptimize(all.data());
  }
}
BENCHMARK(millionAppendsToVector)->Unit(benchmark::kMillisecond);

static void millionAppendsToHandle(benchmark::State& state) {
  for (auto _ : state) {
    const OwnedHandle all(QRMemNewHandle(0));
    for (int i = 0; i < appends; ++i) QRMemPtrAndHand(bytes, all, sizeof bytes);
    // Read only after the last append, since the block may move as it grows.
    benchmark::DoNotOptimize(*all);
  }
}
BENCHMARK(millionAppendsToHandle)->Unit(benchmark::kMillisecond);
