#include "foundation/mutexes.h"

#include <atomic>
#include <mutex>
#include <new>
#include <thread>

#include "host/clock.h"
#include "host/system.h"

struct KMMLMutex {
  std::mutex host;
  // Read without the lock: a thread finds itself here only after it stored itself while holding the lock.
  std::atomic<std::thread::id> owner{};
  std::int32_t recursion = 0;
};

KMMLMutex* KMMLCreateMutex() { return new (std::nothrow) KMMLMutex; }
void KMMLDestroyMutex(KMMLMutex* mutex) { delete mutex; }

void KMMLGrabMutex(KMMLMutex* mutex) {
  const std::thread::id self = std::this_thread::get_id();
  if (mutex->owner.load(std::memory_order_relaxed) == self) {
    ++mutex->recursion;
    return;
  }
  mutex->host.lock();
  mutex->owner.store(self, std::memory_order_relaxed);
}

bool KMMLTryGrabMutex(KMMLMutex* mutex) {
  const std::thread::id self = std::this_thread::get_id();
  if (mutex->owner.load(std::memory_order_relaxed) == self) {
    ++mutex->recursion;
    return true;
  }
  if (!mutex->host.try_lock()) return false;
  mutex->owner.store(self, std::memory_order_relaxed);
  return true;
}

void KMMLReturnMutex(KMMLMutex* mutex) {
  if (mutex->recursion > 0) {
    --mutex->recursion;
    return;
  }
  mutex->owner.store(std::thread::id(), std::memory_order_relaxed);
  mutex->host.unlock();
}

KMMLMutex* _DebugKMMLCreateMutex() { return KMMLCreateMutex(); }
void _DebugKMMLDestroyMutex(KMMLMutex* mutex) { KMMLDestroyMutex(mutex); }
void _DebugKMMLGrabMutex(KMMLMutex* mutex) { KMMLGrabMutex(mutex); }
bool _DebugKMMLTryGrabMutex(KMMLMutex* mutex) { return KMMLTryGrabMutex(mutex); }
void _DebugKMMLReturnMutex(KMMLMutex* mutex) { KMMLReturnMutex(mutex); }

std::int32_t KMMLYieldCPU() {
  std::this_thread::yield();
  return 0;
}

std::int32_t KMMLYieldCPUTime(std::uint32_t milliseconds) {
  if (milliseconds == 0) return KMMLYieldCPU();
  SleepMicroseconds(std::uint64_t{milliseconds} * 1000);
  return 0;
}

bool IAmTheDeferredTaskThread() { return DTCurrentContextIsDeferredTask(); }
