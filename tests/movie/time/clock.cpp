// The clock that drives time bases unless they are told otherwise.
#include <gtest/gtest.h>

#include <memory>
#include <string_view>
#include <vector>

#include "components/shared/sound_clock.h"
#include "foundation/movies_error.h"
#include "host/components.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"
#include "kinemo/calls/clock.h"
#include "kinemo/calls/standard.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "movie/time_base.h"
#include "tests/support/around_component.h"

namespace {

// Runs callbacks of time bases against a host clock that moves just when a test advances it, and
// checks at which millisecond they fire. Watch arms a callback on a time base, counts its calls
// and lets the test wait for one. The fixture holds the time base under test and a second one that
// runs on undisturbed; a marker callback on the second tells when the first has had its chance.
// The last two tests let host time move on inside the library's calls of the clock component.
constexpr Fixed normalSpeed = 0x10000;

// A callback that runs on the clock's own thread.
class Watch {
 public:
  // The members are initialized before this body runs, so a callback that comes while arm() is
  // still at work finds the semaphore and the counter ready.
  Watch(TimeBase base, int event, int which, TimeValue milliseconds) : which_(which), time_(milliseconds) {
    callBack_ = NewCallBack(base, static_cast<std::int16_t>(event | callBackAtOnce));
    arm();
  }
  // The body runs before the members are destroyed, so the callback is disposed of while fired_
  // and count_ still exist.
  ~Watch() { DisposeCallBack(callBack_); }

  // The scale of 1000 makes time_ milliseconds. The callback gets this object's address as its
  // reference, so a Watch must not move while it is armed. Tests call this again after a firing to
  // wait for the same time once more.
  void arm() { EXPECT_EQ(CallMeWhen(callBack_, fire, this, which_, time_, 1000), 0); }
  // Takes one signal. A firing that came before the wait is not lost, and a firing that does not
  // come blocks the test here.
  void wait() { fired_.wait(); }
  int count() const { return count_; }

 private:
  // Counts before it signals, so whoever returns from wait() finds the new count.
  static void fire(KMCallBack, Word self) {
    auto* watch = self.to<Watch*>();
    ++watch->count_;
    watch->fired_.signal();
  }

  int which_;
  TimeValue time_;
  KMCallBack callBack_;
  Semaphore fired_;
  std::atomic<int> count_{0};
};

class Clock : public testing::Test {
 protected:
  // The second time base runs from the start, while the one under test stands still until a test
  // sets its rate.
  Clock() : base(NewTimeBase()), other(NewTimeBase()) { SetTimeBaseRate(other, normalSpeed); }
  ~Clock() override {
    DisposeTimeBase(base);
    DisposeTimeBase(other);
  }

  // Moves the clock on, and returns when all callbacks that were due until then have run.
  void advance(int milliseconds) {
    // The marker is armed before the clock moves, for the moment the clock is about to reach. It
    // sits on the other time base because a test may stop, turn or set the first one at will, and
    // the marker would then not come.
    Watch last(other, callBackAtTime, callBackForward, GetTimeBaseTime(other, 1000, nullptr) + milliseconds);
    clock.advance(milliseconds / 1000.0);
    last.wait();
  }

  // Pins the firing to one millisecond: for 500 it advances 499 and expects no call, then 1 more
  // and expects exactly one. For 1 the first advance would be 0 and is left out. The wait also
  // uses up the signal, so the same Watch can be checked again.
  void expectFiredAfter(Watch& watch, int milliseconds) {
    const int before = watch.count();
    if (milliseconds > 1) advance(milliseconds - 1);
    EXPECT_EQ(watch.count(), before);
    advance(1);
    watch.wait();
    EXPECT_EQ(watch.count(), before + 1);
  }

  // Both ends are in milliseconds, like the times that Watch takes.
  void setRange(TimeValue start, TimeValue stop) {
    const TimeRecord first{start, 1000, nullptr}, last{stop, 1000, nullptr};
    SetTimeBaseStartTime(base, &first);
    SetTimeBaseStopTime(base, &last);
  }

  // Declared before the time bases, so that it is in place when they are made and outlives their
  // disposal.
  StoppedClock clock;
  TimeBase base, other;
};

}  // namespace

