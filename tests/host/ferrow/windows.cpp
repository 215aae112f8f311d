/*
 * Tests windows by what they leave on the screen. A test paints through a window's port, moves,
 * covers or hides the window, and reads single pixels back from the main device. What a window has
 * to draw again is read from its update region in the window's own coordinates, while pixels are
 * read in those of the screen. The tests share one screen and one front-to-back order, so each
 * disposes of the windows it made. The last one adds a second thread that paints while the first
 * moves the window.
 */
#include "host/windows.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/window_server.h"

namespace {

constexpr RGBColor black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};

// Takes the horizontal value first, unlike Point and Rect, which start with the vertical one:
// colorAt(52, 101) is the pixel 52 across and 101 down.
RGBColor colorAt(std::int16_t h, std::int16_t v) {
  RGBColor color;
  GetPixel(*(*GetMainDevice())->pixMap, h, v, &color);
  return color;
}

// The rectangle reaches past the window, so the port's clipping alone decides which pixels turn
// black.
void paintAll(WindowRef window) {
  SetPortWindowPort(window);
  PaintRect(&wholePlane);
}

// Lets the other handlers go first, then overwrites the left edge of the proposed bounds with the
// number given at installation. The top is left as it is and still follows the mouse.
OSErr keepToTheLeft(EventHandlerCallRef next, EventRef event, Word data) {
  EXPECT_EQ(CallNextEventHandler(next, event), eventNotHandledErr);
  Rect bounds{};
  EXPECT_EQ(GetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds), noErr);
  bounds.left = data.to<std::int16_t>();
  return SetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds);
}

// The bounds of what the window must draw, which is drawn by that.
Rect updateOf(WindowRef window) {
  const RgnHandle region = NewRgn();
  // BeginUpdate narrows the visible region to what waits to be drawn, so the region has to be
  // copied before EndUpdate. After that nothing waits any more, and a second call gives an empty
  // rectangle.
  BeginUpdate(window);
  GetPortVisRgn(GetWindowPort(window), region);
  EndUpdate(window);
  Rect bounds;
  GetRegionBounds(region, &bounds);
  DisposeRgn(region);
  return bounds;
}

}  // namespace

TEST(Windows, MoveWithTheirPixels) {
  const Rect place{100, 50, 120, 80};
  const WindowPtr window = NewWindow(&place);
  EXPECT_EQ(GetWindowFromPort(GetWindowPort(window)), window);
  SetPortWindowPort(window);
  const Rect part{1, 2, 3, 4};
  PaintRect(&part);
  EXPECT_EQ(colorAt(52, 101), black);
  // The horizontal place comes first: the window goes to column 60 and row 90, so what was painted
  // at its row 1 and column 2 is now at 62, 91.
  MoveWindow(window, 60, 90, false);
  EXPECT_EQ(colorAt(62, 91), black);
  EXPECT_EQ(colorAt(52, 101), white);
  Point corner{0, 0};
  LocalToGlobal(&corner);
  EXPECT_EQ(corner, (Point{90, 60}));
  PaintRect(&place);  // outside of it
  EXPECT_EQ(colorAt(62 + 50, 90 + 100), white);
  DisposeWindow(window);
  EXPECT_EQ(colorAt(62, 91), white);
}

TEST(Windows, FollowTheMouseAsTheirHandlersWish) {
  const StoppedClock clock;
  const Rect place{100, 50, 120, 80}, limits{0, 0, 130, 1000};
  const WindowPtr window = NewWindow(&place);
  EventHandlerRef handler = nullptr;
  // The mouse goes 30 down and 15 across, but the limits end at 130, so it counts as far as row
  // 129: 129 - 110 = 19. The window gets from 100, 50 to 119, 65. Only the distance matters, so
  // later drags can start at the same point although the window has moved on.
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
  // The top moves on by 19 to 138 while the handler holds the left edge at 7. Without the handler
  // the next drag goes on from there: 138 + 19 = 157 and 7 + 15 = 22.
  EXPECT_EQ(drag(), (Point{138, 7}));
  RemoveEventHandler(handler);
  EXPECT_EQ(drag(), (Point{157, 22}));
  DisposeWindow(window);
}

