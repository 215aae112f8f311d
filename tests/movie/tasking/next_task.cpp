/*
 * Checks what the library answers when asked how long a program may wait before it serves its
 * movies, and whom it tells when that time moves closer. The tests set a movie's idle manager by
 * hand, mostly with a stopped clock, so that the durations come out exact. Durations are counted
 * in the scale that the caller gives. What the notified procedure hears gathers in one list for
 * the whole file, which has to be emptied between checks.
 */
#include "kinemo/next_task.h"

#include <chrono>
#include <future>
#include <utility>
#include <vector>

#include "foundation/thread_storage.h"
#include "host/testing/clock.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "tests/movie/test_handler.h"

namespace {

std::vector<TimeValue> heard;
void hear(TimeValue duration, std::uint32_t, Word) { heard.push_back(duration); }

// Starts at -1, which is no valid duration, to show whether the call has written one.
TimeValue timeUntilNextTask(TimeScale scale) {
  TimeValue duration = -1;
  EXPECT_EQ(KMGetTimeUntilNextTask(&duration, scale), noErr);
  return duration;
}

}  // namespace

TEST(NextTask, IsTheEarliestOfAllMovies) {
  StoppedClock clock;
  TimeValue duration = 0;
  EXPECT_EQ(KMGetTimeUntilNextTask(&duration, 600), noMoviesOnThread);
  const TestMovie movie(newMovieActive);
  EXPECT_EQ(KMGetTimeUntilNextTask(&duration, 0), paramErr);
  // A new movie is due at once.
  EXPECT_EQ(timeUntilNextTask(600), 0);
  const KMIdleManager manager = GetMovieIdleManager(movie);
  KMIdleManagerSetNextIdleTimeDelta(manager, 2, 1000);
  // The later setting replaces the earlier one, though that was sooner. Two seconds are 1200 units
  // of 600; after half a second 900 are left, and once the time is past the answer stays at 0.
  KMIdleManagerSetNextIdleTimeDelta(manager, 2000, 1000);
  EXPECT_EQ(timeUntilNextTask(600), 1200);
  clock.advance(0.5);
  EXPECT_EQ(timeUntilNextTask(600), 900);
  clock.advance(10);
  EXPECT_EQ(timeUntilNextTask(600), 0);
  KMIdleManagerSetNextIdleTimeNever(manager);
  // Never is the largest duration that fits, whatever the scale.
  EXPECT_EQ(timeUntilNextTask(1000000), 0x7FFFFFFF);
}

TEST(NextTask, IsToldWhenItComesSooner) {
  const StoppedClock clock;
  EXPECT_EQ(KMInstallNextTaskNeededSoonerCallback(hear, 600, 0, 0), noMoviesOnThread);
  const TestMovie movie(newMovieActive);
  const KMIdleManager manager = GetMovieIdleManager(movie);
  KMIdleManagerSetNextIdleTimeDelta(manager, 5000, 1000);
  EXPECT_EQ(KMInstallNextTaskNeededSoonerCallback(hear, 0, 0, 0), paramErr);
  EXPECT_EQ(KMInstallNextTaskNeededSoonerCallback(hear, 600, 0, 1), noErr);
  // Procedure and reference together name an entry, so this one takes the place of the one before.
  // A second is then heard once, as 100, and not as 600 too.
  EXPECT_EQ(KMInstallNextTaskNeededSoonerCallback(hear, 100, 0, 1), noErr) << "the same with another scale";
  KMIdleManagerSetNextIdleTimeDelta(manager, 1000, 1000);
  EXPECT_EQ(heard, std::vector<TimeValue>{100});

  // With the entry of reference 1 there are now 33. Taking away an unknown one is no error, and
  // after the first 32 have gone the last must still be told.
  for (int i = 2; i <= 33; ++i) {
    EXPECT_EQ(KMInstallNextTaskNeededSoonerCallback(hear, i, 0, i), noErr);
  }
  EXPECT_EQ(KMUninstallNextTaskNeededSoonerCallback(hear, 99), noErr);
  for (int i = 1; i <= 32; ++i) EXPECT_EQ(KMUninstallNextTaskNeededSoonerCallback(hear, i), noErr);
  heard.clear();
  KMIdleManagerSetNextIdleTimeNow(manager);
  EXPECT_EQ(heard, std::vector<TimeValue>{0});
}

// The program may have freed what the procedure uses, and entered once more.
TEST(NextTask, IsToldToNobodyWhoHasLeftTheLibrary) {
  heard.clear();
  for (const bool isFirst : {true, false}) {
    const TestMovie movie(newMovieActive);
    if (isFirst) KMInstallNextTaskNeededSoonerCallback(hear, 600, 0, 0);
    // Only a time that moves closer is told, so it is put off first.
    KMIdleManagerSetNextIdleTimeNever(GetMovieIdleManager(movie));
    KMIdleManagerSetNextIdleTimeNow(GetMovieIdleManager(movie));
    // Empties the list for the second round, in which nothing is installed and nothing may be
    // heard.
    EXPECT_EQ(std::exchange(heard, {}).empty(), !isFirst);
  }
}

// The procedure may wait for another thread of the program, and that may just cancel the callback that has fired.
TEST(NextTask, IsToldUnderNoCallBacksLock) {
  const TestMovie movie(newMovieActive);
  const TimeBase base = NewTimeBase();
  // Static, because procedures without captures have to reach them.
  static KMCallBack callBack = nullptr;
  static bool isFree = false;
  callBack = NewCallBack(base, callBackAtTimeJump);
  CallMeWhen(
      callBack, [](KMCallBack, Word) {}, 0, 0, 0, 0);
  MoviesTask(movie, 0);
  KMIdleManagerSetNextIdleTimeNever(GetMovieIdleManager(movie));
  const auto cancelElsewhere = [](TimeValue, std::uint32_t, Word) {
    static std::future<void> cancelled;
    // Later calls return here, so the callback is cancelled just once.
    if (cancelled.valid()) return;
    cancelled = std::async(std::launch::async, [] { CancelCallBack(callBack); });
    // If the lock were held, the other thread could not finish while this one waits for it; five
    // seconds turn that into a failure. The future is static because its destructor would wait
    // without a limit.
    isFree = cancelled.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
  };
  KMInstallNextTaskNeededSoonerCallback(cancelElsewhere, 600, 0, 0);
  // The jump fires the callback, and that makes the movie due sooner.
  SetTimeBaseValue(base, 100, 600);
  EXPECT_TRUE(isFree);
  DisposeTimeBase(base);
}
