/*
 * Checks that rectangles, windows and dragged outlines come to rest at horizontal positions that
 * suit the depth of the screens under them, and which screen and scale are reported. Where
 * positions are checked, the screens are laid out first, since the results depend on their bounds
 * and depths. Drags are played from a script of input with the clock stopped, and a procedure that
 * moves rectangles down by 3 shows a caller's own adjustment.
 */
#include "kinemo/screen_alignment.h"

#include <gtest/gtest.h>

#include "host/errors.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/system.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "kinemo/error_numbers.h"

namespace {

void lower(Rect* rect, Word by) { OffsetRect(rect, 0, by.to<std::int16_t>()); }
const ICMAlignmentProcRecord lowering{lower, 3};

std::int16_t aligned(std::int16_t left, std::int16_t right) {
  Rect rect{0, left, 10, right};
  AlignScreenRect(&rect, nullptr);
  return rect.left;
}

void useScreens(std::initializer_list<ScreenSetup> screens) {
  ASSERT_EQ(ConfigureScreens(screens.begin(), static_cast<std::int32_t>(screens.size())), noErr);
}

Point cornerOf(WindowPtr window) {
  SetPortWindowPort(window);
  Point corner{0, 0};
  LocalToGlobal(&corner);
  return corner;
}

}  // namespace

TEST(ScreenAlignment, GoesToTheNearestPlaceThatSuitsAllScreens) {
  SetGestaltValue('sysa', 10);
  useScreens({{{0, 0, 100, 100}, 1}, {{0, 100, 100, 200}, 32}, {{0, 200, 100, 300}, 8}});
  EXPECT_EQ(aligned(16, 20), 16);
  EXPECT_EQ(aligned(8, 20), 0);  // the same way to both sides
  EXPECT_EQ(aligned(9, 20), 16);
  // Nearest to 90 is 96, but 96 + 10 passes the screen's edge at 100.
  EXPECT_EQ(aligned(90, 100), 80);  // it would leave its screen
  EXPECT_EQ(aligned(90, 110), 96);  // on two screens that does not matter
  EXPECT_EQ(aligned(101, 110), 101);
  EXPECT_EQ(aligned(203, 210), 204);
  EXPECT_EQ(aligned(1001, 1010), 1001);
  SetGestaltValue('sysa', 2);
  EXPECT_EQ(aligned(101, 110), 100);
  // The value 2 makes the steps coarser: 203 goes to 200, a multiple of 8, and no longer to 204.
  EXPECT_EQ(aligned(203, 210), 200);

  Rect rect{0, 1001, 10, 1010};
  AlignScreenRect(&rect, &lowering);
  EXPECT_EQ(rect, (Rect{3, 1001, 13, 1010}));
}

TEST(ScreenAlignment, HoldsForWindows) {
  const StoppedClock clock;
  useScreens({{{0, 0, 200, 400}, 1}});
  const Rect place{50, 50, 70, 90}, inside{0, 3, 10, 10};
  const WindowPtr window = NewWindow(&place);
  AlignWindow(window, false, nullptr, nullptr);
  EXPECT_EQ(cornerOf(window), (Point{50, 48}));
  AlignWindow(window, false, &inside, &lowering);
  // Now the point 3 inside the window is aligned: 48 + 3 = 51 goes to 48, so the window to 45. The
  // procedure adds 3 to the top.
  EXPECT_EQ(cornerOf(window), (Point{53, 45}));

  const auto drag = [&](bool isFree) {
    InputScript script;
    if (isFree) script.press(keyCommand);
    script.moveMouse({60, 60}).pressButton().at(0.5).moveMouse({60, 65}).at(1).releaseButton();
    DragAlignedWindow(window, {60, 60}, nullptr, &inside, nullptr);
  };
  drag(true);
  EXPECT_EQ(cornerOf(window), (Point{53, 50}));
  drag(false);
  // With the command key the 5 pixels of the drag were kept. Without it 50 + 5 + 3 = 58 goes to
  // 64, and the window to 61.
  EXPECT_EQ(cornerOf(window), (Point{53, 61}));
  DisposeWindow(window);
}