TEST(Windows, DrawOnlyWhatNoOtherCoversAndAreToldWhatComesFree) {
  const Rect back{100, 100, 200, 200}, front{150, 150, 250, 250};
  // The later window stands in front and covers the lower right quarter of the earlier one.
  const WindowRef under = NewWindow(&back), over = NewWindow(&front);
  const Rect all{0, 0, 100, 100};
  EXPECT_EQ(updateOf(under), all);
  EXPECT_EQ(updateOf(over), all);
  paintAll(under);
  EXPECT_EQ(colorAt(149, 160), black);
  EXPECT_EQ(colorAt(150, 150), white);

  MoveWindow(over, 180, 150, false);
  EXPECT_EQ(colorAt(160, 160), white);  // erased, and not what stood there
  // Columns 150 to 179 of rows 150 to 199 came free, counted here from the window's corner at 100,
  // 100. The window that moved took its pixels along and has nothing to draw.
  EXPECT_EQ(updateOf(under), (Rect{50, 50, 100, 80}));
  EXPECT_EQ(updateOf(over), Rect{});

  BringToFront(under);
  EXPECT_EQ(FrontWindow(), under);
  // The strip that was still covered, columns 180 to 199. Once this window is hidden, the same
  // strip is {0, 0, 50, 20} in the other one, whose left edge is at 180.
  EXPECT_EQ(updateOf(under), (Rect{50, 80, 100, 100}));
  HideWindow(under);
  EXPECT_EQ(updateOf(over), (Rect{0, 0, 50, 20}));
  paintAll(under);
  EXPECT_EQ(colorAt(110, 110), white);
  DisposeWindow(under);
  DisposeWindow(over);
}

// Whoever has frames on their way to a port learns in time what it is about to lose.
TEST(Windows, AnnounceWhatTheyLose) {
  const Rect back{100, 100, 200, 200}, front{150, 150, 250, 250};
  const WindowRef under = NewWindow(&back);
  // Static because the callback is a plain function pointer, which a lambda with captures cannot
  // become.
  static Rect lost;
  static RGBColor before;
  const auto note = [](CGrafPtr, const Rect* rect, std::uint32_t, Word) {
    lost = *rect;
    // This pixel lies where the windows overlap. Black shows that the call comes before the new
    // window takes the place.
    before = colorAt(160, 160);
  };
  paintAll(under);
  RegisterDrawingNotification(GetWindowPort(under), &wholePlane, note, 0, 0);
  const WindowRef over = NewWindow(&front);
  EXPECT_EQ(lost, (Rect{50, 50, 100, 100}));
  EXPECT_EQ(before, black);
  DisposeWindow(over);
  DisposeWindow(under);
  EXPECT_EQ(lost, (Rect{0, 0, 100, 100}));
}

TEST(Windows, StandInGroupsSheetsAndLevels) {
  const Rect place{100, 100, 300, 400}, small{0, 0, 50, 100};
  WindowRef document, overlay, sheet;
  CreateNewWindow(documentWindow, 0, &place, &document);
  CreateNewWindow(overlayWindow, 0, &small, &overlay);
  CreateNewWindow(sheetWindow, 0, &small, &sheet);
  // The overlay is shown first and still ends up in front, so the class of a window outranks the
  // order of showing.
  for (const WindowRef each : {overlay, document}) ShowWindow(each);
  EXPECT_EQ(FrontWindow(), overlay);
  EXPECT_TRUE(IsWindowHilited(overlay));
  WindowGroupRef group;
  CreateWindowGroup(0, &group);
  SetWindowGroup(document, group);
  SetWindowGroupLevel(group, PVWindowLevelForKey(screenSaverLevelKey));
  EXPECT_EQ(FrontWindow(), document);
  ReleaseWindowGroup(group);
  EXPECT_EQ(FrontWindow(), overlay);
  HideWindow(overlay);

  ShowSheetWindow(sheet, document);
  Rect bounds;
  GetWindowBounds(sheet, contentRegion, &bounds);
  // The sheet hangs from the document's top edge and is centred across it: 100 + (300 - 100) / 2 =
  // 200. Below it follows the document's move of 20 down and 10 across.
  EXPECT_EQ(bounds, (Rect{100, 200, 150, 300}));
  MoveWindow(document, 110, 120, false);
  GetWindowBounds(sheet, contentRegion, &bounds);
  EXPECT_EQ(bounds, (Rect{120, 210, 170, 310}));
  DisposeWindow(document);
  EXPECT_FALSE(IsWindowVisible(sheet));
  DisposeWindow(sheet);
  DisposeWindow(overlay);
}

