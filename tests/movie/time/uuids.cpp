/*
 * Checks that UUIDs are made, compared, copied and written as text, with null pointers allowed in
 * some calls and refused in others, and that the absolute time follows the host's wall clock with
 * a delay.
 */
#include "movie/uuids.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/uuids.h"

TEST(UUIDs, AreUniqueAndCompared) {
  KMUUID a{}, b{};
  EXPECT_FALSE(KMIsValidUUID_priv(&a));
  EXPECT_FALSE(KMIsValidUUID_priv(nullptr));
  EXPECT_EQ(KMCreateUUID(nullptr), paramErr);
  EXPECT_EQ(KMCreateUUID(&a), 0);
  EXPECT_EQ(KMCreateUUID(&b), 0);
  EXPECT_TRUE(KMIsValidUUID_priv(&a));
  EXPECT_FALSE(KMEqualUUIDs(&a, &b));
  KMSetUUID_priv(&b, &a);
  EXPECT_TRUE(KMEqualUUIDs(&a, &b));
  EXPECT_FALSE(KMEqualUUIDs(&a, nullptr));
  EXPECT_TRUE(KMEqualUUIDs(nullptr, nullptr));
  KMSetUUID_priv(&b, nullptr);
  EXPECT_EQ(b, KMUUID{});
}

TEST(UUIDs, HaveATextForm) {
  const KMUUID uuid{
      {0, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
  std::string text(36, '?');
  std::uint32_t written = 0;
  // The text takes 36 characters without a terminating zero. A buffer of 35 is left untouched.
  EXPECT_EQ(UUIDToString(&uuid, text.data(), 35, &written), bufferTooSmall);
  EXPECT_EQ(text, std::string(36, '?'));
  EXPECT_EQ(UUIDToString(&uuid, text.data(), 36, &written), 0);
  EXPECT_EQ(text, "00112233-4455-6677-8899-AABBCCDDEEFF");
  EXPECT_EQ(written, 36u);
}

TEST(UUIDs, AreMadeOfTimeAndNodeWithoutTheHost) {
  StoppedClock clock;
  constexpr std::uint8_t node[] = {1, 2, 3, 4, 5, 6};
  const std::uint64_t time = 0x0ABCDEF123456789;
  const KMUUID made = timeBasedUUID(node, &time);
  EXPECT_EQ(made.bytes[8] >> 6, 2);
  // The low 32 bits of the time come first, then DEF1, then 0ABC with the version 1 in its top
  // digit. Bytes 8 and 9 are taken from the result, as they are not given by time and node.
  KMUUID expected{
      {0x23, 0x45, 0x67, 0x89, 0xDE, 0xF1, 0x1A, 0xBC, made.bytes[8], made.bytes[9], 1, 2, 3, 4, 5, 6}};
  EXPECT_EQ(made, expected);

  std::set<std::string> all;
  // The clock stands still, so the time alone could not tell these apart.
  for (int i = 0; i < 100; ++i) {
    const KMUUID uuid = timeBasedUUID(nullptr, nullptr);
    all.emplace(reinterpret_cast<const char*>(uuid.bytes), 16);
  }
  EXPECT_EQ(all.size(), 100u) << "also at the same time";
}

TEST(AbsoluteTime, FollowsTheWallClockNowAndThen) {
  StoppedClock clock;
  clock.setDate(978307200 + 1000);
  clock.advance(1);
  EXPECT_NEAR(GetCurrentAbsoluteTime(), 1001, 1e-5);
  clock.setDate(978307200 + 5000);
  clock.advance(0.4);
  // 0.4 seconds after the last reading the new date is not seen yet and the old one just runs on.
  // After 0.6 it is: 5000 + 0.4 + 0.2.
  EXPECT_NEAR(GetCurrentAbsoluteTime(), 1001.4, 1e-5);
  clock.advance(0.2);
  EXPECT_NEAR(GetCurrentAbsoluteTime(), 5000.6, 1e-5);
}
