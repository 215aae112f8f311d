/*
 * Checks angles from a rectangle's middle to a point, and the slopes of angles.
 */
#include "host/angles.h"

#include <gtest/gtest.h>

TEST(Angles, RunClockwiseFromTheTopAndFollowTheRectangle) {
  constexpr Rect square{0, 0, 100, 100}, wide{0, 0, 100, 200};
  const struct {
    Rect rect;
    Point point;
    std::int16_t angle;
  } cases[] = {
      {square, {0, 50}, 0},   {square, {0, 100}, 45},  {square, {50, 100}, 90},  {square, {100, 50}, 180},
      {square, {50, 0}, 270}, {square, {0, 0}, 315},   {wide, {0, 200}, 45},     {wide, {100, 0}, 225},
      {square, {50, 50}, 0},  {square, {-950, 67}, 1}, {square, {100, 79}, 150},
  };
  for (const auto& each : cases) {
    std::int16_t angle = -1;
    PtToAngle(&each.rect, each.point, &angle);
    EXPECT_EQ(angle, each.angle) << each.point.h << "," << each.point.v;
  }
  // Slopes are h per v in 16.16 fixed point; v grows downwards, so 45 degrees gives -1.
  EXPECT_EQ(SlopeFromAngle(0), 0);
  EXPECT_EQ(SlopeFromAngle(45), -0x10000);
  EXPECT_EQ(SlopeFromAngle(-45), 0x10000);
  EXPECT_EQ(SlopeFromAngle(90), INT32_MIN);
}
