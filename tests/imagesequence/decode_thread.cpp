/*
 * Checks that installed decode tasks run on another thread in their order, one after the other,
 * and that a task still runs after the clock has jumped ahead.
 */
#include <gtest/gtest.h>

#include <string>

#include "host/errors.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"
#include "kinemo/decode_tasks.h"

namespace {

std::string order;
Semaphore mayGoOn, isDone;

}  // namespace

TEST(DecodeThreads, TakeTasksInTheirOrder) {
  ICMVideoDecodeTask first{nullptr, [](Word) { mayGoOn.wait(), order += '1'; }, nullptr};
  ICMVideoDecodeTask second{nullptr, [](Word) { order += '2'; }, nullptr};
  ICMVideoDecodeTask third{nullptr, [](Word done) { order += '3', done.to<Semaphore*>()->signal(); },
                           &isDone};
  EXPECT_EQ(ICMInstallVideoDecodeTask(nullptr), paramErr);
  for (ICMVideoDecodeTask* task : {&first, &second, &third, &second})
    EXPECT_EQ(ICMInstallVideoDecodeTask(task), noErr);
  // The first task still waits for mayGoOn, so the second cannot have begun. One removal is enough
  // although it was installed twice, and the next finds nothing.
  EXPECT_EQ(ICMUninstallVideoDecodeTask(&second), noErr);
  EXPECT_EQ(ICMUninstallVideoDecodeTask(&second), queueErr);
  mayGoOn.signal();
  ASSERT_TRUE(isDone.wait(5000));
  EXPECT_EQ(order, "13");
}

TEST(DecodeThreads, ComeBackAfterALongPause) {
  StoppedClock clock;
  ICMVideoDecodeTask task{nullptr, [](Word) { isDone.signal(); }, nullptr};
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(ICMInstallVideoDecodeTask(&task), noErr);
    ASSERT_TRUE(isDone.wait(5000));
    clock.advance(61);
  }
}
