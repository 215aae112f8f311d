// The library's recursive lock beside std::recursive_mutex: no slower, with and without other threads.
#include "kinemo/mutexes.h"

#include <benchmark/benchmark.h>

#include <mutex>

namespace {

// Each pair of benchmarks does the same increment under one lock or the other, first taking a free
// or contended lock, then one that the thread already holds. The locks are global so that all
// threads of a benchmark meet at the same one.
std::recursive_mutex standardMutex;
KMMLMutex* const mutex = KMMLCreateMutex();
// A plain int, so it may only be changed with a lock held.
int shared = 0;

void lockStandardMutex(benchmark::State& state) {
  for (auto _ : state) {
    const std::lock_guard lock(standardMutex);
    benchmark::DoNotOptimize(++shared);
  }
}
// Runs with 1, 2 and 4 threads. Real time is used because a thread waiting for a lock may use no
// processor time.
BENCHMARK(lockStandardMutex)->ThreadRange(1, 4)->UseRealTime();

void lockMutex(benchmark::State& state) {
  for (auto _ : state) {
    KMMLGrabMutex(mutex);
    benchmark::DoNotOptimize(++shared);
    KMMLReturnMutex(mutex);
  }
}
BENCHMARK(lockMutex)->ThreadRange(1, 4)->UseRealTime();

void lockStandardMutexAgain(benchmark::State& state) {
  const std::lock_guard outer(standardMutex);
  for (auto _ : state) {
    const std::lock_guard lock(standardMutex);
    benchmark::DoNotOptimize(++shared);
  }
}
BENCHMARK(lockStandardMutexAgain);

void lockMutexAgain(benchmark::State& state) {
  KMMLGrabMutex(mutex);
  for (auto _ : state) {
    KMMLGrabMutex(mutex);
    benchmark::DoNotOptimize(++shared);
    KMMLReturnMutex(mutex);
  }
  // Balances the grab before the loop; without it the mutex would stay held by this thread.
  KMMLReturnMutex(mutex);
}
BENCHMARK(lockMutexAgain);

}  // namespace
