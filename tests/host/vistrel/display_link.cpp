/*
 * Runs a callback on a display link's thread and leads it step by step through two semaphores.
 * Each call fills Calls, signals called and waits for goOn, so the test reads the time stamps
 * while the callback stands still. The link is stopped from outside, started again and at last
 * stopped by its own callback.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "host/errors.h"
#include "host/semaphore.h"
#include "host/vistrel.h"

namespace {

struct Calls {
  Semaphore called, goOn;
  std::atomic<int> count = 0;
  VITimeStamp now, output;
  bool stopsItself = false;
};

std::int32_t note(VIDisplayLinkRef link, const VITimeStamp* now, const VITimeStamp* output, std::uint64_t,
                  std::uint64_t*, void* data) {
  auto& calls = *static_cast<Calls*>(data);
  calls.now = *now;
  calls.output = *output;
  ++calls.count;
  if (calls.stopsItself) VIDisplayLinkStop(link);
  calls.called.signal();
  calls.goOn.wait();
  return 0;
}

}  // namespace

TEST(DisplayLinkThreads, CallBeforeEachRefreshUntilTheyAreStopped) {
  Calls calls;
  VIDisplayLinkRef link = nullptr;
  ASSERT_EQ(VIDisplayLinkCreateWithPVDisplay(PVMainDisplayID(), &link), noErr);
  VIDisplayLinkSetOutputCallback(link, note, &calls);
  EXPECT_EQ(VIDisplayLinkStop(link), linkStoppedErr);
  EXPECT_EQ(VIDisplayLinkStart(link), noErr);
  EXPECT_EQ(VIDisplayLinkStart(link), linkRunningErr);
  calls.called.wait();
  // The output time lies exactly one refresh after the current one.
  EXPECT_EQ(calls.output.videoTime - calls.now.videoTime, calls.now.videoRefreshPeriod);
  EXPECT_LE(calls.now.hostTime, VIGetCurrentHostTime());
  const std::int64_t first = calls.now.videoTime;
  calls.goOn.signal();
  calls.called.wait();
  EXPECT_GT(calls.now.videoTime, first);
  // Stop must not wait for the callback to return: that call waits for goOn, which is signalled
  // only below, so both would hang.
  EXPECT_EQ(VIDisplayLinkStop(link), noErr);  // while the procedure is still busy
  EXPECT_FALSE(VIDisplayLinkIsRunning(link));
  // The second call is already past its check of this flag, so only the third one stops the link,
  // and the count ends at 3.
  calls.stopsItself = true;
  calls.goOn.signal();
  VIDisplayLinkStart(link);
  calls.called.wait();
  calls.goOn.signal();
  VIDisplayLinkRelease(link);
  EXPECT_EQ(calls.count, 3);
}
