/*
 * Tests that an event loop serves timers, sources and stop requests in order and across threads.
 * Timer callbacks get their target through the data pointer, and most write name and time to a Log
 * whose text is compared whole. In the tests on one thread a StoppedClock makes the times exact,
 * as running the loop moves that clock on without a real wait. The tests with a second thread use
 * Semaphores to know how far it has come.
 */
#include "host/ferrow/event_loop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>

#include "host/clock.h"
#include "host/errors.h"
#include "host/events.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"

namespace {

// Notes when it fired, in seconds since it was made.
struct Log {
  std::uint64_t start = HostNanoseconds();
  std::string text;
  void add(const std::string& name) {
    // Half a millisecond is added so that the division rounds to the nearest one: 99,999,900 ns
    // gives 100, not 99.
    text += name + "@" + std::to_string((HostNanoseconds() - start + 500'000) / 1'000'000) + " ";
  }
};

struct Named {
  Log* log;
  std::string name;
  EventLoopTimerRef timer = nullptr;
};

void note(EventLoopTimerRef, void* data) {
  auto* named = static_cast<Named*>(data);
  named->log->add(named->name);
}

}  // namespace

TEST(EventLoop, FiresTimersInTheOrderOfTimeWithoutWaiting) {
  StoppedClock clock;
  Log log;
  Named a{&log, "a"}, b{&log, "b"}, once{&log, "once"}, parked{&log, "parked"};
  const EventLoopRef loop = GetCurrentEventLoop();
  InstallEventLoopTimer(loop, 0.3, 0.2, note, &a, &a.timer);
  InstallEventLoopTimer(loop, 0.1, 0.3, note, &b, &b.timer);
  InstallEventLoopTimer(loop, 0.35, 1e12, note, &once, &once.timer);  // an interval beyond all times
  InstallEventLoopTimer(loop, 0.2, 0, note, &parked, &parked.timer);
  // A negative time parks the timer: it was due at 200 but is missing from the log, though it is
  // still installed.
  EXPECT_EQ(SetEventLoopTimerNextFireTime(parked.timer, -1), noErr);
  RunEventLoop(0.75);
  EXPECT_EQ(log.text, "b@100 a@300 once@350 b@400 a@500 a@700 b@700 ");

  // Late ones fire once each and keep their rhythm; one that has fired can be set again.
  log.text.clear();
  // The clock goes from 750 to 1750. a has missed 900 to 1700 and b 1000 to 1600, yet each fires
  // once. Both are next due at 1900, so the run up to 1850 adds nothing.
  clock.advance(1.0);
  RunEventLoop(0);
  RunEventLoop(0.1);
  EXPECT_EQ(log.text, "a@1750 b@1750 ");
  EXPECT_EQ(SetEventLoopTimerNextFireTime(once.timer, 0.02), noErr);
  RunEventLoop(0.03);
  EXPECT_EQ(log.text, "a@1750 b@1750 once@1870 ");
  for (auto* each : {&a, &b, &once, &parked}) EXPECT_EQ(RemoveEventLoopTimer(each->timer), noErr);
  EXPECT_EQ(RemoveEventLoopTimer(a.timer), paramErr);
  EXPECT_EQ(SetEventLoopTimerNextFireTime(a.timer, 1), paramErr);
}

TEST(EventLoop, LetsATimerRemoveAndSetItselfAndRunTheLoop) {
  StoppedClock clock;
  Log log;
  Named removed{&log, "removed"}, set{&log, "set"}, nested{&log, "nested"};
  const EventLoopRef loop = GetCurrentEventLoop();
  InstallEventLoopTimer(
      loop, 0.1, 0.1, [](auto timer, void* data) { note(timer, data), RemoveEventLoopTimer(timer); },
      &removed, nullptr);
  InstallEventLoopTimer(
      loop, 0.2, 0.1,
      [](auto timer, void* data) { note(timer, data), SetEventLoopTimerNextFireTime(timer, 0.25); }, &set,
      &set.timer);
  InstallEventLoopTimer(
      loop, 0.3, 0.1, [](auto timer, void* data) { note(timer, data), RunEventLoop(0.4); }, &nested,
      &nested.timer);
  // The nested run lasts from 300 to 700 and serves the set timer at 450 and 700, the last just as
  // it ends. The nested timer does not fire again inside its own callback, and by then the outer
  // run's end at 600 has passed.
  RunEventLoop(0.6);
  EXPECT_EQ(log.text, "removed@100 set@200 nested@300 set@450 set@700 ");
  RemoveEventLoopTimer(set.timer);
  RemoveEventLoopTimer(nested.timer);
}

namespace {

struct CountingSource : LoopSource {
  std::atomic<int> signals = 0;
  int served = 0;
  std::function<void()> work = [] {};
  using LoopSource::LoopSource;
  bool runsIn(LoopMode mode) const override { return !mode; }
  bool perform() override {
    // The exchange takes all signals at once, so several may be served in one turn, while one that
    // arrives during work() stays for the next.
    const int taken = signals.exchange(0);
    if (!taken) return false;
    served += taken;
    work();
    return true;
  }
};

}  // namespace

TEST(EventLoop, EndsForTheReasonThatCameFirst) {
  StoppedClock clock;
  const auto loop = EventLoop::current();
  int mode = 0;
  EXPECT_EQ(loop->run({.until = timeAfter(5)}), EventLoop::End::timedOut);
  auto source = std::make_shared<CountingSource>();
  loop->addSource(source);
  source->signals = 2;
  EXPECT_EQ(loop->run({.until = timeAfter(5), .endAfterSource = true}), EventLoop::End::servedSource);
  source->work = [&] { loop->stop(); };
  source->signals = 1;
  EXPECT_EQ(loop->run({}), EventLoop::End::stopped);
  EXPECT_EQ(source->served, 3);
  // A source that is signalled while it works has its next turn, also when the work ran the loop.
  source->work = [&] {
    // The inner run has a mode, so runsIn() keeps the source out of it and it times out. The outer
    // run then serves the fifth signal.
    if (source->served == 4) source->signals = 1, loop->run({.mode = &mode, .until = timeAfter(0.1)});
  };
  source->signals = 1;
  EXPECT_EQ(loop->run({.until = timeAfter(1)}), EventLoop::End::timedOut);
  EXPECT_EQ(source->served, 5);
  EXPECT_TRUE(loop->removeSource(source.get()));
}

// Signals from other threads to a loop that runs, waits or has not begun are all served.
TEST(EventLoopThreads, LosesNoSignalAndNoTimer) {
  std::shared_ptr<EventLoop> loop;
  Semaphore isThere;
  auto source = std::make_shared<CountingSource>();
  std::thread runner([&] {
    loop = EventLoop::current();
    loop->addSource(source);
    isThere.signal();
    EXPECT_EQ(loop->run({}), EventLoop::End::stopped);
  });
  isThere.wait();
  constexpr int signals = 2000;
  Semaphore served;
  // This is set before the first signal. perform() reads work only after it has taken one, so the
  // atomic count orders the write before the read.
  source->work = [&] { served.signal(); };
  for (int i = 0; i < signals; ++i) {
    ++source->signals;
    loop->wake();
    if (i % 3 == 0) served.wait();
  }
  Semaphore fired;
  InstallEventLoopTimer(
      loop.get(), 0, 0, [](auto, void* data) { static_cast<Semaphore*>(data)->signal(); }, &fired, nullptr);
  fired.wait();
  loop->stop();
  runner.join();
  EXPECT_EQ(source->served, signals);
  // The thread has ended and the test drops its reference, so this address names a loop that is
  // gone and must be refused.
  const EventLoopRef gone = loop.get();
  loop.reset();
  EXPECT_EQ(InstallEventLoopTimer(gone, 0, 0, note, nullptr, nullptr), paramErr);
}

TEST(EventLoopThreads, AnEndlessRunIsWokenWhenTheClockPassesItsTimer) {
  StoppedClock clock;
  Semaphore installed, fired;
  std::thread runner([&] {
    const auto loop = EventLoop::current();
    InstallEventLoopTimer(
        loop.get(), 10, 0,
        [](auto, void* data) {
          static_cast<Semaphore*>(data)->signal();
          EventLoop::current()->stop();
        },
        &fired, nullptr);
    installed.signal();
    loop->run({});
  });
  installed.wait();
  // At 9 the timer set for 10 must stay silent. The step to 10 has to wake the runner, or
  // fired.wait() would hang.
  clock.advance(9);
  EXPECT_FALSE(fired.wait(0));
  clock.advance(1);
  fired.wait();
  runner.join();
}
