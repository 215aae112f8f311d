#include "host/windows.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"

namespace {

constexpr RGBColor black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};

RGBColor colorAt(std::int16_t h, std::int16_t v) {
  RGBColor color;
  GetPixel(*(*GetMainDevice())->pixMap, h, v, &color);
  return color;
}

OSErr keepToTheLeft(EventHandlerCallRef next, EventRef event, Word data) {
  EXPECT_EQ(CallNextEventHandler(next, event), eventNotHandledErr);
  Rect bounds{};
  EXPECT_EQ(GetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds), noErr);
  bounds.left = data.to<std::int16_t>();
  return SetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds);
}

}  // namespace

TEST(Windows, MoveWithTheirPixels) {
  const Rect place{100, 50, 120, 80};
  const WindowPtr window = NewWindow(&place);
  SetPortWindowPort(window);
  const Rect part{1, 2, 3, 4};
  PaintRect(&part);
  EXPECT_EQ(colorAt(52, 101), black);
  MoveWindow(window, 60, 90, false);
  EXPECT_EQ(colorAt(62, 91), black);
  Point corner{0, 0};
  LocalToGlobal(&corner);
  EXPECT_EQ(corner, (Point{90, 60}));
  PaintRect(&place);  // outside of it
  EXPECT_EQ(colorAt(62 + 50, 90 + 100), white);
  DisposeWindow(window);
}

TEST(Windows, FollowTheMouseAsTheirHandlersWish) {
  const StoppedClock clock;
  const Rect place{100, 50, 120, 80}, limits{0, 0, 130, 1000};
  const WindowPtr window = NewWindow(&place);
  EventHandlerRef handler = nullptr;
  const auto drag = [&] {
    InputScript script;
    script.moveMouse({110, 60}).pressButton().at(0.5).moveMouse({140, 75}).at(1).releaseButton();
    DragWindow(window, {110, 60}, &limits);
    SetPortWindowPort(window);
    Point corner{0, 0};
    LocalToGlobal(&corner);
    return corner;
  };
  EXPECT_EQ(drag(), (Point{119, 65}));
  InstallEventHandler(GetWindowEventTarget(window), keepToTheLeft, windowBoundsChanging, 7, &handler);
  EXPECT_EQ(drag(), (Point{138, 7}));
  RemoveEventHandler(handler);
  EXPECT_EQ(drag(), (Point{157, 22}));
  DisposeWindow(window);
}