TEST(Windows, FindTheirPlaceOnTheScreen) {
  const Rect place{500, 700, 600, 900}, parentPlace{100, 100, 300, 500};
  WindowRef window, parent;
  CreateNewWindow(plainWindow, 0, &place, &window);
  CreateNewWindow(plainWindow, 0, &parentPlace, &parent);
  // The window is 200 wide and 100 high. Centred on the screen it gets 22 + (746 - 100) / 2 = 345
  // and (1024 - 200) / 2 = 412. Alerts leave a fifth of the spare height above them instead of
  // half: 22 + 646 / 5 = 151, and in the parent 100 + 100 / 5 = 120.
  const struct {
    PositionMethod method;
    Point corner;
  } cases[] = {
      {centerOnMainScreen, {345, 412}},  // the screen has 1024 x 768 pixels, 22 of them under the menu bar
      {alertOnMainScreen, {151, 412}},  {centerOnParent, {150, 200}},
      {alertOnParent, {120, 200}},      {centerOnParentScreen, {345, 412}},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(RepositionWindow(window, parent, each.method), noErr);
    Rect bounds;
    GetWindowBounds(window, contentRegion, &bounds);
    EXPECT_EQ((Point{bounds.top, bounds.left}), each.corner) << each.method;
  }
  EXPECT_EQ(RepositionWindow(window, nullptr, centerOnParent), paramErr);
  DisposeWindow(window);
  DisposeWindow(parent);
}

// Programs may dispose of the port of a closed window, which the host keeps for a while.
TEST(Windows, PortsOutliveThem) {
  const Rect place{100, 100, 150, 150};
  for (int i = 0; i < 3; ++i) {
    const WindowRef window = NewWindow(&place);
    const CGrafPtr port = GetWindowPort(window);
    DisposeWindow(window);
    DisposePort(port);
    EXPECT_TRUE(IsPortClosed(port));
    EXPECT_TRUE(IsValidPort(port));
  }
}

// Movies on other threads go on while the user moves windows and closes them.
TEST(WindowsAndThreads, DrawingNeverLeavesItsWindow) {
  const Rect place{100, 100, 150, 150};
  const WindowRef window = NewWindow(&place);
  const CGrafPtr port = GetWindowPort(window);
  std::atomic<bool> isDone = false;
  std::atomic<int> drawings = 0;
  std::thread movie([&] {
    SetGWorld(port, nullptr);
    for (; !isDone; ++drawings) PaintRect(&wholePlane);
  });
  while (drawings == 0) std::this_thread::yield();
  // The left edge stays below 500 and the top below 450, so the window, 50 pixels each way, keeps
  // within the 600 by 600 pixels that are counted at the end.
  for (std::int16_t i = 0; i < 300; ++i) {
    MoveWindow(window, static_cast<std::int16_t>(i * 7 % 500), static_cast<std::int16_t>(50 + i * 11 % 400),
               false);
  }
  DisposeWindow(window);
  // One drawing may have been under way when the window closed. Waiting for ten more makes sure
  // that whole ones ran on the closed port.
  const int before = drawings;
  while (drawings < before + 10) std::this_thread::yield();
  isDone = true;
  movie.join();
  EXPECT_TRUE(IsPortClosed(port));
  int left = 0;
  for (std::int16_t v = 0; v < 600; ++v) {
    for (std::int16_t h = 0; h < 600; ++h) left += colorAt(h, v) != white;
  }
  EXPECT_EQ(left, 0);
}
