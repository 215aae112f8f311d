#include "components/http_data_handler/speed.h"

#include <gtest/gtest.h>

// What somebody gets who asks a server of 5,000 bytes a second: nothing at first, much at once, and a break.
TEST(Speed, CountsOnlyTheTimeInWhichBytesAreExpected) {
  constexpr std::uint64_t second = 1'000'000'000;
  Speed speed;
  EXPECT_EQ(speed.now(3 * second), 0);
  speed.take(3 * second, 20000);  // what the machine had kept
  std::uint64_t now = 3 * second;
  const auto receive = [&](int tenths) {
    for (int i = 0; i < tenths; ++i) speed.take(now += second / 10, 500);
  };
  receive(20);
  EXPECT_EQ(speed.now(now), 5000);
  EXPECT_EQ(speed.sinceFirst(now).bytes, 10000);
  EXPECT_EQ(speed.sinceFirst(now).elapsed, 2 * second);
  speed.pause(now);
  now += 20 * second;  // the server is away
  EXPECT_EQ(speed.now(now), 5000);
  receive(50);
  EXPECT_NEAR(static_cast<double>(speed.now(now)), 5000, 200);
  EXPECT_EQ(speed.now(now + 20 * second), 0) << "it stands still";
}
