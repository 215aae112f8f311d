#include "foundation/mutexes.h"

#include <atomic>
#include <new>
#include <thread>

#include "host/clock.h"
#include "host/system.h"

namespace {
void relax() {
#ifdef __x86_64__
  __builtin_ia32_pause();
#endif
}
}  // namespace

// A lock of our own: a recursive one of the C++ library behind these calls would take half as long again.
struct KMMLMutex {
  enum State : std::uint32_t { free, taken, waitedFor, handedOn };
  std::atomic<std::uint32_t> state{free};
  // Read without the lock: a thread finds itself here only after it stored itself while holding the lock.
  std::atomic<std::thread::id> owner{};
  std::int32_t recursion = 0;
  // Somebody was woken and found it taken again. He gets it next, or a thread that takes it all the time would
  // keep it for good.
  std::atomic<bool> isOverdue{false};

  bool takeWithoutWaiting(std::thread::id self) {
    if (owner.load(std::memory_order_relaxed) == self) {
      ++recursion;
      return true;
    }
    std::uint32_t expected = free;
    if (!state.compare_exchange_strong(expected, taken, std::memory_order_acquire)) return false;
    owner.store(self, std::memory_order_relaxed);
    return true;
  }

  // Whoever has waited takes it as `waitedFor`, since others may wait still. It is handed on only to them. Most locks
  // are held for less time than it takes to fall asleep and be woken: so each looks a while first, or threads that once
  // met would go on to wake each other for every call.
  void wait(std::thread::id self) {
    constexpr int enough = 200;
    bool hasWaited = false;
    int looks = 0;
    for (std::uint32_t now = state;;) {
      const bool isForMe = now == free || (now == handedOn && hasWaited);
      if (!isForMe && ++looks < enough) {
        relax();
        now = state.load(std::memory_order_relaxed);
        continue;
      }
      if ((isForMe || now == taken) &&
          !state.compare_exchange_weak(now, isForMe && !hasWaited ? taken : waitedFor,
                                       std::memory_order_acquire)) {
        continue;
      }
      if (isForMe) break;
      if (hasWaited) isOverdue = true;
      WaitOnWord(&state, now == handedOn ? handedOn : waitedFor);
      hasWaited = true;
      looks = 0;
      now = state;
    }
    if (hasWaited) isOverdue = false;
    owner.store(self, std::memory_order_relaxed);
  }
};

KMMLMutex* KMMLCreateMutex() { return new (std::nothrow) KMMLMutex; }
void KMMLDestroyMutex(KMMLMutex* mutex) { delete mutex; }

bool KMMLTryGrabMutex(KMMLMutex* mutex) {
  return mutex && mutex->takeWithoutWaiting(std::this_thread::get_id());
}

void KMMLGrabMutex(KMMLMutex* mutex) {
  if (!mutex) return;
  const std::thread::id self = std::this_thread::get_id();
  if (!mutex->takeWithoutWaiting(self)) mutex->wait(self);
}

void KMMLReturnMutex(KMMLMutex* mutex) {
  if (!mutex) return;
  if (mutex->recursion > 0) {
    --mutex->recursion;
    return;
  }
  mutex->owner.store({}, std::memory_order_relaxed);
  const std::atomic<std::uint32_t>* word = &mutex->state;
  const bool isHandedOn = mutex->isOverdue.load(std::memory_order_relaxed) && *word == KMMLMutex::waitedFor;
  const bool isWaitedFor = mutex->state.exchange(isHandedOn ? KMMLMutex::handedOn : KMMLMutex::free,
                                                 std::memory_order_release) == KMMLMutex::waitedFor;
  // Another thread may have it by now, and may even have destroyed it.
  if (isWaitedFor) WakeOneOnWord(word);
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
