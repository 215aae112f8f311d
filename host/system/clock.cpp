/*
 * Gives the time and the date, and lets tests stop the clock. Until the first StoppedClock,
 * readings come straight from the machine; from then on they go through readingMutex. While one
 * lives, time moves only through moveStoppedClock(), which SleepMicroseconds() then calls instead
 * of sleeping. Threads that wait for a time are listed as ClockWait objects, and stopping, moving
 * or releasing the clock calls wakeAll(), so that they look at it again.
 */
#include "host/clock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "host/mutex.h"
#include "host/system/waiting.h"
#include "host/testing/clock.h"

namespace {

constexpr std::uint64_t second = 1'000'000'000;

// The readings of the clock. Until a test has stopped it for the first time nobody needs the lock.
std::atomic<bool> everStopped = false;
Mutex readingMutex;
int stops GUARDED_BY(readingMutex) = 0;                  // living StoppedClock objects
std::thread::id stopper GUARDED_BY(readingMutex);        // the thread that made the first of them
std::uint64_t stoppedTime GUARDED_BY(readingMutex) = 0;  // the time while the clock stands
std::uint64_t lead GUARDED_BY(readingMutex) =
    0;  // by how much tests have put the clock ahead of the machine's
double stoppedDate GUARDED_BY(readingMutex) = 0;  // the date at dateTime
std::uint64_t dateTime GUARDED_BY(readingMutex) = 0;

// The threads that wait. Taken before the lock of any of them.
Mutex waitsMutex;
ClockWait* waits GUARDED_BY(waitsMutex) = nullptr;

std::uint64_t machineTime() {
  return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double machineDate() {
  return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

std::uint64_t timeLocked() REQUIRES(readingMutex) { return stops ? stoppedTime : machineTime() + lead; }

}  // namespace

std::uint64_t HostNanoseconds() {
  if (!everStopped) return machineTime();
  const Lock lock(readingMutex);
  return timeLocked();
}

std::uint32_t TickCount() { return ticksAt(HostNanoseconds()); }

std::uint32_t ticksAt(std::uint64_t time) {
  // Whole seconds are multiplied apart from the rest, which keeps the products small: 1.5 s gives
  // 60 + 30 = 90 ticks. The result wraps at 32 bits.
  return static_cast<std::uint32_t>(time / second * 60 + time % second * 60 / second);
}

void Microseconds(std::uint64_t* time) { *time = HostNanoseconds() / 1000; }

double WallClock() {
  if (everStopped) {
    const Lock lock(readingMutex);
    // The date moves with the stopped time: after setDate(1000) and advance(2.5) it is 1002.5.
    if (stops) return stoppedDate + static_cast<double>(stoppedTime - dateTime) / second;
  }
  return machineDate();
}

// Rounded up to whole microseconds, so that the delay is not shorter than the ticks.
void Delay(std::uint32_t ticks) { SleepMicroseconds((ticksLong(ticks) + 999) / 1000); }

void SleepMicroseconds(std::uint64_t microseconds) {
  if (clockIsStopped()) {
    moveStoppedClock(HostNanoseconds() + microseconds * 1000);
  } else {
    std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
  }
}

std::uint64_t nanoseconds(double seconds) {
  // Written so that NaN, too, gives never. Negative lengths become 0 below.
  if (!(seconds < 1e9)) return never;
  return static_cast<std::uint64_t>(std::max(seconds, 0.0) * second);
}

std::uint64_t timeAfter(double seconds) {
  const std::uint64_t length = nanoseconds(seconds);
  return length == never ? never : HostNanoseconds() + length;
}

bool clockIsStopped() {
  if (!everStopped) return false;
  const Lock lock(readingMutex);
  return stops > 0;
}

bool clockIsStoppedHere() {
  if (!everStopped) return false;
  const Lock lock(readingMutex);
  return stops > 0 && stopper == std::this_thread::get_id();
}

void moveStoppedClock(std::uint64_t time) {
  {
    const Lock lock(readingMutex);
    // The clock never goes back; an earlier time is ignored.
    if (!stops || time <= stoppedTime) return;
    stoppedTime = time;
  }
  ClockWait::wakeAll();
}

StoppedClock::StoppedClock() {
  {
    const Lock lock(readingMutex);
    // Only the first of several living objects takes the time and the date and makes its thread
    // the stopper; others are just counted.
    if (stops == 0) {
      stoppedTime = dateTime = timeLocked();
      stoppedDate = machineDate();
      stopper = std::this_thread::get_id();
    }
    ++stops;
    everStopped = true;
  }
  ClockWait::wakeAll();
}

StoppedClock::~StoppedClock() {
  {
    const Lock lock(readingMutex);
    const std::uint64_t machine = machineTime();
    // Keeps time from falling back when the clock runs again: stopped at 160 s while the machine
    // is at 103 s, the lead becomes 57 s. If the machine is ahead, time jumps forward to it.
    if (--stops == 0) lead = stoppedTime > machine ? stoppedTime - machine : 0;
  }
  ClockWait::wakeAll();
}

void StoppedClock::advance(double seconds) { moveStoppedClock(timeAfter(seconds)); }

void StoppedClock::setDate(double seconds) {
  const Lock lock(readingMutex);
  stoppedDate = seconds;
  dateTime = stoppedTime;
}

ClockWait::ClockWait(std::mutex& mutex, std::condition_variable& changed) : mutex_(mutex), changed_(changed) {
  const Lock lock(waitsMutex);
  next_ = waits;
  if (next_) next_->previous_ = this;
  waits = this;
}

ClockWait::~ClockWait() {
  const Lock lock(waitsMutex);
  (previous_ ? previous_->next_ : waits) = next_;
  if (next_) next_->previous_ = previous_;
}

// Waits at most once. False means that the limit has been reached; true only that the caller
// should look at its condition and the clock again.
bool ClockWait::once(std::unique_lock<std::mutex>& lock, std::uint64_t limit) {
  if (limit == never) {
    changed_.wait(lock);
    return true;
  }
  const std::uint64_t now = HostNanoseconds();
  if (now >= limit) return false;
  if (!clockIsStopped()) {
    changed_.wait_for(lock, std::chrono::nanoseconds(limit - now));
  } else if (!clockIsStoppedHere()) {
    // Another thread has stopped the clock, so only a wake-up can bring the limit nearer.
    changed_.wait(lock);
  } else if (changed_.wait_for(lock, std::chrono::seconds(1)) == std::cv_status::timeout) {
    // The thread that stopped the clock is itself waiting here. After a real second without news
    // it moves the clock to the limit. Its lock must be free for that, because wakeAll() takes the
    // lock of every listed wait, this one included.
    lock.unlock();
    moveStoppedClock(limit);
    lock.lock();
    return false;
  }
  return true;
}

void ClockWait::wakeAll() {
  const Lock lock(waitsMutex);
  for (ClockWait* wait = waits; wait; wait = wait->next_) {
    // Its lock is taken so that it cannot miss the change between looking at the clock and waiting.
    const std::lock_guard held(wait->mutex_);
    wait->changed_.notify_all();
  }
}

void ClockWait::forgetAll() {
  // Made anew in place without locking, since the old ones may be in any state.
  new (&waitsMutex) Mutex;
  new (&readingMutex) Mutex;
  waits = nullptr;
}