// Start 0, stop 1000; after how many milliseconds it fires, or never.
TEST_F(Clock, CallsWhenATimeIsReached) {
  constexpr int never = -1;
  // Loops from 600 to 500 take 400 to the end and 500 from the start, 900 in all. Turning round at
  // 1000, the time base comes back to 500 after the same 900, but passes it forward only after 400
  // + 1000 + 500 = 1900. From 900 at rate -2 it reads 500 after 200 ms, yet the callback is
  // expected one millisecond later, at 201.
  constexpr struct {
    int flags, time, event, which, at;
    double rate;
    int after;
  } cases[] = {
      {0, 0, callBackAtTime, callBackForward, 500, 1, 500},
      {0, 0, callBackAtTime, callBackForward, 500, 0.5, 1000},
      {0, 900, callBackAtTime, callBackBackward, 500, -2, 201},
      {0, 600, callBackAtTime, callBackForward, 500, 1, never},
      {0, 500, callBackAtTime, callBackForward, 500, 1, 0},
      {0, 0, callBackAtTime, callBackBackward, 500, 1, never},
      {0, 0, callBackAtTime, callBackForward, 1500, 1, never},
      {timeBaseLoops, 600, callBackAtTime, callBackForward, 500, 1, 900},
      {timeBaseLoops, 400, callBackAtTime, callBackBackward, 500, -1, 900},
      {timeBaseTurnsRound, 600, callBackAtTime, callBackBackward, 500, 1, 900},
      {timeBaseTurnsRound, 600, callBackAtTime, callBackForward, 500, 1, 1900},
      {timeBaseTurnsRound, 600, callBackAtTime, callBackForward | callBackBackward, 700, 1, 100},
      {0, 400, callBackAtExtremes, callBackAtStop, 0, 1, 600},
      {timeBaseLoops, 400, callBackAtExtremes, callBackAtStop, 0, 1, 600},
      {0, 400, callBackAtExtremes, callBackAtStart, 0, -1, 400},
      {0, 400, callBackAtExtremes, callBackAtStart, 0, 1, never},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "event " << c.event << ", flags " << c.flags << ", from " << c.time
                                    << " to " << c.at << " at " << c.rate);
    // The rows share one time base, so it is halted first: flags, range and value are then
    // exchanged at rest, and the callback is armed before the row's rate sets it going.
    SetTimeBaseRate(base, 0);
    SetTimeBaseFlags(base, c.flags);
    setRange(0, 1000);
    SetTimeBaseValue(base, c.time, 1000);
    Watch watch(base, c.event, c.which, c.at);
    SetTimeBaseRate(base, static_cast<Fixed>(c.rate * normalSpeed));
    if (c.after > 0) {
      expectFiredAfter(watch, c.after);
    } else if (c.after == 0) {
      // There is no wait and no advance here, so the call must have come by the time the rate was
      // set.
      EXPECT_EQ(watch.count(), 1);
    } else {
      // Far longer than the slowest row that does fire, which needs 1900.
      advance(5000);
      EXPECT_EQ(watch.count(), 0);
    }
  }
}

TEST_F(Clock, WaitsForASlaveThatRestsUntilItsMasterComes) {
  const TimeBase master = NewTimeBase();
  SetTimeBaseMasterTimeBase(base, master, nullptr);
  setRange(0, 1000);
  SetTimeBaseRate(base, normalSpeed);
  // The value lies 300 before the start of the range. The master still rests, so nothing moves
  // until its rate is set below; then 300 ms lead up to the start and 500 more to the callback,
  // which makes 800.
  SetTimeBaseValue(base, -300, 1000);
  Watch watch(base, callBackAtTime, callBackForward, 500);
  SetTimeBaseRate(master, normalSpeed);
  expectFiredAfter(watch, 800);
  DisposeTimeBase(master);
}

TEST_F(Clock, LooksAgainWhenTheTimeBaseChanges) {
  SetTimeBaseRate(base, normalSpeed);
  Watch watch(base, callBackAtTime, callBackForward, 1000);
  advance(500);
  // Of the 1000 to go, 500 are left, and at double speed they take 250 ms.
  SetTimeBaseRate(base, 2 * normalSpeed);
  expectFiredAfter(watch, 250);

  watch.arm();  // at 1000, which is now
  // A change of rate exactly at the armed time must not count as reaching it, so the callback
  // stays armed while the time base runs on to 1500.
  SetTimeBaseRate(base, normalSpeed);
  advance(500);
  EXPECT_EQ(watch.count(), 1) << "it is past";
  // Set back to 800, the time base comes to 1000 a second time, and the callback that is still
  // armed fires after 200 ms.
  SetTimeBaseValue(base, 800, 1000);
  expectFiredAfter(watch, 200);
  SetTimeBaseValue(base, 0, 1000);
  watch.arm();
  // A jump that lands on the armed time counts as reaching it, without the clock moving at all.
  SetTimeBaseValue(base, 1000, 1000);
  watch.wait();  // no longer than this: it jumped there

  SetTimeBaseValue(base, 0, 1000);
  watch.arm();
  const TimeBase master = NewTimeBase();
  // The time base keeps its own rate but now rests with its master. At half speed 1000 ms bring it
  // to 500, and the remaining 500 take as long again at full speed.
  SetTimeBaseMasterTimeBase(base, master, nullptr);
  SetTimeBaseRate(master, normalSpeed / 2);
  advance(1000);
  SetTimeBaseRate(master, normalSpeed);
  expectFiredAfter(watch, 500);
  DisposeTimeBase(master);
}

