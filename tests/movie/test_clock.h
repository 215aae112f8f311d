// A clock that follows the host's stopped one, lets changes of rate wait, and writes down what it is told.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "host/clock.h"
#include "host/components.h"
#include "host/testing/clock.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"

class TestClock {
 public:
  TestClock();
  ~TestClock();

  void advance(double seconds) { host.advance(seconds); }
  wide now() const;
  // What was told since the last call, one word each: "rate2" is a change of rate, told to a callback of
  // event 2.
  std::string told();

  StoppedClock host;
  Component component = nullptr;
  TimeScale scale = 1000;
  wide grid = 0;                    // changes of rate wait for a multiple of it; 0: it cannot schedule them
  Fixed rate = 0;                   // 0: it has none
  wide stuckAt = -1;                // it stands still there
  bool firesLate = false;           // its thread is just firing each callback that it gives up
  std::function<void()> whenFreed;  // called once, when the next record of a callback is free
  int readings = 0;
  std::vector<std::string> log;
  std::vector<TimeBase> timeBases;  // as told last, one for each call
};

// A time base on the test's clock.
class TestTimeBase {
 public:
  explicit TestTimeBase(TestClock& clock) : base(NewTimeBase()) {
    SetTimeBaseMasterClock(base, clock.component, nullptr);
  }
  ~TestTimeBase() { DisposeTimeBase(base); }
  TestTimeBase(const TestTimeBase&) = delete;
  TestTimeBase& operator=(const TestTimeBase&) = delete;
  operator TimeBase() const { return base; }

  TimeBase base;
};

constexpr Fixed normalSpeed = 0x10000;

inline TimeValue timeOf(TimeBase base, TimeScale scale = 0) { return GetTimeBaseTime(base, scale, nullptr); }