TEST(ScreenAlignment, HoldsForOutlines) {
  const StoppedClock clock;
  useScreens({{{0, 0, 400, 400}, 1}});
  const Rect limits{0, 0, 200, 200}, slop{0, 0, 300, 300}, rect{0, 0, 10, 10};
  const auto drag = [&](Point to, std::int16_t axis) {
    const OwnedRgn region(NewRgn());
    RectRgn(region.get(), &rect);
    InputScript script;
    script.moveMouse({5, 5}).pressButton().at(0.5).moveMouse(to).at(1).releaseButton();
    // The result packs both distances; INT16_MIN in them means that the mouse was let go outside
    // slop.
    const std::int32_t moved =
        DragAlignedGrayRgn(region.get(), {5, 5}, &limits, &slop, axis, nullptr, &rect, nullptr);
    Rect bounds;
    GetRegionBounds(region.get(), &bounds);
    const Point by = Word(moved).to<Point>();
    if (by.v != INT16_MIN)
      OffsetRect(&bounds, static_cast<std::int16_t>(-by.h), static_cast<std::int16_t>(-by.v));
    EXPECT_TRUE(by.v == INT16_MIN || bounds == rect);
    EXPECT_FALSE(IsRegionRectangular(region.get()));
    return by;
  };
  // 41 pixels to the right go to 48; an axis of 1 leaves only the horizontal part, 2 only the
  // vertical.
  EXPECT_EQ(drag({25, 46}, 0), (Point{20, 48}));
  EXPECT_EQ(drag({25, 46}, 1), (Point{0, 48}));
  EXPECT_EQ(drag({25, 46}, 2), (Point{20, 0}));
  // The mouse is held at 199, the last line within limits: 199 - 5 = 194.
  EXPECT_EQ(drag({250, 5}, 0), (Point{194, 0}));
  EXPECT_EQ(drag({350, 5}, 0), (Point{INT16_MIN, INT16_MIN}));
  RGBColor color;
  GetPixel(*(*GetMainDevice())->pixMap, 0, 0, &color);
  EXPECT_EQ(color, (RGBColor{0xFFFF, 0xFFFF, 0xFFFF}));
}

TEST(ScreenAlignment, ChoosesTheDeepestScreen) {
  const auto best = [](std::int16_t mouse) {
    InputScript script;
    script.moveMouse({50, mouse});
    Rect rect;
    EXPECT_EQ(GetBestDeviceRect(nullptr, &rect), noErr);
    return rect;
  };
  const Rect main{0, 0, 100, 100}, second{0, 100, 100, 200}, third{0, 200, 100, 300};
  const Rect belowMenuBar{GetMBarHeight(), 0, 100, 100};
  useScreens({{main, 8}, {second, 16}, {third, 32}});
  EXPECT_EQ(best(50), second);
  EXPECT_EQ(best(250), third);
  useScreens({{main, 16}, {second, 32}, {third, 8}});
  // The main screen at 16 is taken before the second at 32, and without the menu bar's lines.
  EXPECT_EQ(best(250), belowMenuBar);
  EXPECT_EQ(best(150), belowMenuBar);
}

TEST(ScreenAlignment, KnowsNoScaleButOne) {
  const GDHandle screen = GetMainDevice();
  // Values the calls must overwrite; 0x10000 is a scale of 1 in fixed point.
  Fixed scale = 5;
  std::int16_t flags = 5;
  EXPECT_EQ(GDGetScale(screen, &scale, &flags), noErr);
  EXPECT_EQ(scale, 0x10000);
  EXPECT_EQ(flags, 0);
  EXPECT_EQ(GDHasScale(screen, 40, &scale), noErr);
  EXPECT_EQ(GDHasScale(screen, 3, &scale), depthErr);
  EXPECT_EQ(scale, 0);
  EXPECT_EQ(GDSetScale(screen, 0x10000), noErr);
  EXPECT_EQ(GDSetScale(screen, 0x20000), paramErr);
  EXPECT_EQ(GDSetScale(nullptr, 0x10000), noScreen);
}
