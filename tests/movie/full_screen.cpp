/*
 * Begins and ends full screens in many orders and checks that the screen comes back as it was. A
 * snapshot of pixels, desktop region, cursor, front window, port, menu bar and capture is taken
 * before, and compared with a new one after each visit. A small wrapper begins a full screen in
 * its constructor, but has no destructor that ends it, so a visit has to end what it begins or
 * leave the library. The fixture keeps a grey document window open, which has to be drawn again
 * when the full screen goes.
 */
#include "kinemo/full_screen.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "host/displays.h"
#include "host/grevel.h"
#include "host/grevel/cursor.h"
#include "host/menus.h"
#include "host/views.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"

namespace {

constexpr std::uint32_t everything = fullScreenHideCursor | fullScreenCaptureDisplay;

struct FullScreen {
  explicit FullScreen(std::uint32_t flags = everything, std::int16_t width = 640, std::int16_t height = 480)
      : width(width), height(height) {
    // The members are passed, not the parameters of the same names, so that the size the call
    // chooses can be read afterwards.
    error = BeginFullScreen(&state, nullptr, &this->width, &this->height, &window, nullptr, flags);
  }
  void end() { EXPECT_EQ(EndFullScreen(state, 0), noErr); }

  std::int16_t width, height;
  // Not null at first, so that a call which clears it can be told from one that leaves it alone.
  void* state = this;
  WindowRef window = nullptr;
  OSErr error;
};

OSErr drawGrey(EventHandlerCallRef, EventRef, Word) {
  constexpr RGBColor grey{0x8000, 0x8000, 0x8000};
  RGBForeColor(&grey);
  PaintRect(&wholePlane);
  return noErr;
}

// All that a user or a program can see of the screen.
struct Seen {
  Seen() {
    // What is still to be drawn has to be in the pixels before they are copied, or two equal
    // screens could differ.
    UpdateWindows();
    const PixMap& screen = **(**GetMainDevice()).pixMap;
    // The two upper bits of rowBytes are flags and no part of the length of a row.
    const std::size_t size = static_cast<std::size_t>(screen.rowBytes & 0x3FFF) *
                             static_cast<std::size_t>(screen.bounds.bottom - screen.bounds.top);
    pixels.assign(screen.baseAddr, size);
    rect = (**GetMainDevice()).rect;
    const RgnHandle region = GetGrayRgn();
    // The bytes of the region are copied, so that its shape is compared and not its handle.
    desktop.assign(reinterpret_cast<char*>(*region), static_cast<std::size_t>((**region).size));
    hidden = GetCursorState().hidden;
    front = FrontWindow();
    GetPort(&port);
  }
  // A member added to this struct is compared without further work.
  bool operator==(const Seen&) const = default;

  std::string pixels, desktop;
  Rect rect;
  int hidden;
  WindowRef front;
  CGrafPtr port;
  bool hasMenuBar = IsMenuBarVisible();
  bool isCaptured = PVDisplayIsCaptured(PVMainDisplayID());
};

class FullScreens : public testing::Test {
 protected:
  void SetUp() override {
    EnterMovies();
    const Rect place{100, 100, 300, 400};
    CreateNewWindow(documentWindow, windowHasStandardHandler, &place, &document);
    InstallEventHandler(GetWindowEventTarget(document), drawGrey, windowDrawContent, 0, nullptr);
    ShowWindow(document);
  }
  void TearDown() override {
    DisposeWindow(document);
    ExitMovies();
  }
  WindowRef document = nullptr;
};

}  // namespace

