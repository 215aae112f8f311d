/*
 * Checks the arithmetic of time records: changing their scale, adding and subtracting them, and
 * carrying a time from one time base to another. Conversions start from the present moment of both
 * time bases: the distance from now is scaled by their rates, through a shared master or clock
 * where there is one. The tests therefore set rates and move the clock first, and their expected
 * values follow from where each time base then stands.
 */
#include "kinemo/times.h"

#include "tests/movie/test_clock.h"

TEST(Times, ChangeTheirScale) {
  // Towards a finer scale, a remainder adds one to the truncated quotient: 1000/600 gives 2 and
  // -20/3 gives -5. Towards a coarser one it is rounded down: 600.6 gives 600 and -0.6 gives -1. A
  // source scale of 0 leaves the value alone, and a target scale of 0 counts as 1.
  constexpr struct {
    wide value;
    TimeScale from, to;
    wide expected;
  } cases[] = {
      {1, 600, 1000, 2},  {1001, 1000, 600, 600}, {5, 1, 600, 3000}, {-5, 3, 4, -5},      {-1, 600, 1, -1},
      {-7, 600, 600, -7}, {7, 0, 600, 7},         {900, 600, 0, 1},  {-1, 1000, 600, -1},
  };
  for (const auto& c : cases) {
    TimeRecord time{c.value, c.from, nullptr};
    ConvertTimeScale(&time, c.to);
    EXPECT_EQ(time, (TimeRecord{c.expected, c.to ? c.to : 1, nullptr}))
        << c.value << " from " << c.from << " to " << c.to;
  }
}

TEST(Times, AreAddedAndSubtracted) {
  TestClock clock;
  TestTimeBase a(clock), b(clock);
  const TimeRecord second{600, 600, b};
  TimeRecord time{500, 1000, a};
  // The result keeps the scale and base of the first record: 600/600 is one second, so 500 becomes
  // 1500 at scale 1000.
  AddTime(&time, &second);
  EXPECT_EQ(time, (TimeRecord{1500, 1000, a})) << "the time bases do not count";

  const TimeRecord half{300, 600, nullptr};
  SubtractTime(&time, &half);
  EXPECT_EQ(time, (TimeRecord{1000, 1000, a})) << "a point in time less a duration";
  const TimeRecord start{200, 1000, a};
  SubtractTime(&time, &start);
  EXPECT_EQ(time, (TimeRecord{800, 1000, nullptr})) << "the difference of two points in time is a duration";
}

TEST(Times, OfMastersAndSlaves) {
  TestClock clock;
  TestTimeBase master(clock), slave(clock), other(clock);
  SetTimeBaseMasterTimeBase(slave, master, nullptr);
  SetTimeBaseRate(master, normalSpeed);
  clock.advance(1);
  SetTimeBaseRate(slave, 2 * normalSpeed);  // slave = 2 * (master - 1000)
  clock.advance(1);
  ASSERT_EQ(timeOf(slave), 2000);

  const auto converted = [](wide value, TimeBase from, TimeBase to) {
    TimeRecord time{value, 1000, from};
    ConvertTime(&time, to);
    EXPECT_EQ(time.base, to ? to : from);
    return time.value;
  };
  // Slave time 500 is 250 of the master after 1000, where the slave was started.
  EXPECT_EQ(converted(500, slave, master), 1250);
  EXPECT_EQ(converted(1250, master, slave), 500);
  // Without a time base on one side, the value stays as it is.
  EXPECT_EQ(converted(500, slave, nullptr), 500);
  EXPECT_EQ(converted(500, nullptr, slave), 500);

  SetTimeBaseValue(other, 70, 0);
  SetTimeBaseRate(other, normalSpeed);
  EXPECT_EQ(converted(2000, slave, other), 70) << "through the clock that both have in common";
  // 170 is 100 after the present 70, and the slave runs twice as fast: 2000 + 200.
  EXPECT_EQ(converted(170, other, slave), 2200);
  SetTimeBaseRate(other, 0);
  EXPECT_EQ(converted(170, other, master), 2100) << "on a time base that stands still, 100 from now";

  TimeRecord time{2000, 1000, slave};
  ConvertTimeToClockTime(&time);
  EXPECT_EQ(time, (TimeRecord{clock.now(), 1000, nullptr}));
  time = {2300, 1000, slave};
  // The 300 still to come are taken over without regard to the rates, 2000 + 300. By the rates
  // they would be 150 on the master.
  ConvertTimeAtRate1(&time, master);
  EXPECT_EQ(time, (TimeRecord{2300, 1000, master}));
}

TEST(Times, OfDifferentClocks) {
  TestClock clock;
  TestTimeBase own(clock);
  TimeBase usual = NewTimeBase();
  SetTimeBaseRate(own, normalSpeed);
  SetTimeBaseRate(usual, 2 * normalSpeed);
  clock.advance(3);
  TimeRecord time{3500, 1000, own};  // in half a second
  ConvertTime(&time, usual);
  // Half a second from now is one second for the usual time base, which stands at 6 seconds and
  // counts in millionths.
  EXPECT_EQ(time, (TimeRecord{7000000, 1000000, usual}));
  SetTimeBaseRate(own, 0);
  time = {3500, 1000, own};
  ConvertTime(&time, usual);
  EXPECT_EQ(time, (TimeRecord{6500000, 1000000, usual})) << "nothing is divided by a rate of 0";
  DisposeTimeBase(usual);
}

TEST(Times, AreLimitedTo32Bits) {
  TestClock clock;
  TestTimeBase base(clock);
  // The returned value has 32 bits and its limits are uneven: 0x80000000 comes back as INT32_MIN,
  // 0x100000000 as INT32_MAX and -0x100000000 as 0. The record keeps the full value.
  constexpr struct {
    wide time;
    TimeValue expected;
  } cases[] = {{0x7FFFFFFF, INT32_MAX},
               {0x80000000, INT32_MIN},
               {0x100000000, INT32_MAX},
               {-0x100000000, 0},
               {-0x100000001, INT32_MIN}};
  for (const auto& c : cases) {
    const TimeRecord set{c.time, 1000, nullptr};
    SetTimeBaseTime(base, &set);
    TimeRecord time{};
    EXPECT_EQ(GetTimeBaseTime(base, 0, &time), c.expected);
    EXPECT_EQ(time, (TimeRecord{c.time, 1000, base}));
  }
}
