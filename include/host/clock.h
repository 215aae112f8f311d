// Time: one clock drives everything that has to do with time, and a test can stop it.
#pragma once

#include <condition_variable>
#include <cstdint>

#include "host/mutex.h"
#include "host/types.h"

// The host's only clock: nanoseconds since the machine started. It never goes back.
std::uint64_t HostNanoseconds();

// The same clock in ticks, 60 a second; the count starts again at 0 after 2^32.
std::uint32_t TickCount();
// ... and in microseconds.
void Microseconds(std::uint64_t* time);

// Seconds since 1 January 1970, in universal time.
double WallClock();
// Seconds since 1 January 1904, in the user's time zone.
void GetDateTime(std::uint32_t* seconds);
// Between the two: seconds since 1 January 1904, here local and there universal. paramErr, and the time as
// it was given, when the result lies outside the 32 bits.
OSErr ConvertLocalTimeToUTC(std::uint32_t local, std::uint32_t* universal);
OSErr ConvertUTCToLocalTime(std::uint32_t universal, std::uint32_t* local);

// Both keep the calling thread for that long.
void Delay(std::uint32_t ticks);
void SleepMicroseconds(std::uint64_t microseconds);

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
