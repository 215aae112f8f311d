/*
 * Timers run on event loops, and clients know them by number. Installing makes a timer, notes it
 * in a table that doesn't own it, and hands ownership to the loop. Removing one or setting its
 * time goes the other way: from the number to the timer, from there to its loop, and the loop does
 * the work. One mutex guards the table and the last number; it isn't held while a procedure runs.
 */
#include <map>

#include "host/errors.h"
#include "host/events.h"
#include "host/ferrow/event_loop.h"
#include "host/ferrow/input.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

class Timer;

// Clients hold numbers in pointer clothing, so that a timer which is gone is told from a newer one.
Mutex timersMutex;
std::map<EventLoopTimerRef, std::weak_ptr<Timer>>& timers() REQUIRES(timersMutex) {
  static Lasting<std::map<EventLoopTimerRef, std::weak_ptr<Timer>>> all;
  return *all;
}
std::uintptr_t lastNumber GUARDED_BY(timersMutex) = 0;

class Timer : public LoopTimer {
 public:
  Timer(std::weak_ptr<EventLoop> loop, EventLoopTimerProcedure procedure, void* data, bool isIdle)
      : loop(std::move(loop)), procedure_(procedure), data_(data), isIdle_(isIdle) {
    const Lock lock(timersMutex);
    // Counted up before use, so the first timer is 1 and a reference isn't NULL.
    reference = reinterpret_cast<EventLoopTimerRef>(++lastNumber);
  }
  ~Timer() override {
    const Lock lock(timersMutex);
    // Whoever drops the last owner gets here, so the table loses the number also when install()
    // fails halfway.
    timers().erase(reference);
  }

  void fire() override { procedure_(reference, data_); }
  // An idle timer waits while key or mouse events lie in the queue; others don't care.
  bool isHeld() const override { return isIdle_ && isInputPending(); }

  const std::weak_ptr<EventLoop> loop;
  EventLoopTimerRef reference;

 private:
  const EventLoopTimerProcedure procedure_;
  void* const data_;
  const bool isIdle_;
};

std::shared_ptr<Timer> findTimer(EventLoopTimerRef reference) {
  const Lock lock(timersMutex);
  const auto found = timers().find(reference);
  // The entry may outlive the last owner for a moment, until the destructor has the mutex; lock()
  // then gives NULL, as for an unknown number.
  return found == timers().end() ? nullptr : found->second.lock();
}

OSErr install(EventLoopRef target, double firstDelay, double interval, EventLoopTimerProcedure procedure,
              void* data, EventLoopTimerRef* out, bool isIdle) {
  const auto loop = EventLoop::find(target);
  if (!loop || !procedure) return paramErr;
  auto timer = std::make_shared<Timer>(loop, procedure, data, isIdle);
  const EventLoopTimerRef reference = timer->reference;
  {
    // This block ends before the timer can die: its destructor takes the same mutex.
    const Lock lock(timersMutex);
    timers()[reference] = timer;
  }
  if (out) *out = reference;  // before the loop's thread can call the procedure
  loop->addTimer(std::move(timer), timeAfter(firstDelay), nanoseconds(interval));
  return noErr;
}

}  // namespace

EventLoopRef GetMainEventLoop() {
  return withoutExceptions([&] { return EventLoop::main().get(); });
}

EventLoopRef GetCurrentEventLoop() {
  return withoutExceptions([&] { return EventLoop::current().get(); });
}

OSErr RunEventLoop(double seconds) {
  return withoutExceptions([&] {
    EventLoop::current()->run({.until = timeAfter(seconds)});
    return noErr;
  });
}

OSErr InstallEventLoopTimer(EventLoopRef loop, double firstDelay, double interval,
                            EventLoopTimerProcedure procedure, void* data, EventLoopTimerRef* timer) {
  return withoutExceptions(
      [&] { return install(loop, firstDelay, interval, procedure, data, timer, false); });
}

OSErr InstallEventLoopIdleTimer(EventLoopRef loop, double firstDelay, double interval,
                                EventLoopTimerProcedure procedure, void* data, EventLoopTimerRef* timer) {
  return withoutExceptions([&] { return install(loop, firstDelay, interval, procedure, data, timer, true); });
}

OSErr RemoveEventLoopTimer(EventLoopTimerRef reference) {
  const auto timer = findTimer(reference);
  const auto loop = timer ? timer->loop.lock() : nullptr;
  // A loop that is gone, or one that no longer has the timer, gives paramErr as an unknown number
  // does.
  return loop && loop->removeTimer(timer.get()) ? noErr : paramErr;
}

OSErr SetEventLoopTimerNextFireTime(EventLoopTimerRef reference, double seconds) {
  const auto timer = findTimer(reference);
  const auto loop = timer ? timer->loop.lock() : nullptr;
  // Below 0 the timer stays installed but isn't due until a later call sets a time; 0 means now.
  return loop && loop->setTimer(timer.get(), seconds < 0 ? never : timeAfter(seconds)) ? noErr : paramErr;
}