TEST_F(FullScreens, CoverTheScreenInItsNearestMode) {
  constexpr RGBColor blue{0, 0, 0xFFFF};
  // No mode has this size; the next larger one is 800 by 600, and the call writes that back.
  std::int16_t width = 700, height = 500;
  void* state;
  WindowRef window;
  ASSERT_EQ(BeginFullScreen(&state, nullptr, &width, &height, &window, &blue, everything), noErr);
  EXPECT_EQ(width, 800);
  EXPECT_EQ(height, 600);
  EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 600, 800}));
  EXPECT_EQ(FrontWindow(), window);
  EXPECT_TRUE(IsWindowHilited(window));
  for (const bool isDrawnAnew : {false, true}) {  // as beside a film that does not fill it
    if (isDrawnAnew) {
      // In the second round the whole window is drawn once more, so the blue must come from its
      // drawing and not just from the first filling.
      ChangeWindowAttributes(window, windowHasStandardHandler, 0);
      UXViewSetNeedsDisplay(UXViewGetRoot(window), true);
    }
    UpdateWindows();
    // A point has its vertical part first: 599, 799 is the last pixel at the bottom right.
    for (const Point place : {Point{0, 0}, Point{200, 200}, Point{599, 799}}) {
      RGBColor color;
      GetPixel(*(**GetMainDevice()).pixMap, place.h, place.v, &color);
      EXPECT_EQ(color, blue) << isDrawnAnew;
    }
  }
  EXPECT_TRUE(PtInRgn({0, 0}, GetGrayRgn()));
  EXPECT_EQ(EndFullScreen(state, 0), noErr);
  // The first end has used up the state, so the same pointer is refused from then on.
  EXPECT_EQ(EndFullScreen(state, 0), paramErr);
  EXPECT_EQ(EndFullScreen(nullptr, 0), paramErr);
}

TEST_F(FullScreens, GiveTheScreenBackOnEveryRoad) {
  const struct {
    const char* name;
    std::function<void()> visit;
  } roads[] = {
      {"end", [] { FullScreen().end(); }},
      {"all displays, menu bar kept",
       [] { FullScreen(fullScreenCaptureAllDisplays | fullScreenKeepMenuBar).end(); }},
      {"the mode stays", [] { FullScreen(fullScreenKeepDisplayMode).end(); }},
      {"size only",
       [] {
         // Asking for the size changes nothing on the screen and leaves no state, so there is
         // nothing to end.
         const FullScreen asked(fullScreenOnlyAskForSize, 900, 700);
         EXPECT_EQ(asked.error, noErr);
         EXPECT_EQ(asked.state, nullptr);
         EXPECT_EQ(asked.width, 1024);
       }},
      {"the window goes first",
       [] {
         FullScreen screen;
         // The state outlives its window: ending it must still succeed and give back the mode.
         DisposeWindow(screen.window);
         screen.end();
       }},
      {"the inner one ends first",
       [] {
         FullScreen outer, inner(everything, 800, 600);
         inner.end();
         EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 480, 640}));
         outer.end();
       }},
      {"the outer one ends first",
       [] {
         FullScreen outer, inner(everything, 800, 600);
         outer.end();
         // The inner one still needs its mode, so the outer one's end must not bring back the old
         // size or the menu bar. That is left to the last one.
         EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 600, 800}));
         EXPECT_FALSE(IsMenuBarVisible());
         inner.end();
       }},
      {"a second one fails",
       [] {
         FullScreen outer;
         void* state = &outer;
         EXPECT_EQ(BeginFullScreen(&state, nullptr, nullptr, nullptr, nullptr, nullptr, everything),
                   paramErr);
         // A failed call clears the state and leaves the outer one's mode as it is.
         EXPECT_EQ(state, nullptr);
         EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 480, 640}));
         outer.end();
       }},
      {"the program leaves the library",
       [] {
         const FullScreen screen;
         ExitMovies();
         // Entered again because the fixture leaves the library once more at its end.
         EnterMovies();
         EXPECT_EQ(EndFullScreen(screen.state, 0), paramErr);
       }},
  };
  const Seen before;
  for (const auto& road : roads) {
    road.visit();
    EXPECT_TRUE(Seen() == before) << road.name;
  }
}

TEST_F(FullScreens, EndInAnyOrder) {
  const Seen before;
  for (const std::uint32_t outerFlags : {std::uint32_t{fullScreenHideCursor}, everything}) {
    for (const std::uint32_t innerFlags : {std::uint32_t{fullScreenHideCursor}, everything}) {
      // A width of 0 goes with a height of 0, and 800 with 600. With the flags of both screens and
      // the two orders that makes 16 rounds.
      for (const std::int16_t width : {0, 800}) {
        for (const bool isOuterFirst : {false, true}) {
          FullScreen outer(outerFlags), inner(innerFlags, width, width ? 600 : 0);
          const Rect shown = (**GetMainDevice()).rect;
          (isOuterFirst ? outer : inner).end();
          EXPECT_TRUE(!isOuterFirst || (**GetMainDevice()).rect == shown) << "the inner one goes on";
          (isOuterFirst ? inner : outer).end();
          EXPECT_TRUE(Seen() == before) << outerFlags << ", " << innerFlags << ", " << width
                                        << (isOuterFirst ? ", the outer one first" : "");
        }
      }
    }
  }
}
