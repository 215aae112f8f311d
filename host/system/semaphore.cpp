/*
 * Counts signals under a mutex; a wait takes one away or gives up at its limit on the host's
 * clock.
 */
#include <new>

#include "host/semaphore.h"
#include "host/system/waiting.h"

void Semaphore::signal() {
  const Lock lock(mutex_);
  ++signals_;
  changed_.notify_one();
}

bool Semaphore::wait(std::int64_t milliseconds) {
  return waitUntil(milliseconds < 0 ? never : timeAfter(static_cast<double>(milliseconds) / 1000));
}

bool Semaphore::waitUntil(std::uint64_t limit) {
  {
    const Lock lock(mutex_);
    if (signals_ > 0) return --signals_, true;
  }
  ClockWait place(mutex_, changed_);
  Lock lock(mutex_);
  if (!place.until(lock.toWait(), limit, [this] {
        mutex_.isHeld();
        return signals_ > 0;
      }))
    return false;
  --signals_;
  return true;
}

void Semaphore::renew() {
  // Built over the old objects without destroying them, since the mutex may still be locked. The
  // count stays.
  new (&mutex_) Mutex;
  new (&changed_) std::condition_variable;
}