TEST_F(Clock, NeverReachesAnEndThatIsNotSet) {
  Watch start(base, callBackAtExtremes, callBackAtStart, 0),
      stop(base, callBackAtExtremes, callBackAtStop, 0);
  // With no start or stop set, the time base runs through -5000, 0, 2500 and -7500. It passes 0,
  // the time given to both callbacks, and this must not be taken for an end.
  for (const Fixed rate : {-normalSpeed, normalSpeed, normalSpeed / 2, -2 * normalSpeed}) {
    SetTimeBaseRate(base, rate);
    advance(5000);
  }
  EXPECT_EQ(start.count() + stop.count(), 0);
}

TEST_F(Clock, RefusesWhatItDoesNotKnow) {
  EXPECT_EQ(NewCallBack(base, 7), nullptr);
  const KMCallBack callBack = NewCallBack(base, callBackAtTime);
  const auto procedure = [](KMCallBack, Word) {};
  EXPECT_EQ(CallMeWhen(callBack, procedure, 0, 0, 100, 600), paramErr) << "in no direction";
  EXPECT_EQ(CallMeWhen(callBack, procedure, 0, callBackForward, 100, 0), paramErr) << "without a scale";
  // This one stays armed, so the clock has a callback to look after when the rate is set at the
  // end of the test.
  EXPECT_EQ(CallMeWhen(callBack, procedure, 0, callBackForward, 100, 600), 0);

  // The fives show whether the call really writes its results. The scale of 600 goes in with the
  // records and has to come back unchanged.
  TimeRecord shortest{5, 600, nullptr}, longest{5, 600, nullptr};
  EXPECT_EQ(ClockGetRateChangeConstraints(GetTimeBaseMasterClock(base), &shortest, &longest), 0);
  EXPECT_EQ(shortest, (TimeRecord{0, 600, nullptr}));
  EXPECT_EQ(longest, (TimeRecord{0, 600, nullptr}));

  // Plants an error that must still be there after the rate has changed.
  RSetMoviesError_priv(-77);
  SetTimeBaseRate_priv(base, normalSpeed);
  EXPECT_EQ(GetMoviesError(), -77) << "the clock's own calls of the library do not clear the error";
}

// Who arms a callback again for the same time was called twice when that came too early.
TEST_F(Clock, WaitsForASoundDeviceThatIsSlower) {
  static SoundClock sound;
  const ComponentInstance clockOfSound = OpenDefaultComponent('clok', 'micr');
  const Word reference(&sound);
  // The property's data is a Word that holds the address of the SoundClock, so the size passed is
  // that of the Word.
  ASSERT_EQ(KMSetComponentProperty(clockOfSound, 'clok', 'soun', sizeof reference, &reference), noErr);
  SetTimeBaseMasterClock(base, clockOfSound, nullptr);
  SetTimeBaseRate(base, normalSpeed);
  {
    Watch watch(base, callBackAtTime, callBackForward, 100);
    advance(50);
    // The callback has 50 ms left. With the device 5000 behind it comes 5 ms later, after 55, and
    // still just once.
    sound.ahead = -5000;
    expectFiredAfter(watch, 55);
  }
  // The time base lets go of the sound clock before that is closed. The inner block has already
  // disposed of the callback that was armed on it.
  SetTimeBaseMasterClock(base, nullptr, nullptr);
  CloseComponent(clockOfSound);
}

// The clock's thread may not have come to it yet, or just be about to call it.
TEST_F(Clock, CallsWhatIsDueWhenItIsExchanged) {
  SetTimeBaseRate(base, normalSpeed);
  const ComponentDescription clocks{'clok', 'micr', 0, 0, 0};
  for (int round = 1; round <= 50; ++round) {
    Watch watch(base, callBackAtTime, callBackForward, 10 * round);
    // Moves the host clock directly. The fixture's advance() would wait for a marker and so give
    // the clock's thread time to finish, and the exchange would no longer meet a callback that is
    // just due.
    clock.advance(0.01);
    SetTimeBaseMasterClock(base, FindNextComponent(nullptr, &clocks), nullptr);
    KMDoCallBacks();
    watch.wait();
    // Being called both by the old clock and at the exchange would make 2. The time base runs on
    // through the rounds, so in round 3 it goes from 20 to 30 and the callback waits for 30.
    EXPECT_EQ(watch.count(), 1);
  }
}

