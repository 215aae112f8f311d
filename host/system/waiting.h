// How the host's own services wait: on the one clock, which may be stopped (see StoppedClock).
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "host/mutex.h"

constexpr std::uint64_t never = UINT64_MAX;

// `never` for anything beyond some thirty years, 0 for anything below 0.
std::uint64_t nanoseconds(double seconds);
// The clock's reading so many seconds from now.
std::uint64_t timeAfter(double seconds);
// A reading of the clock in ticks.
std::uint32_t ticksAt(std::uint64_t time);
// The length of so many ticks, rounded up: behind it the count has gone on by as many.
constexpr std::uint64_t ticksLong(std::uint32_t ticks) {
  return (ticks * std::uint64_t{1'000'000'000} + 59) / 60;
}

// Whether a StoppedClock lives, and whether the calling thread made it.
bool clockIsStopped();
bool clockIsStoppedHere();
// Moves a stopped clock forward to this time and wakes whoever waits for it; does nothing when it runs. Hold
// no lock that a waiting thread needs.
void moveStoppedClock(std::uint64_t time);

// Lets the clock wake a thread that waits on a condition. Make it before the mutex is locked, so that it goes
// after the mutex is free.
class ClockWait {
 public:
  ClockWait(std::mutex& mutex, std::condition_variable& changed);
  ~ClockWait();
  ClockWait(const ClockWait&) = delete;
  ClockWait& operator=(const ClockWait&) = delete;

  // Waits until the condition holds (true) or the clock has reached the limit (false).
  template <typename Condition>
  bool until(std::unique_lock<std::mutex>& lock, std::uint64_t limit, Condition holds) {
    while (!holds()) {
      if (!once(lock, limit)) return holds();
    }
    return true;
  }

  // Wakes every thread that waits, so that it looks at the clock again.
  static void wakeAll();
  // In a child made by fork, whose other threads are gone.
  static void forgetAll() WITHOUT_THREAD_RULES;

 private:
  // Waits for a change. False: the limit is reached.
  bool once(std::unique_lock<std::mutex>& lock, std::uint64_t limit);

  std::mutex& mutex_;
  std::condition_variable& changed_;
  ClockWait* next_;
  ClockWait* previous_ = nullptr;
};
