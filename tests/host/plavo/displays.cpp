#include "host/displays.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "host/errors.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"

namespace {

std::int32_t numberIn(MRDictionaryRef mode, MRStringRef key) {
  std::int32_t value = 0;
  MRNumberGetValue(static_cast<MRNumberRef>(MRDictionaryGetValue(mode, key)), kMRNumberSInt32, &value);
  return value;
}
Rect mainRect() { return (**GetMainDevice()).rect; }

}  // namespace

TEST(Displays, ChangeTheirModeAndGetItBackAfterTheLastRelease) {
  const PVDirectDisplayID display = PVMainDisplayID();
  PVDirectDisplayID found = 0;
  EXPECT_NE(display, 0u);
  EXPECT_EQ(DMGetDisplayIDByGDevice(GetMainDevice(), &found, true), noErr);
  EXPECT_EQ(found, display);
  EXPECT_GT(MRArrayGetCount(PVDisplayAvailableModes(display)), 3);

  static int changes;
  const auto count = [](PVDirectDisplayID, std::uint32_t, void*) { ++changes; };
  PVDisplayRegisterReconfigurationCallback(count, nullptr);
  PVDisplayCapture(display);
  PVCaptureAllDisplays();
  std::uint32_t exact = 1;
  const MRDictionaryRef mode = PVDisplayBestModeForParameters(display, 32, 700, 500, &exact);
  EXPECT_EQ(numberIn(mode, MRLiteral("Width")), 800);
  EXPECT_EQ(exact, 0u);
  EXPECT_EQ(PVDisplaySwitchToMode(display, mode), noErr);
  EXPECT_EQ(mainRect(), (Rect{0, 0, 600, 800}));
  EXPECT_EQ(PVDisplayCurrentMode(display), mode);
  PVReleaseAllDisplays();
  EXPECT_EQ(mainRect(), (Rect{0, 0, 600, 800}));
  PVDisplayRelease(display);
  EXPECT_EQ(mainRect(), (Rect{0, 0, 768, 1024}));
  EXPECT_FALSE(PVDisplayIsCaptured(display));
  EXPECT_EQ(changes, 2);
  PVDisplayRemoveReconfigurationCallback(count, nullptr);
}

TEST(Displays, FindTheNearestMode) {
  const struct {
    std::size_t depth, width, height;
    std::int32_t foundWidth, foundDepth;
    bool isExact;
  } cases[] = {
      {16, 640, 480, 640, 16, true},
      {32, 1, 1, 640, 32, false},
      {32, 1100, 600, 1280, 32, false},
      {32, 5000, 5000, 1920, 32, false},
  };
  for (const auto& each : cases) {
    std::uint32_t exact;
    const MRDictionaryRef mode =
        PVDisplayBestModeForParameters(PVMainDisplayID(), each.depth, each.width, each.height, &exact);
    EXPECT_EQ(numberIn(mode, MRLiteral("Width")), each.foundWidth);
    EXPECT_EQ(numberIn(mode, MRLiteral("BitsPerPixel")), each.foundDepth);
    EXPECT_EQ(exact != 0, each.isExact);
  }
  EXPECT_EQ(PVDisplayCurrentMode(1), nullptr);
  EXPECT_EQ(PVDisplaySwitchToMode(PVMainDisplayID(), nullptr), displayRefusesErr);
}

TEST(Displays, HaveTheSameModesForAllThreadsThatAskAtOnce) {
  const PVDirectDisplayID display = PVMainDisplayID();
  std::vector<MRArrayRef> found(16);
  std::atomic<std::size_t> ready = 0;
  std::vector<std::thread> threads;
  for (MRArrayRef& modes : found) {
    threads.emplace_back([&] {
      ++ready;
      while (ready < found.size()) std::this_thread::yield();
      modes = PVDisplayAvailableModes(display);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(found[0]);
  EXPECT_EQ(std::ranges::count(found, found[0]), 16);
}
