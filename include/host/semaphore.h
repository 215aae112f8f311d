// Threads that wait for each other, by the host's clock.
#pragma once

#include <condition_variable>
#include <cstdint>

#include "host/mutex.h"

// Lets one waiting thread go on for each signal; a signal that comes before anybody waits is kept.
class Semaphore {
 public:
  static constexpr std::int64_t forever = -1;

  explicit Semaphore(int signals = 0) : signals_(signals) {}
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  void signal();
  // Takes a signal. False: none came in this time.
  bool wait(std::int64_t milliseconds = forever);
  // ... before the host's clock showed this time.
  bool waitUntil(std::uint64_t nanoseconds);

  // In a child made by fork: forgets the threads that waited, which are gone, and keeps the signals.
  void renew();

 private:
  Mutex mutex_;
  std::condition_variable changed_;
  int signals_ GUARDED_BY(mutex_);
};
