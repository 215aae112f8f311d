/*
 * Checks how a start mode is settled from the measured connection speed or from debug keys, how
 * long a start waits for its media, and how an edit list maps presentation time to stream time.
 * The start mode tests run between opening and closing the library, whose bandwidth cache and
 * access keys are shared state. Where a test depends on either, it fills the cache or registers
 * the keys before it resolves a mode. The edit list test needs none of this and works on handles
 * alone.
 */
#include "streaming/presentations/start_modes.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "foundation/access_keys.h"
#include "host/memory.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/error_numbers.h"
#include "kinemo/library.h"
#include "streaming/presentations/edit_times.h"

namespace {

// The name is a Pascal string, so callers begin their literals with an octal length:
// "\16kms_instant_on" announces 14 characters. The value goes into the handle without its
// terminating zero.
void setKey(ConstStr255Param name, const char* value) {
  Handle key = nullptr;
  QRMemPtrToHand(value, &key, static_cast<Size>(std::strlen(value)));
  EXPECT_EQ(KMRegisterAccessKey_priv(name, accessKeyIsSystemWide, key), noErr);
  QRMemDisposeHandle(key);
}
void setKey(const char* name, const char* value) { setKey(reinterpret_cast<ConstStr255Param>(name), value); }

// Owns one reference to a start mode for the length of a scope.
struct Mode {
  Mode() { EXPECT_EQ(KMSStartMode_New(&mode), noErr); }
  ~Mode() { KMSStartMode_RemoveRef(mode); }
  KMSStartMode* operator->() const { return mode; }
  KMSStartMode* mode = nullptr;
};

class StartModes : public testing::Test {
 protected:
  StartModes() {
    setenv("KinemoSafety", "KEY", 1);  // lets debug keys count
    EnterMovies();
  }
  ~StartModes() override {
    KMSBandwidthCacheReset();
    ExitMovies();
  }
  // The cache takes hundredths of the speed: 9900 is stored as 99 and 10000 as 100, the two sides
  // of the limit tested below. The reset first drops earlier measurements.
  static void measure(std::int32_t speed) {
    KMSBandwidthCacheReset();
    KMSBandwidthCacheUpdate("streaming.velmar.com", "127.0.0.1", speed / 100);
  }
};

}  // namespace

TEST_F(StartModes, FollowFromTheConnection) {
  measure(9900);
  Mode slow;
  EXPECT_EQ(slow->mode, OSType{'auto'});
  EXPECT_EQ(KMSStartMode_ResolveAutoMode(slow.mode, 0), noErr);
  EXPECT_EQ(slow->mode, OSType{'wall'});
  EXPECT_EQ(slow->reason, OSType{'cspd'});
  EXPECT_EQ(slow->waitTime, 3000);
  // The speed now reaches the limit, but this mode has already left 'auto' and keeps its decision.
  // Only the new mode follows the new measurement.
  measure(10000);
  EXPECT_EQ(KMSStartMode_ResolveAutoMode(slow.mode, 0), noErr);
  EXPECT_EQ(slow->mode, OSType{'wall'}) << "decided once and for all";
  Mode fast;
  EXPECT_EQ(KMSStartMode_ResolveAutoMode(fast.mode, 0), noErr);
  EXPECT_EQ(fast->mode, OSType{'inst'});
  EXPECT_EQ(fast->timeout, 4000);
}

TEST_F(StartModes, WaitByHowMuchIsToBeInStore) {
  // One unit of speed beyond 200000 halves both results at factor 50. Factor 32 shortens the wait
  // at the slower speed, and 66 lengthens it at the faster one. A factor of -1 or a speed of 0
  // still waits 1000 but gives no media duration.
  const struct {
    std::int32_t speed, factor, wait, media;
  } cases[] = {{200000, 50, 1000, 1000}, {200001, 50, 500, 500}, {200000, 32, 300, 500},
               {200001, 66, 1000, 1000}, {200000, -1, 1000, 0},  {0, 50, 1000, 0}};
  for (const auto& one : cases) {
    Mode mode;
    mode->connectionSpeed = one.speed;
    mode->instantOnFactor = one.factor;
    KMSStartMode_SetInstantOnMode(mode.mode, 0);
    EXPECT_EQ(mode->waitTime, one.wait);
    EXPECT_EQ(mode->mediaDuration, one.media);
  }
}