// The frame clock is set by hand, and leaves what is due to its thread.
TEST_F(Clock, CallsWhatIsDueWhenTheFrameClockIsExchanged) {
  const ComponentDescription clocks{'clok', 'icm ', 0, 0, 0};
  const ComponentInstance frames = OpenComponent(FindNextComponent(nullptr, &clocks));
  SetTimeBaseRate(base, normalSpeed);
  for (int round = 1; round <= 50; ++round) {
    // The host clock stands still in this test, so time passes just by setting the frame clock
    // from 0 to 10. Each round starts again at 0, on both the frame clock and the time base.
    TimeRecord time{0, 1000, nullptr};
    KMCodecClockSetTime(frames, &time);
    SetTimeBaseMasterClock(base, frames, nullptr);
    SetTimeBaseValue(base, 0, 1000);
    Watch watch(base, callBackAtTime, callBackForward, 10);
    time.value = 10;
    KMCodecClockSetTime(frames, &time);
    // The callback for 10 is due by now, and the exchange must neither lose it nor have it called
    // twice.
    SetTimeBaseMasterClock(base, nullptr, nullptr);
    watch.wait();
    EXPECT_EQ(watch.count(), 1);
  }
  CloseComponent(frames);
}

// On a busy machine time goes on while one callback after the other hears of a change.
TEST(SlowClock, MissesNothingThatIsPassedMeanwhile) {
  // Static, so that the lambda below can reach the clock without a capture.
  static StoppedClock* host = nullptr;
  StoppedClock clock;
  host = &clock;
  // Whatever the library asks of this clock component costs a millisecond of host time.
  const AroundComponent<'clok'> slow('micr', [] { host->advance(0.001); });
  const struct {
    const char* what;
    void (*prepare)(TimeBase base, TimeBase master);
    void (*change)(TimeBase base, TimeBase master);
  } cases[] = {
      {"start", [](TimeBase, TimeBase) {},
       [](TimeBase base, TimeBase) { SetTimeBaseRate(base, normalSpeed); }},
      {"jump", [](TimeBase base, TimeBase) { SetTimeBaseRate(base, normalSpeed); },
       [](TimeBase base, TimeBase) { SetTimeBaseValue(base, 60000, 1000); }},
      {"start of the master",
       [](TimeBase base, TimeBase master) {
         SetTimeBaseMasterTimeBase(base, master, nullptr);
         SetTimeBaseRate(base, normalSpeed);
       },
       [](TimeBase, TimeBase master) { SetTimeBaseRate(master, normalSpeed); }},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    const TimeBase base = NewTimeBase(), master = NewTimeBase();
    const TimeRecord stop{60100, 1000, nullptr};
    SetTimeBaseStopTime(base, &stop);
    // A jump starts at 0, far from the watched times, because its time base already runs while the
    // callbacks are armed and each arming may cost time. The comparison goes through string_view,
    // as comparing the pointers would not compare the text.
    SetTimeBaseValue(base, std::string_view(one.what) == "jump" ? 0 : 60000, 1000);
    one.prepare(base, master);
    std::vector<std::unique_ptr<Watch>> watches;
    // Ten callbacks at 60003, 60006 and so on up to 60030, and below one for the stop at 60100. If
    // telling them of the change takes 10 ms, the first three times have passed before the last
    // callback has heard of it.
    for (int i = 1; i <= 10; ++i)
      watches.push_back(std::make_unique<Watch>(base, callBackAtTime, callBackForward, 60000 + 3 * i));
    watches.push_back(std::make_unique<Watch>(base, callBackAtExtremes, callBackAtStop, 0));
    one.change(base, master);
    // The marker sits on the master, which has to run in the other cases too, or the wait below
    // would not end.
    SetTimeBaseRate(master, normalSpeed);
    Watch last(master, callBackAtTime, callBackForward, GetTimeBaseTime(master, 1000, nullptr) + 1000);
    // Two seconds take the time base past its stop and the master past the marker.
    clock.advance(2);
    last.wait();
    for (std::size_t i = 0; i < watches.size(); ++i) EXPECT_EQ(watches[i]->count(), 1) << i;
    // The callbacks go before the time base they were made for.
    watches.clear();
    DisposeTimeBase(base);
  }
}

