/*
 * Tests the host's clock while it is stopped and after it runs again. A StoppedClock holds the
 * time for as long as it lives, and the tests move it by hand, so that readings can be compared
 * exactly. Nanoseconds, microseconds, ticks, dates and the limits of semaphores must follow the
 * same clock.
 */
#include "host/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "host/errors.h"
#include "host/semaphore.h"
#include "host/system/waiting.h"
#include "host/testing/clock.h"

// Delay and SleepMicroseconds move the stopped clock too: 1.5 seconds, 30 ticks of 1/60 second and
// 500,000 microseconds make 2.5 seconds, or 150 ticks.
TEST(Clock, AllReadingsFollowTheStoppedClock) {
  StoppedClock clock;
  clock.setDate(1'000'000'000.25);
  const std::uint64_t start = HostNanoseconds();
  const std::uint32_t ticks = TickCount();
  std::uint64_t before, after;
  Microseconds(&before);
  clock.advance(1.5);
  Delay(30);
  SleepMicroseconds(500'000);
  Microseconds(&after);
  EXPECT_EQ(HostNanoseconds() - start, 2'500'000'000u);
  EXPECT_EQ(after - before, 2'500'000u);
  EXPECT_EQ(TickCount() - ticks, 150u);
  EXPECT_EQ(WallClock(), 1'000'000'002.75);
}

TEST(Clock, ATickLaterTheCountHasGoneOn) {
  StoppedClock clock;
  // A tick is no whole number of nanoseconds, about 16,666,666.67. From the beginning of a tick, a
  // delay cut to whole nanoseconds would end just short of the next one, and the count would stand
  // still.
  moveStoppedClock((HostNanoseconds() / 1'000'000'000 + 1) * 1'000'000'000);  // where a tick begins
  const std::uint32_t ticks = TickCount();
  Delay(1);
  EXPECT_EQ(TickCount(), ticks + 1);
}

TEST(Clock, NeverGoesBackWhenItRunsAgain) {
  std::uint64_t stopped;
  {
    StoppedClock clock;
    clock.advance(3600);
    stopped = HostNanoseconds();
  }
  // The time that was skipped by hand must not be taken back when the StoppedClock goes. The upper
  // bound leaves 1000 seconds.
  EXPECT_GE(HostNanoseconds(), stopped);
  EXPECT_LT(HostNanoseconds(), stopped + 1'000'000'000'000);
}

TEST(Clock, DatesInTheUsersTimeZone) {
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  StoppedClock clock;
  std::uint32_t winter, summer, result;
  clock.setDate(1'073'001'600);  // 2 January 2004, 0:00
  GetDateTime(&winter);
  // GetDateTime counts local seconds from 1904, which is 2,082,844,800 seconds before 1970, and
  // winter time is one hour ahead.
  EXPECT_EQ(winter, 1'073'001'600u + 2'082'844'800u + 3600);
  EXPECT_EQ(ConvertLocalTimeToUTC(winter, &result), noErr);
  EXPECT_EQ(result, winter - 3600);
  // 182 days later it is July, when the same zone is two hours ahead.
  summer = winter + 182 * 86400;
  EXPECT_EQ(ConvertUTCToLocalTime(summer, &result), noErr);
  EXPECT_EQ(result, summer + 7200);
  // An hour before second 100 lies below zero, so the call fails and hands the time back
  // unchanged.
  EXPECT_EQ(ConvertLocalTimeToUTC(100, &result), paramErr);
  EXPECT_EQ(result, 100u);
}

TEST(SemaphoreThreads, SignalsAreKeptAndLimitsFollowTheClock) {
  StoppedClock clock;
  Semaphore semaphore(1), entered, left;
  EXPECT_TRUE(semaphore.wait(0));
  EXPECT_FALSE(semaphore.wait(0));
  bool first = false, second = true;
  std::thread waiter([&] {
    entered.signal();
    first = semaphore.wait(1000);
    left.signal();
    entered.signal();
    second = semaphore.wait(1000);
    left.signal();
  });
  entered.wait();
  // 0.9 seconds stay below the limit of one second, so the first wait succeeds, whether the signal
  // comes during it or is kept for it.
  clock.advance(0.9);
  semaphore.signal();
  left.wait();
  entered.wait();
  // Its limit lies at most this far away, whether it waits already or only begins to.
  while (!left.wait(0)) clock.advance(0.5);
  // Both results are plain variables written by the thread, so they are read after the join.
  waiter.join();
  EXPECT_TRUE(first);
  EXPECT_FALSE(second);
}
