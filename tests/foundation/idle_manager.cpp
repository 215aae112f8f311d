/*
 * Follows the next idle time of a manager up through its parents to the top manager of the thread,
 * and checks that callbacks hear when that time moves closer. The fixture builds a chain of three,
 * media below movie below top, under a clock that moves only when a test advances it. Tests set
 * times at the lower two and read what arrives above. Callbacks belong to the thread and outlast a
 * test, so whoever installs them has to remove them.
 */
#include "foundation/idle_manager.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <thread>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "movie/time_base.h"

namespace {

class IdleManagers : public testing::Test {
 protected:
  IdleManagers() {
    top = AssureThreadTopLevelIdleManagerExists(&MoviesGetPerThreadStorage()->idle);
    movie = KMIdleManagerOpen_priv();
    media = KMIdleManagerOpen_priv();
    EXPECT_EQ(KMIdleManagerSetParent_priv(media, movie), 0);
    EXPECT_EQ(AttachIdleManagerToCurrentThread(movie), 0);
  }
  ~IdleManagers() override {
    // The child is closed before its parent.
    KMIdleManagerClose_priv(media);
    KMIdleManagerClose_priv(movie);
  }

  static void set(KMIdleManager manager, wide value, TimeScale scale = 1000) {
    TimeBase clock = nullptr;
    EXPECT_EQ(KMGetWallClockTimeBase_priv(&clock), noErr);
    const TimeRecord time{value, scale, clock};
    EXPECT_EQ(KMIdleManagerSetNextIdleTime_priv(manager, &time), 0);
  }
  // Gives the value alone. The times read here come in thousandths of a second, whatever scale
  // they were set in.
  static wide next(KMIdleManager manager) {
    TimeRecord time{};
    EXPECT_EQ(KMIdleManagerGetNextIdleTime_priv(manager, &time), 0);
    return time.value;
  }

  // As a member it exists before the constructor's body opens the managers and is destroyed after
  // they are closed.
  StoppedClock clock;
  KMIdleManager top = nullptr, movie = nullptr, media = nullptr;
};

// Outside the test because the callback is a plain function and cannot capture.
std::vector<std::int32_t> sooner;

}  // namespace

TEST_F(IdleManagers, AParentIsWantedWhenAChildIs) {
  set(movie, 5000000);
  set(media, 3000000);
  // The earlier of the manager's own time and its child's counts.
  EXPECT_EQ(next(movie), 3000000);
  EXPECT_EQ(next(top), 3000000);
  set(media, 3000000, 2000);
  // 3000000 at 2000 per second are 1500 seconds, or 1500000 thousandths.
  EXPECT_EQ(next(top), 1500000) << "the same number in another scale";
  KMIdleManagerSetNextIdleTimeNever_priv(media);
  // The movie's own time was kept beside the child's and counts again.
  EXPECT_EQ(next(top), 5000000);

  constexpr auto hear = [](TimeValue duration, std::uint32_t, Word) { sooner.push_back(duration); };
  TaskSoonerCallbacks& callbacks = MoviesGetPerThreadStorage()->idle.taskSooner;
  EXPECT_EQ(callbacks.install({hear, 0, 600, 0}), noErr);
  // Now nothing is due, so the next time that is set is news.
  KMIdleManagerSetNextIdleTimeNever_priv(movie);
  TimeRecord now{};
  GetTimeBaseTime_priv(now.base, 1000, &now);
  set(media, now.value + 500);
  // The callback asked for a scale of 600: half a second, 500 of 1000, is 300.
  EXPECT_EQ(sooner, std::vector<std::int32_t>{300});
  set(media, now.value + 600);
  EXPECT_EQ(sooner.size(), 1u) << "later is no news";
  callbacks.uninstallAll();
}

// As two threads of a client do that both hold its own lock while they call the library.
TEST_F(IdleManagers, WhoHearsOfThemMayWaitForAnotherThread) {
  TaskSoonerCallbacks& callbacks = MoviesGetPerThreadStorage()->idle.taskSooner;
  // Static, so that the two lambdas can use them without a capture.
  static KMIdleManager served;
  static bool otherCameThrough;
  served = media;
  const auto letAnotherThreadCall = [](TimeValue, std::uint32_t, Word) {
    std::promise<void> done;
    std::future<void> isDone = done.get_future();
    std::thread other(
        [](std::promise<void> end) {
          // The storage is per thread, so this does not touch the callbacks of the waiting thread.
          EXPECT_EQ(MoviesGetPerThreadStorage()->idle.taskSooner.install(
                        {[](TimeValue, std::uint32_t, Word) {}, 1, 600, 0}),
                    noErr);
          // Changes the same manager whose change is being reported. If the library held a lock
          // during the callback, this would never return.
          KMIdleManagerSetNextIdleTimeNever_priv(served);
          end.set_value();
        },
        std::move(done));
    // The limit turns a deadlock into a failed test instead of a hang.
    otherCameThrough = isDone.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
    // A thread that is stuck cannot be joined, and destroying it without either call would end the
    // program.
    otherCameThrough ? other.join() : other.detach();
  };
  KMIdleManagerSetNextIdleTimeNever_priv(movie);
  KMIdleManagerSetNextIdleTimeNever_priv(media);
  EXPECT_EQ(callbacks.install({letAnotherThreadCall, 0, 600, 0}), noErr);
  KMIdleManagerSetNextIdleTimeNow_priv(media);
  EXPECT_TRUE(otherCameThrough);
  callbacks.uninstallAll();
}

TEST_F(IdleManagers, TimesCome) {
  bool needsOne = false;
  EXPECT_EQ(KMIdleManagerNeedsAnIdle_priv(nullptr, &needsOne), noErr);
  EXPECT_TRUE(needsOne);
  EXPECT_EQ(KMIdleManagerNeedsAnIdle_priv(media, &needsOne), noErr);
  EXPECT_TRUE(needsOne) << "a new manager wants service at once";
  // 30 of 600 are 0.05 seconds, which the 0.051 below just passes.
  EXPECT_EQ(KMIdleManagerSetNextIdleTimeDelta_priv(media, 30, 600), 0);
  EXPECT_EQ(KMIdleManagerNeedsAnIdle_priv(media, &needsOne), noErr);
  EXPECT_FALSE(needsOne);
  clock.advance(0.051);
  EXPECT_EQ(KMIdleManagerNeedsAnIdle_priv(media, &needsOne), noErr);
  EXPECT_TRUE(needsOne);
  EXPECT_EQ(KMIdleManagerSetNextIdleTimeDelta_priv(media, 30, 0), paramErr);
}

TEST_F(IdleManagers, FindAParentOrStay) {
  EXPECT_EQ(KMIdleManagerSetParent_priv(media, nullptr), paramErr);
  EXPECT_EQ(KMIdleManagerSetParent_priv(movie, movie), paramErr);
  // The media is already below the movie, so this would close a ring.
  EXPECT_EQ(KMIdleManagerSetParent_priv(movie, media), paramErr) << "not below itself";
  set(movie, 7000000);
  set(media, 100);
  EXPECT_EQ(next(top), 100) << "all are still where they were";
  // Only the movie hangs directly on the thread.
  EXPECT_EQ(DetachIdleManagerFromCurrentThread(media), paramErr);
  EXPECT_EQ(DetachIdleManagerFromCurrentThread(movie), 0);
  // Neither of the two times below reaches the top any more.
  EXPECT_GT(next(top), 7000000);
}