// The same when it stands still for a moment only, at any one of the steps in which the clock looks at a time base.
TEST(SlowClock, MissesNothingBetweenTwoLooks) {
  static StoppedClock* host = nullptr;
  static int calls = 0, slowCall = 0;
  StoppedClock clock;
  host = &clock;
  const AroundComponent<'clok'> slow('micr', [] {
    // One chosen call costs 2 ms, enough to leap from 1000 over the callback at 1001. As calls is
    // raised before it is compared, a slowCall of 0 matches none.
    if (++calls == slowCall) host->advance(0.002);
  });
  constexpr int now = 1000;  // and the callbacks wait for the next millisecond
  static const auto setStop = [](TimeBase base, TimeValue milliseconds) {
    const TimeRecord stop{milliseconds, 1000, nullptr};
    SetTimeBaseStopTime(base, &stop);
  };
  static const auto loop = [](TimeBase base, TimeValue milliseconds) {
    const TimeRecord zero{0, 1000, nullptr};
    SetTimeBaseStartTime(base, &zero);
    setStop(base, milliseconds);
    SetTimeBaseFlags(base, timeBaseLoops);
  };
  static const auto start = [](TimeBase base, TimeBase) { SetTimeBaseRate(base, normalSpeed); };
  static const auto startMaster = [](TimeBase, TimeBase master) { SetTimeBaseRate(master, normalSpeed); };
  static const auto follow = [](TimeBase base, TimeBase master) {
    SetTimeBaseMasterTimeBase(base, master, nullptr);
    SetTimeBaseRate(base, normalSpeed);
  };
  // prepare runs before the callback is armed, change while it is armed. With atEnd set, the
  // callback waits for the stop time, which these rows put at 1001 as well.
  const struct {
    const char* what;
    void (*prepare)(TimeBase base, TimeBase master);
    void (*change)(TimeBase base, TimeBase master);
    bool atEnd = false;
  } cases[] = {
      {"start", [](TimeBase, TimeBase) {}, start},
      {"start at half speed", [](TimeBase base, TimeBase) { SetTimeBaseRate(base, normalSpeed / 2); }, start},
      {"start and stop", [](TimeBase, TimeBase) {},
       [](TimeBase base, TimeBase master) {
         start(base, master);
         SetTimeBaseRate(base, 0);
       }},
      {"start in a loop", [](TimeBase base, TimeBase) { loop(base, now + 100); }, start},
      {"start before the end of a loop", [](TimeBase base, TimeBase) { loop(base, now + 1); }, start, true},
      {"another stop time", start, [](TimeBase base, TimeBase) { setStop(base, 60000); }},
      {"a stop time just ahead", start, [](TimeBase base, TimeBase) { setStop(base, now + 1); }, true},
      {"start of the master", follow, startMaster},
      {"start of a master that comes just as far",
       [](TimeBase base, TimeBase master) {
         setStop(master, 1);
         follow(base, master);
       },
       startMaster},
      {"another master",
       [](TimeBase base, TimeBase master) {
         start(base, master);
         startMaster(base, master);
       },
       follow},
  };
  for (const auto& one : cases) {
    // The number of steps is not known beforehand. The first round delays call 1 and counts how
    // many calls the change makes, and the loop then goes on until each of them has been the slow
    // one.
    for (int step = 1, steps = 1; step <= steps; ++step) {
      SCOPED_TRACE(testing::Message() << one.what << ", step " << step);
      const TimeBase base = NewTimeBase(), master = NewTimeBase(), other = NewTimeBase();
      SetTimeBaseValue(base, now, 1000);
      one.prepare(base, master);
      Watch watch(base, one.atEnd ? int{callBackAtExtremes} : int{callBackAtTime},
                  one.atEnd ? int{callBackAtStop} : int{callBackForward}, now + 1);
      // Set back right before the change, so that calls made by preparing and arming do not count
      // as steps.
      calls = 0;
      slowCall = step;
      one.change(base, master);
      steps = calls;
      // Started after the change, so the marker at 10 is independent of what the case did to the
      // other two time bases.
      SetTimeBaseRate(other, normalSpeed);
      Watch last(other, callBackAtTime, callBackForward, 10);
      clock.advance(0.01);
      last.wait();
      // Where it stopped before, one or the other may come first.
      const bool passed = GetTimeBaseRate(base) != 0 || GetTimeBaseTime(base, 1000, nullptr) > now;
      // If the time base still runs or reads more than 1000, exactly one call is required. If it
      // was halted at 1000, as can happen in the row that starts and stops, either outcome is
      // accepted.
      EXPECT_TRUE(watch.count() == 1 || !passed);
      for (const TimeBase each : {base, master, other}) DisposeTimeBase(each);
    }
  }
}
