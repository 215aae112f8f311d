/*
 * Tests the network thread and the streaming timers with callbacks that record their calls. The
 * network thread calls from a thread of its own, so semaphores tell the test when a callback has
 * run. Timers call back while the test runs its own run loop, under a StoppedClock.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>

#include "host/mirel/mirel.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"
#include "kinemo/errors.h"
#include "kinemo/streaming_threads.h"

namespace {

struct Called {
  char name;
  // kmsRemoveCallback takes the callback off the thread after the call, 0 leaves it there.
  std::int32_t answer;
  std::string* log;  // only the network thread writes there until the last one signals
  Semaphore* done;
};
// The name is written before the signal, so whoever waited finds it in the log.
std::int32_t call(Word, Word, Word, Word refCon) {
  const auto& called = *refCon.to<Called*>();
  *called.log += called.name;
  if (called.done) called.done->signal();
  return called.answer;
}
std::int32_t count(Word, Word, Word, Word refCon) { return ++*refCon.to<int*>(); }

}  // namespace

TEST(NetworkThreadThreads, CallsAllItsCallbacks) {
  KMSNetworkThreadRef thread = nullptr;
  ASSERT_EQ(KMSNetworkThreadCreate(0, &thread), noErr);
  std::string log;
  Semaphore done[3];
  Called called[] = {
      {'a', kmsRemoveCallback, &log, &done[0]}, {'b', 0, &log, &done[1]}, {'c', 0, &log, &done[2]}};
  KMSNetworkThreadCallback callbacks[3];
  // One at a time, waiting for its first call: a leaves at once, then b runs alone, so the log
  // begins with ab.
  for (int i = 0; i < 3; ++i) {
    callbacks[i] = {call, &called[i], 0, 0};
    EXPECT_EQ(KMSNetworkThreadAddCallback(thread, &callbacks[i]), noErr);
    done[i].wait();
  }
  done[1].wait();  // each addition leads to a pass over all that are there
  for (KMSNetworkThreadCallback& one : callbacks) {
    // Succeeds also for a, which has removed itself. The log is read only after this, when no
    // callback can write to it.
    EXPECT_EQ(KMSNetworkThreadCancelCallback(thread, &one), noErr);
  }
  EXPECT_EQ(std::count(log.begin(), log.end(), 'a'), 1);
  EXPECT_EQ(log.substr(0, 2), "ab");
  EXPECT_EQ(KMSNetworkThreadRetain(nullptr), paramErr);

  MRRunLoopRef loop = nullptr;
  std::uint32_t size = 0;
  EXPECT_EQ(KMSNetworkThreadGetProperty(thread, 'netw', 'runl', sizeof loop, &loop, &size), noErr);
  EXPECT_NE(loop, MRRunLoopGetCurrent());
  MRRelease(loop);
  EXPECT_EQ(KMSNetworkThreadGetProperty(thread, 'netw', 'sock', sizeof loop, &loop, &size), noSuchProperty);
}

// A callback that waits for this thread keeps nobody else from coming and going.
TEST(NetworkThreadThreads, TakesCallbacksWhileItCallsOne) {
  KMSNetworkThreadRef thread = nullptr;
  ASSERT_EQ(KMSNetworkThreadCreate(0, &thread), noErr);
  struct Waiting {
    Semaphore isCalled, mayReturn;
  } waiting;
  const auto wait = [](Word, Word, Word, Word refCon) {
    auto* own = refCon.to<Waiting*>();
    own->isCalled.signal();
    own->mayReturn.wait();
    return kmsRemoveCallback;
  };
  KMSNetworkThreadCallback first{wait, &waiting, 0, 0};
  ASSERT_EQ(KMSNetworkThreadAddCallback(thread, &first), noErr);
  // From here on the network thread is held inside first, so adding and cancelling must work
  // without it.
  waiting.isCalled.wait();
  int calls = 0;
  KMSNetworkThreadCallback second{count, &calls, 0, 0};
  EXPECT_EQ(KMSNetworkThreadAddCallback(thread, &second), noErr);
  EXPECT_EQ(KMSNetworkThreadCancelCallback(thread, &second), noErr);
  // Has to come before first is cancelled, which could otherwise wait for a call that never
  // returns.
  waiting.mayReturn.signal();
  EXPECT_EQ(KMSNetworkThreadCancelCallback(thread, &first), noErr);
  EXPECT_EQ(calls, 0);
}

TEST(StreamingTimers, CallBackUntilTheyAreStopped) {
  StoppedClock clock;
  int calls = 0;
  KMSTimerRef timer = nullptr;
  ASSERT_EQ(KMSTimerCreate(count, &calls, false, &timer), noErr);
  const auto wait = [](double seconds) { MRRunLoopRunFor(kMRRunLoopCommonModes, seconds, false); };
  // Calls fall at 0.5 and 1.0 seconds. The second start keeps that interval, so another 0.5 brings
  // only the one at 1.5.
  EXPECT_EQ(KMSTimerStart(timer, 500), noErr);
  wait(1.1);
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(KMSTimerStart(timer, 100), noErr);  // it runs already
  wait(0.5);
  EXPECT_EQ(calls, 3);
  KMSTimerStop(timer);
  wait(5);
  EXPECT_EQ(calls, 3);
  // After a stop the new interval counts: calls at 0.2 and 0.4 within 0.45 seconds.
  EXPECT_EQ(KMSTimerStart(timer, 200), noErr);
  wait(0.25);
  EXPECT_EQ(calls, 4);
  wait(0.2);
  EXPECT_EQ(calls, 5);
  KMSTimerRetain(timer);
  KMSTimerRelease(timer);
  bool isIdleTimer = true;
  EXPECT_EQ(KMSTimerGetProperty(timer, 'stmr', 'idle', 1, &isIdleTimer, nullptr), noErr);
  EXPECT_FALSE(isIdleTimer);
  // The last reference goes while the timer runs, and no further call may come.
  KMSTimerRelease(timer);
  wait(5);
  EXPECT_EQ(calls, 5);
}
