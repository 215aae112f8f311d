/*
 * Checks that the thread holding a mutex may take it again, and that other threads get it only
 * after as many returns as grabs. Four threads then raise one counter under nested holds, where a
 * lost step would show in the sum.
 */
#include "foundation/mutexes.h"

#include <gtest/gtest.h>

#include <thread>

namespace {
bool anotherThreadCanTake(KMMLMutex* mutex) {
  bool taken = false;
  // The attempt needs a thread of its own, since the holder itself would get the mutex again.
  std::thread([&] {
    taken = KMMLTryGrabMutex(mutex);
    if (taken) KMMLReturnMutex(mutex);
  }).join();
  return taken;
}
}  // namespace

TEST(Mutexes, TakenTwiceNeedsTwoReturns) {
  KMMLMutex* mutex = KMMLCreateMutex();
  KMMLGrabMutex(mutex);
  EXPECT_TRUE(KMMLTryGrabMutex(mutex));
  EXPECT_FALSE(anotherThreadCanTake(mutex));
  KMMLReturnMutex(mutex);
  EXPECT_FALSE(anotherThreadCanTake(mutex));
  KMMLReturnMutex(mutex);
  EXPECT_TRUE(anotherThreadCanTake(mutex));
  KMMLDestroyMutex(mutex);
  KMMLDestroyMutex(nullptr);
}

TEST(MutexesThreads, GuardsACounter) {
  KMMLMutex* mutex = KMMLCreateMutex();
  int counter = 0;
  auto count = [&] {
    for (int i = 0; i < 10000; ++i) {
      MutexHold outer(mutex);
      MutexHold inner(mutex);
      ++counter;
    }
  };
  std::thread threads[] = {std::thread(count), std::thread(count), std::thread(count), std::thread(count)};
  for (std::thread& each : threads) each.join();
  EXPECT_EQ(counter, 40000);
  KMMLDestroyMutex(mutex);
}
