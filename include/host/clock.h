// Time: one clock drives everything that has to do with time, and a test can stop it.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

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
  std::mutex mutex_;
  std::condition_variable changed_;
  int signals_;
};

// For tests. The clock stands still while such an object lives, and moves only
// - by advance();
// - by whoever sleeps, or waits for events or in a run loop with a time limit: the clock jumps to the end of
//   the sleep, or to each timer in turn and then to the limit, and the call returns at once;
// - by one tick whenever a program asks in vain for an event, or for the mouse button, without waiting, so
//   that a loop that polls comes to its end.
// A thread that waits for a semaphore, or in an endless run loop, is woken when its signal comes or when the
// clock has passed its limit or next timer. The thread that stopped the clock cannot wait for its own
// advance(): there an endless run loop jumps to its timers too, and a semaphore with a limit gives up, and
// moves the clock to the limit, when nothing has come for one real second.
class StoppedClock {
 public:
  StoppedClock();
  ~StoppedClock();
  StoppedClock(const StoppedClock&) = delete;
  StoppedClock& operator=(const StoppedClock&) = delete;

  void advance(double seconds);
  // Sets WallClock(), in seconds since 1970, and leaves HostNanoseconds() alone.
  void setDate(double seconds);
};