TEST_F(StartModes, DebugKeysDecide) {
  setKey("\16kms_instant_on", "no");
  setKey("\15kms_wait_time", "1234");
  setKey("\25kms_ui_timeout_factor", "3");
  ExitMovies();  // the keys are read once
  EnterMovies();
  Mode waits;
  EXPECT_EQ(KMSStartMode_ResolveAutoMode(waits.mode, 0), noErr);
  EXPECT_EQ(waits->mode, OSType{'wall'});
  EXPECT_EQ(waits->reason, OSType{'mkey'});
  EXPECT_EQ(waits->waitTime, 1234);
  // Factor 3 makes the timeout 1200, against 4000 without keys. The wait time from its key
  // survives, although this call otherwise works one out.
  KMSStartMode_SetInstantOnMode(waits.mode, 0);
  EXPECT_EQ(waits->timeout, 1200);
  EXPECT_EQ(waits->waitTime, 1234);
}

TEST(EditTimes, MapThePresentationToItsStream) {
  Handle edits = QRMemNewHandleClear(4 + 3 * sizeof(KMSEdit));
  const OwnedHandle owned(edits);
  KMSEditList* const list = reinterpret_cast<KMSEditList*>(*edits);
  list->count = 3;
  KMSEdit* const first = list->edits;
  // Each edit holds a duration, a stream start (-1 for an empty edit) and a 16.16 rate. They cover
  // 0 to 100, 100 to 150 and 150 to 250.
  first[0] = {100, 1000, 0x10000};
  first[1] = {50, -1, 0x10000};
  first[2] = {100, 5000, 0x10000};
  EXPECT_EQ(KMSEditListCheckForOddRates(edits), noErr);
  EXPECT_TRUE(KMSIsEmptyEdit(edits, 1));
  OwnedHandle times;
  ASSERT_EQ(KMSEditListToSCEditList(edits, times.out()), noErr);
  const KMSSCEditEntry* const last = reinterpret_cast<KMSSCEditList*>(*Handle{times})->entries + 2;

  // Times before the last edit map to its start, 5000, and 249 maps to 5000 + 99. With a tolerance
  // of 10, 145 already counts as near the start at 150.
  const struct {
    std::int64_t time, streamTime;
    std::int32_t location, near, next;
  } cases[] = {{0, 5000, 1, 1, 0},   {100, 5000, 1, 1, 2}, {145, 5000, 1, 2, 2},
               {150, 5000, 3, 2, 2}, {249, 5099, 3, 3, 2}, {250, 0, 4, 4, -1}};
  for (const auto& one : cases) {
    std::int64_t streamTime = -1, end = -1;
    KMSEditLocation location{};
    KMSPresToStreamTimeWithSCEntry(&one.time, last, &streamTime, &end, &location);
    EXPECT_EQ(streamTime, one.streamTime);
    EXPECT_EQ(end, one.location == kmsAfterEdit ? 0 : 5100);
    EXPECT_EQ(location, one.location);
    EXPECT_EQ(KMSGetEditLocationWithSCEntry(last, &one.time, 10), one.near);
    EXPECT_EQ(KMSFindEditIndexOfNextPlayTime(times, &one.time), one.next);
  }
  const std::int64_t start = 150;
  EXPECT_EQ(KMSGetEditLocationWithSCEntry(last, &start, 0), kmsBeforeEdit);
  EXPECT_EQ(KMSFindNextNonEmptyEditIndex(times, 0), 2);
  EXPECT_EQ(KMSFindNextNonEmptyEditIndex(times, 2), -1);
  // A doubled rate is refused even in an edit that is empty.
  first[1].rate = 0x20000;
  EXPECT_EQ(KMSEditListCheckForOddRates(edits), unknownStreamData);
}
