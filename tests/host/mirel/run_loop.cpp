/*
 * Runs timers and signalled sources through a run loop and notes which were called, when and in
 * which mode. Two small wrappers bind a function to a source or a timer. The tests on one thread
 * create a StoppedClock first, so the times of the calls can be compared exactly. The threaded
 * tests give a second thread its own loop, wait until that loop is published, and then signal, set
 * and stop it from outside.
 */
#include "host/mirel/run_loop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <string>
#include <thread>

#include "host/clock.h"
#include "host/events.h"
#include "host/mirel/date.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"

namespace {

const MRStringRef audioMode = MRLiteral("audio");

// A source and a timer that call a function. They may outlive their places in the loop.
struct Source {
  explicit Source(std::function<void()> work, MRIndex order = 0) : work(std::move(work)) {
    // The loop gets the address of this object, so a Source must stay where it is for as long as
    // it can be called.
    const MRRunLoopSourceContext context{this, [](void* info) { static_cast<Source*>(info)->work(); }};
    object.reset(MRRunLoopSourceCreate(nullptr, order, &context));
  }
  std::function<void()> work;
  Owned<MRRunLoopSourceRef> object;
};

struct Timer {
  Timer(double delay, double interval, std::function<void()> work, MRStringRef mode = kMRRunLoopCommonModes)
      : work(std::move(work)) {
    const auto call = [](MRRunLoopTimerRef, void* info) { static_cast<Timer*>(info)->work(); };
    object.reset(
        MRRunLoopTimerCreate(nullptr, MRAbsoluteTimeGetCurrent() + delay, interval, 0, 0, call, this));
    // The timer joins the loop of the thread that constructs it, so creating one is enough to have
    // it fire in the next run.
    MRRunLoopAddTimer(MRRunLoopGetCurrent(), object, mode);
  }
  // Ends the timer before the function goes away; the loop could otherwise call through a dangling
  // pointer.
  ~Timer() { MRRunLoopTimerInvalidate(object); }
  void fireAgainIn(double delay) {
    MRRunLoopTimerSetNextFireDate(object, MRAbsoluteTimeGetCurrent() + delay);
  }
  std::function<void()> work;
  Owned<MRRunLoopTimerRef> object;
};

std::int32_t runFor(double seconds, MRStringRef mode = kMRRunLoopCommonModes) {
  // The false lets the run go on after a source has been handled, until the time is up or the loop
  // is stopped.
  return MRRunLoopRunFor(mode, seconds, false);
}

TEST(RunLoop, CallsTimersInOrderOfTime) {
  StoppedClock clock;
  const double start = MRAbsoluteTimeGetCurrent();
  std::string calls;
  const auto note = [&](char name) {
    return [&calls, name, start] {
      // Notes the time since the start in tenths of a second, so a call at 0.2 adds "r2".
      calls += name + std::to_string(std::lround((MRAbsoluteTimeGetCurrent() - start) * 10)) + " ";
    };
  };
  Timer late(0.5, 0, note('l')), repeated(0.2, 0.2, note('r')), early(0.1, 0, note('e'));
  EventLoopTimerRef other;
  InstallEventLoopTimer(
      GetCurrentEventLoop(), 0.3, 0,
      [](EventLoopTimerRef, void* calls) { *static_cast<std::string*>(calls) += "x "; }, &calls, &other);
  EXPECT_EQ(runFor(0.65), kMRRunLoopTimedOut);
  EXPECT_EQ(calls, "e1 r2 x r4 l5 r6 ");

  // What was missed counts as one call, and the next one comes when it would have come anyway.
  calls.clear();
  clock.advance(1);
  runFor(0.2);
  // The first run ended at 0.65 and the clock then moved on to 1.65. The calls due from 0.8 to 1.6
  // shrink to one, noted as 17 after rounding, and the next comes at 1.8.
  EXPECT_EQ(calls, "r17 r18 ");
  RemoveEventLoopTimer(other);
}

TEST(RunLoop, LetsATimerChangeItselfWhileItFires) {
  StoppedClock clock;
  int calls = 0;
  Timer* self = nullptr;
  Timer again(0.1, 0, [&] {
    if (++calls < 3) self->fireAgainIn(0.1);
  });
  // Set after construction because the function needs the timer that it belongs to; it captures
  // the pointer by reference and is not called before the loop runs.
  self = &again;
  runFor(1);
  EXPECT_EQ(calls, 3);
  EXPECT_EQ(MRGetRetainCount(again.object), 1);  // a timer without an interval leaves its loop

  Timer parked(0.1, 0.1, [&] {
    ++calls;
    // Puts the next call so far off that the interval of 0.1 no longer counts: a whole second
    // brings one call. The timer stays in its loop, so a new date wakes it again.
    MRRunLoopTimerSetNextFireDate(self->object, 3.4028234663852886e38);
  });
  self = &parked;
  runFor(1);
  EXPECT_EQ(calls, 4);
  parked.fireAgainIn(0);
  runFor(1);
  EXPECT_EQ(calls, 5);

  Timer ended(0.1, 0.1, [&] {
    ++calls;
    MRRunLoopTimerInvalidate(self->object);
  });
  self = &ended;
  runFor(1);
  // An invalidated timer cannot be added again: the count of calls stays at 6, and no loop keeps a
  // hold on it.
  MRRunLoopAddTimer(MRRunLoopGetCurrent(), ended.object, kMRRunLoopCommonModes);
  runFor(1);
  EXPECT_EQ(calls, 6);
  EXPECT_EQ(MRGetRetainCount(ended.object), 1);
}

TEST(RunLoop, CallsASourceOnceForEachSignal) {
  StoppedClock clock;
  std::string calls;
  const MRRunLoopRef loop = MRRunLoopGetCurrent();
  Source second([&] { calls += 'b'; }, 2);
  Source* self = nullptr;
  Source first(
      [&] {
        calls += 'a';
        if (calls == "a") MRRunLoopSourceSignal(self->object);
      },
      1);
  self = &first;
  // Added in reverse, so that "ab" can come only from the order numbers 1 and 2.
  for (Source* source : {&second, &first}) {
    MRRunLoopSourceSignal(source->object);  // twice before the loop runs: one call
    MRRunLoopAddSource(loop, source->object, kMRRunLoopCommonModes);
    MRRunLoopSourceSignal(source->object);
  }
  EXPECT_EQ(MRRunLoopRunFor(kMRRunLoopCommonModes, 1, true), kMRRunLoopHandledSource);
  // The first source signals itself during its call, but that signal waits for the next round,
  // after the second source has had its turn.
  EXPECT_EQ(calls, "ab");
  EXPECT_EQ(runFor(1), kMRRunLoopTimedOut);
  EXPECT_EQ(calls, "aba");

  first.work = [&] {
    calls += 'r';
    MRRunLoopRemoveSource(loop, self->object, kMRRunLoopCommonModes);
  };
  for (int i = 0; i < 2; ++i) {
    MRRunLoopSourceSignal(first.object);
    runFor(1);
  }
  // The source takes itself out during its own call, so the second signal of the loop above
  // reaches nobody.
  EXPECT_EQ(calls, "abar");
  EXPECT_EQ(MRGetRetainCount(first.object), 1);
  MRRunLoopRemoveSource(loop, second.object, kMRRunLoopCommonModes);
}

TEST(RunLoop, ServesOnlyItsMode) {
  StoppedClock clock;
  std::string calls;
  Timer common(0, 0.5, [&] { calls += 'c'; }), audio(
                                                   0, 0.5, [&] { calls += 'a'; }, audioMode);
  runFor(0.1, audioMode);
  EXPECT_EQ(calls, "a");
  // A mode that nothing was added to behaves like the common modes, so the common timer fires
  // here.
  runFor(0.1, MRLiteral("nobody named this one"));
  EXPECT_EQ(calls, "ac");

  // In both modes it is still one timer, and taking it out of a mode that it is not in changes nothing.
  const MRRunLoopRef loop = MRRunLoopGetCurrent();
  MRRunLoopAddTimer(loop, audio.object, kMRRunLoopCommonModes);
  MRRunLoopRemoveTimer(loop, audio.object, MRLiteral("unknown"));
  MRRunLoopRemoveTimer(loop, common.object, kMRRunLoopCommonModes);
  runFor(0.5);
  runFor(0.1, audioMode);
  // The audio timer fires once at 0.5 during the common run. The last run, from 0.7 to 0.8, adds
  // nothing, as the next call is due at 1.0.
  EXPECT_EQ(calls, "aca");
}

TEST(RunLoop, Stops) {
  StoppedClock clock;
  const MRRunLoopRef loop = MRRunLoopGetCurrent();
  EXPECT_EQ(loop, MRRunLoopGetMain());
  Timer stop(5, 0, [&] { MRRunLoopStop(loop); });
  EXPECT_EQ(runFor(10), kMRRunLoopStopped);
  // The stop is remembered, so the endless run below returns at once. It is also used up by that,
  // and the run after it lasts its full time.
  MRRunLoopStop(loop);  // before it runs
  MRRunLoopRun();
  EXPECT_EQ(runFor(10), kMRRunLoopTimedOut);
}

// Every signal is answered, and none twice: the signalling thread waits for the call before it signals again.
TEST(RunLoopThreads, LoseNoSignal) {
  constexpr int rounds = 2000;
  std::atomic<int> calls = 0;
  std::atomic<MRRunLoopRef> loop = nullptr;
  Source source([&] {
    ++calls;
    calls.notify_all();
  });
  std::thread thread([&] {
    MRRunLoopAddSource(MRRunLoopGetCurrent(), source.object, kMRRunLoopCommonModes);
    // Takes a hold for the main thread, which goes on using the loop after this thread has ended
    // and releases it at the end.
    loop =
        static_cast<MRRunLoopRef>(const_cast<void*>(MRRetain(static_cast<MRTypeRef>(MRRunLoopGetCurrent()))));
    loop.notify_all();
    MRRunLoopRun();
  });
  // Blocks while the pointer is null, so no signal is sent before the source has been added.
  loop.wait(nullptr);
  for (int i = 0; i < rounds; ++i) {
    // The signal has to come before the wake-up, or the loop could wake, find nothing to do and
    // sleep again.
    MRRunLoopSourceSignal(source.object);
    MRRunLoopWakeUp(loop);
    // Returns once the count is no longer i: round 0 waits for the first call, round 1 for the
    // second.
    calls.wait(i);
  }
  MRRunLoopStop(loop);
  thread.join();
  EXPECT_EQ(calls, rounds);
  EXPECT_EQ(MRGetRetainCount(source.object), 1);

  // The loop's thread has ended; whoever kept the loop may still call it.
  MRRunLoopAddSource(loop, source.object, kMRRunLoopCommonModes);
  MRRunLoopWakeUp(loop);
  // Adding to a loop whose thread is gone must leave no hold behind.
  EXPECT_EQ(MRGetRetainCount(source.object), 1);
  MRRelease(loop.load());
}

TEST(RunLoopThreads, SetAndEndATimerFromOutside) {
  std::atomic<int> calls = 0;
  const auto call = [](MRRunLoopTimerRef, void* calls) {
    ++*static_cast<std::atomic<int>*>(calls);
    static_cast<std::atomic<int>*>(calls)->notify_all();
  };
  // The first date is far away, so the calls come from the dates set below. The interval keeps the
  // timer in its loop after each call, where one without an interval would leave.
  const Owned<MRRunLoopTimerRef> timer(MRRunLoopTimerCreate(nullptr, 3.4e38, 1000, 0, 0, call, &calls));
  std::atomic<MRRunLoopRef> loop = nullptr;
  std::thread thread([&] {
    MRRunLoopAddTimer(MRRunLoopGetCurrent(), timer, kMRRunLoopCommonModes);
    loop = MRRunLoopGetCurrent();
    loop.notify_all();
    MRRunLoopRun();
  });
  loop.wait(nullptr);
  for (int i = 0; i < 200; ++i) {
    // Date 0 is long past, so the timer is due at once. Nothing else wakes the loop here, so
    // setting the date has to do it.
    MRRunLoopTimerSetNextFireDate(timer, 0);
    calls.wait(i);
  }
  MRRunLoopTimerInvalidate(timer);
  // Setting a date on an ended timer must not bring it back; the total stays at 200.
  MRRunLoopTimerSetNextFireDate(timer, 0);
  MRRunLoopStop(loop);
  thread.join();
  EXPECT_EQ(calls, 200);
}

}  // namespace
