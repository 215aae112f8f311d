/*
 * Opens windows on a real X server and compares what the program believes with what the desktop
 * shows. Each test starts a VirtualDisplay, most open coloured windows by show(), and the checks
 * set the program's bounds (placeOf) against those of the X tools (shownPlace, isListed) and
 * against pixels of the display. The tools are other processes and the desktop answers late, so
 * conditions mostly go as predicates to becomes() instead of being checked once. The display has
 * to be there before the first window or question about the main device. A test skips itself where
 * the server or a tool it needs is not installed.
 */
#include <SDL.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "host/dialogs.h"
#include "host/displays.h"
#include "host/event_handlers.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/grevel/screen_pixels.h"
#include "host/menus.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/scrap.h"
#include "host/screen_saver.h"
#include "host/system/waiting.h"
#include "host/testing/clock.h"
#include "host/window_server.h"
#include "host/windows.h"
#include "tests/support/virtual_display.h"

namespace {

// In the form 0xRRGGBB that display.pixel() answers in, so that a painted colour can be compared
// as it is.
constexpr std::uint32_t red = 0xFF0000, blue = 0x0000FF;

// Leaves the window as the current port and the colour as its foreground, which later drawing in
// the same test inherits.
void paint(WindowRef window, std::uint32_t color) {
  SetPortWindowPort(window);
  // Widens a byte to the 16 bits of an RGBColor by repeating it: 0xFF times 0x101 is 0xFFFF, and 0
  // stays 0.
  const auto level = [&](int shift) { return static_cast<std::uint16_t>((color >> shift & 0xFF) * 0x101); };
  const RGBColor fill{level(16), level(8), level(0)};
  RGBForeColor(&fill);
  Rect all;
  GetPortBounds(GetWindowPort(window), &all);
  PaintRect(&all);
}

// The content is given in global coordinates as top, left, bottom, right, so {100, 100, 340, 420}
// is 320 wide and 240 high. The window is painted only after it is shown, and the caller has to
// dispose of it if it must go before the test ends.
WindowRef show(const std::string& title, WindowClass kind, std::uint32_t attributes, const Rect& content,
               std::uint32_t color) {
  WindowRef window = nullptr;
  // No test here installs a handler for closing, so what becomes of a window that is asked to
  // close is left to the standard handler.
  EXPECT_EQ(CreateNewWindow(kind, attributes | windowHasStandardHandler, &content, &window), noErr);
  SetWTitle(window, PascalText(title));
  ShowWindow(window);
  paint(window, color);
  return window;
}

Rect placeOf(WindowRef window) {
  Rect place{};
  GetWindowBounds(window, contentRegion, &place);
  return place;
}

// Where the desktop has the window's content.
Rect shownPlace(const std::string& title) {
  // Each number is found by the label that xwininfo prints before it, and atoi skips the blanks
  // between them. A label that is not found counts as -1, so a title that no window has gives {-1,
  // -1, -2, -2}, which is no place a test waits for.
  const std::string text = outputOf("xwininfo -name '" + title + "'");
  const auto number = [&](const std::string& name) {
    const auto found = text.find(name);
    return found == std::string::npos ? -1 : std::atoi(text.c_str() + found + name.size());
  };
  const int left = number("Absolute upper-left X:"), top = number("Absolute upper-left Y:");
  // The tool tells a width and a height where a Rect wants the far edges: 640 and 120 with a size
  // of 320 by 240 become {120, 640, 360, 960}.
  return {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
          static_cast<std::int16_t>(top + number("Height:")),
          static_cast<std::int16_t>(left + number("Width:"))};
}

// Finds the title anywhere in the list, so a title also counts as listed when a longer one
// contains it. Where that matters, a newline after the title pins it to the end of its line.
bool isListed(const std::string& title) { return outputOf("wmctrl -u -l").find(title) != std::string::npos; }

}  // namespace

TEST(Desktop, HasEachWindowOfTheProgram) {
  const VirtualDisplay display("1280x800");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef first = show("First film", documentWindow, windowHasCloseBox, {100, 100, 340, 420}, red);
  const WindowRef second = show("Second film", documentWindow, windowHasCloseBox, {200, 300, 440, 620}, blue);
  const WindowRef dialog = show("Question", movableModalWindow, 0, {500, 100, 600, 400}, red);
  EXPECT_TRUE(
      becomes([] { return isListed("First film") && isListed("Second film") && isListed("Question"); }));
  // pixel() takes x before y, unlike Point and Rect. (350, 250) lies in both films, which share
  // 300 to 420 across and 200 to 340 down, so blue there also says that the later window is above.
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == red && display.pixel(350, 250) == blue; }));

  // The numbers are gravity, x, y, width and height, and -1 keeps the size. Where exactly the
  // content lands depends on the frame, so the place is then compared with what xwininfo says, not
  // with a constant.
  outputOf("wmctrl -r 'First film' -e 0,700,400,-1,-1");
  EXPECT_TRUE(becomes([&] { return placeOf(first).left >= 700; })) << "the user moves it";
  EXPECT_EQ(placeOf(first), shownPlace("First film"));
  MoveWindow(first, 640, 120, false);
  EXPECT_TRUE(becomes([&] {
    return shownPlace("First film") == Rect{120, 640, 360, 960};
  })) << "the program moves it";
  // Ten pixels inside the bottom right corner of the new place, so the picture has moved along
  // with the bounds.
  EXPECT_TRUE(becomes([&] { return display.pixel(950, 350) == red; }));

  FSSpec file{};
  NativePathNameToFSSpec("/tmp/東京.mov", &file);
  SetWTitle(dialog, file.name);
  EXPECT_TRUE(becomes([] { return isListed("東京.mov"); })) << "also where a program has only an FSSpec";
  SetWTitle(dialog, PascalText("Question"));
  EXPECT_TRUE(becomes([] { return isListed("Question"); }));

  // The window without a close box is asked first. Once the second film is gone, the earlier
  // request has had its chance too, and that the dialog is still valid means something.
  outputOf("wmctrl -c Question");
  outputOf("wmctrl -c 'Second film'");
  EXPECT_TRUE(becomes([&] { return !IsValidWindow(second); }));
  EXPECT_TRUE(IsValidWindow(dialog)) << "it has no close box";
  EXPECT_TRUE(IsValidWindow(first));
}

// The desktop tells of each a moment later.
TEST(Desktop, HasTheWindowInFrontThatTheProgramWantedLast) {
  const VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef films[] = {show("First film", documentWindow, 0, {100, 100, 340, 420}, red),
                             show("Second film", documentWindow, 0, {120, 120, 360, 440}, blue)};
  // Each of these points lies in one window only: (110, 110) is left of and above the second film,
  // (430, 350) is right of and below the first. (200, 200), which is asked for later, lies in
  // both.
  ASSERT_TRUE(becomes([&] { return display.pixel(110, 110) == red && display.pixel(430, 350) == blue; }));
  for (int i = 0; i < 20; ++i) {
    // Runs 0, 1, 0, 0, 1, 0 and so on, so the wanted window is sometimes another than in the round
    // before and sometimes the same.
    const int last = i % 3 % 2;
    for (int n = 0; n < 5; ++n) {
      // Five selections in turn end with films[last], as n is 4 in the last one: with last = 1 the
      // order is second, first, second, first, second.
      SelectWindow(films[(n + last) % 2]);
      EventRecord event;
      // Gives the event handling a turn between two selections but does not wait, so that they
      // follow each other closely.
      WaitNextEvent(everyEvent, &event, 0);
    }
    const auto isInFront = [&] {
      return FrontWindow() == films[last] && display.pixel(200, 200) == (last == 0 ? red : blue);
    };
    EXPECT_TRUE(becomes(isInFront)) << i;
    // A late answer to one of the first four selections would arrive in this time and bring the
    // wrong window to the front. The check after it is therefore made once, without becomes().
    RunEventLoop(0.1);
    EXPECT_TRUE(isInFront()) << "and stays there " << i;
  }
}

// Programs look there for a place for it.
TEST(Desktop, IsKnownBeforeTheFirstWindow) {
  const VirtualDisplay display("1280x800", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  // No window has been opened, so the size must come from the display itself. "1280x800" is width
  // first, the Rect height first.
  EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 800, 1280}));
  // The point is v, h: ten pixels from the bottom and from the right edge.
  EXPECT_TRUE(PtInRgn({790, 1270}, GetGrayRgn()));
}

TEST(Desktop, AcceptsNothingThatIsDroppedOnAWindow) {
  const VirtualDisplay display("640x480");
  if (!display.isThere() || outputOf("which xprop").empty()) GTEST_SKIP() << "no Xvfb, openbox or xprop";
  show("Film", documentWindow, 0, {100, 100, 340, 420}, red);
  // Waits for the window first, because xprop can only say that the property is not there once it
  // finds a window of that name.
  EXPECT_TRUE(becomes([] { return isListed("Film"); }));
  // XdndAware is the property by which an X window tells others that it takes drops. The text is
  // the whole answer of xprop, with its two blanks.
  EXPECT_EQ(outputOf("xprop -name Film XdndAware"), "XdndAware:  not found.\n");
}

TEST(Desktop, HoldsTheScreenSaverForWhatIsSeen) {
  const VirtualDisplay display("640x480");
  if (!display.isThere() || outputOf("which xset").empty()) GTEST_SKIP() << "no Xvfb, openbox or xset";
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 340, 420}, red);
  show("Another film", documentWindow, 0, {380, 100, 460, 420}, blue);
  // The point is in the other film, which stays visible when the first one is hidden. It loses its
  // blue only when something covers the display.
  const auto isCovered = [&] { return display.pixel(110, 390) != blue; };
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == red && !isCovered(); }));
  const StoppedClock clock;
  EXPECT_TRUE(SDL_IsScreenSaverEnabled());
  EXPECT_TRUE(becomes([&] {
    // Asked anew with each try, since a window that was just shown or hidden may not be known as
    // such at the first one.
    HoldScreenSaver(GetWindowPort(film));
    return !SDL_IsScreenSaverEnabled();
  }));
  HideWindow(film);
  EXPECT_TRUE(becomes([&] {
    HoldScreenSaver(GetWindowPort(film));
    return SDL_IsScreenSaverEnabled() == SDL_TRUE;
  }));
  // Sets the server's own saver to one second, with a pattern instead of a dark screen. It can
  // only come if the hold has really been given up for the hidden window.
  outputOf("xset s noblank s 1");
  EXPECT_TRUE(becomes(isCovered)) << "it comes again";
}

// Rows of so many pixels are longer than a pixel map's own field can say.
TEST(Desktop, MayBeWiderThan4095Pixels) {
  // At four bytes a pixel a row takes 20480 bytes, while the 14 low bits of rowBytes reach 16383,
  // enough for 4095 pixels.
  const VirtualDisplay display("5120x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef film = show("Film", documentWindow, 0, {200, 100, 400, 400}, red);
  EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 480, 5120}));
  MoveWindow(film, 4700, 200, false);
  // Two opposite corners of the window, which now reaches from 4700 to 5000 across and from 200 to
  // 400 down.
  EXPECT_TRUE(becomes([&] { return display.pixel(4710, 210) == red && display.pixel(4990, 390) == red; }));
  // This window is 5080 pixels wide, so its own rows are too long for the field as well, not only
  // those of the display.
  show("As wide as the display", documentWindow, 0, {50, 20, 120, 5100}, blue);
  EXPECT_TRUE(becomes([&] { return display.pixel(30, 60) == blue && display.pixel(5090, 110) == blue; }));
}

// What comes into sight must be drawn before the user lets go of the window.
TEST(Desktop, TellsWhereAWindowIsWhileItIsDragged) {
  const VirtualDisplay display("800x600");
  if (!display.isThere() || outputOf("which xdotool").empty()) GTEST_SKIP() << "no Xvfb, openbox or xdotool";
  // Reaches from 600 to 1000 on a display that is 800 wide, so a part of it is out of sight until
  // it is dragged to the left.
  const WindowRef film = show("Film", documentWindow, 0, {100, 600, 340, 1000}, red);
  EXPECT_TRUE(becomes([&] { return display.pixel(600, 100) == red; })) << "its frame has come, and is above";
  // Ten pixels above the content, on the title bar. The button stays down until the place has been
  // seen to change.
  outputOf("xdotool mousemove 700 90 mousedown 1");
  EXPECT_TRUE(becomes([&] {
    // Each try drags 50 pixels further. From 600 it takes five, as four end at 400, which is not
    // yet less than 400. The two dashes keep -50 from being read as an option.
    outputOf("xdotool mousemove_relative -- -50 0");
    return placeOf(film).left < 400;
  }));
  outputOf("xdotool mouseup 1");
  EXPECT_TRUE(becomes([&] { return placeOf(film) == shownPlace("Film"); }));
}

TEST(Desktop, TellsAWindowThatItIsMaximized) {
  const VirtualDisplay display("800x600");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef film = show("Film", documentWindow, windowIsResizable, {100, 200, 340, 500}, red);
  EXPECT_TRUE(becomes([&] { return display.pixel(200, 100) == red; }));
  RunEventLoop(1.1);  // until then a new window is put where the program wants it
  for (const char* const change : {"add", "remove"}) {
    const Rect before = shownPlace("Film");
    outputOf(std::string("wmctrl -r Film -b ") + change + ",maximized_vert,maximized_horz");
    // Waits until the desktop has changed the window before it compares. Otherwise the next check
    // could succeed at once with the old place, on which both sides still agree.
    EXPECT_TRUE(becomes([&] { return shownPlace("Film") != before; }));
    EXPECT_TRUE(becomes([&] { return placeOf(film) == shownPlace("Film"); })) << change;
  }
}

TEST(Desktop, MakesNoWindowSmallerThanItsProgramWants) {
  const VirtualDisplay display("800x600");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef dialog = show("Effects", movableModalWindow, windowIsResizable, {100, 200, 400, 600}, red);
  // Height before width: at least 200 high and 300 wide.
  EXPECT_EQ(SetWindowLeastSize(dialog, {200, 300}), noErr);
  EXPECT_TRUE(becomes([&] { return display.pixel(200, 100) == red; }));
  // The window begins 400 wide and is asked to be 100 by 100, again with each try. Once it has
  // shrunk at all, it must have stopped at exactly 300 by 200.
  EXPECT_TRUE(becomes([&] {
    outputOf("wmctrl -r Effects -e 0,-1,-1,100,100");
    return placeOf(dialog).right - placeOf(dialog).left < 400;
  }));
  const Rect place = placeOf(dialog);
  EXPECT_EQ(place.right - place.left, 300);
  EXPECT_EQ(place.bottom - place.top, 200);
  EXPECT_TRUE(becomes([&] { return shownPlace("Effects") == placeOf(dialog); }));
}

TEST(Desktop, LetsNobodyDrawInAMinimizedWindowUntilItIsBack) {
  const VirtualDisplay display("800x600");
  if (!display.isThere() || outputOf("which xdotool").empty()) GTEST_SKIP() << "no Xvfb, openbox or xdotool";
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  // Counts both hiding and showing events, so 0 at the end means that the program was told of
  // neither.
  int hidings = 0;
  // The comma lets one expression count and still return noErr.
  const auto count = [](EventHandlerCallRef, EventRef, Word all) { return ++*all.to<int*>(), OSErr{noErr}; };
  const EventType hides[] = {windowHidden, windowShown};
  InstallEventHandler(GetWindowEventTarget(film), count, hides, &hidings, nullptr);
  const auto update = [](EventHandlerCallRef, EventRef, Word data) {
    const auto window = data.to<WindowRef>();
    BeginUpdate(window);
    // Blue is painted by this handler and nowhere else in the test. Red is the first picture and
    // green the one drawn while minimized, so the colour tells whose drawing is seen.
    paint(window, blue);
    EndUpdate(window);
    return OSErr{noErr};
  };
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == red; }));
  // Deals with updates left from the first showing before the handler is there, so that a later
  // blue comes from the return of the window.
  UpdateWindows();
  InstallEventHandler(GetWindowEventTarget(film), update, windowUpdate, film, nullptr);
  const RgnHandle drawable = NewRgn();
  // A minimized window is known by its empty visible region. IsWindowVisible keeps answering true
  // for it, as is checked below.
  const auto isDrawable = [&] {
    GetPortVisRgn(GetWindowPort(film), drawable);
    return !EmptyRgn(drawable);
  };

  outputOf("xdotool windowminimize $(xdotool search --name Film)");
  EXPECT_TRUE(becomes([&] { return !isDrawable(); }));
  EXPECT_TRUE(IsWindowVisible(film));
  // Drawn while the visible region is empty. If it got through, green would be seen when the
  // window returns.
  paint(film, 0x00FF00);
  outputOf("xdotool windowmap $(xdotool search --name Film)");
  EXPECT_TRUE(becomes(isDrawable));
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == blue && display.pixel(390, 290) == blue; }));
  EXPECT_EQ(hidings, 0) << "for the program it was there all the time";

  outputOf("xdotool windowminimize $(xdotool search --name Film)");
  EXPECT_TRUE(becomes([&] { return !isDrawable(); }));
  // Hides the window while it is minimized. It has to leave the list entirely, and the next
  // ShowWindow has to bring it back drawable instead of still minimized.
  HideWindow(film);
  EXPECT_TRUE(becomes([] { return !isListed("Film"); }));
  ShowWindow(film);
  EXPECT_TRUE(becomes([&] { return isDrawable() && display.pixel(110, 110) == blue; })) << "it is a new one";
  DisposeRgn(drawable);
}

// A film takes long to draw over what was erased before.
TEST(Desktop, ShowsNoUpdateThatIsHalfDrawn) {
  const VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 340, 420}, red);
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == red; }));
  const StoppedClock clock;
  BeginUpdate(film);
  Rect all;
  GetPortBounds(GetWindowPort(film), &all);
  // Marked between BeginUpdate and EndUpdate, the area is left for the next update, so the second
  // BeginUpdate has the whole content to draw.
  InvalWindowRect(film, &all);
  EndUpdate(film);
  BeginUpdate(film);
  paint(film, blue);
  // The display's thread answers each of these between its looks at the windows.
  for (int i = 0; i < 100; ++i) {
    ClearScrap();
    PutScrapFlavor('TEXT', "text", 4);
  }
  // Checked once and at once: blue is already painted, but it may reach the display only with
  // EndUpdate.
  EXPECT_EQ(display.pixel(110, 110), red);
  EndUpdate(film);
  EXPECT_TRUE(becomes([&] { return display.pixel(110, 110) == blue; }));
}

// Whoever types in another program goes on there when a window of this one closes by itself.
TEST(Desktop, TakesNoKeysFromAnotherProgram) {
  // Compares the whole name of the window that has the keyboard focus. The newline is the one that
  // xdotool prints after it.
  const VirtualDisplay display("800x600");
  if (!display.isThere() || outputOf("which xev xdotool").empty()) GTEST_SKIP() << "no Xvfb, xev or xdotool";
  const auto hasKeys = [](const std::string& title) {
    return outputOf("xdotool getwindowfocus getwindowname") == title + "\n";
  };
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  EXPECT_TRUE(becomes([&] { return hasKeys("Film"); }));
  WindowRef progress = show("Export", documentWindow, 0, {400, 100, 500, 400}, blue);
  EXPECT_TRUE(becomes([&] { return hasKeys("Export"); }));
  // Here the program has the keys itself, so they must go on to its other window. Below, when xev
  // has them, the same call must leave them there.
  DisposeWindow(progress);
  EXPECT_TRUE(becomes([&] { return hasKeys("Film"); }));

  progress = show("Export", documentWindow, 0, {400, 100, 500, 400}, blue);
  EXPECT_TRUE(becomes([&] { return hasKeys("Export"); }));
  // Runs in the background so that outputOf can return. Its window is called "Event Tester".
  outputOf("xev > /dev/null 2>&1 &");
  EXPECT_TRUE(becomes([&] {
    // Repeated because the window of xev may not be there yet at the first tries.
    outputOf("wmctrl -a 'Event Tester'");
    return hasKeys("Event Tester");
  }));
  DisposeWindow(progress);
  // The new title serves as a mark: once it is listed and "Export" is gone, the desktop has dealt
  // with the closing, and one look at the focus is enough. The newline keeps "Export" from
  // matching the beginning of "Exported film".
  SetWTitle(film, PascalText("Exported film"));
  EXPECT_TRUE(becomes([] { return isListed("Exported film") && !isListed("Export\n"); }));
  EXPECT_TRUE(hasKeys("Event Tester"));
}

TEST(Desktop, MayGetAnotherSizeAtAnyTime) {
  const VirtualDisplay display("1600x600");
  if (!display.isThere() || outputOf("xrandr").empty()) GTEST_SKIP() << "no Xvfb, openbox or xrandr";
  show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  int changes = 0;
  const auto count = [](PVDirectDisplayID, std::uint32_t, void* all) { ++*static_cast<int*>(all); };
  ASSERT_EQ(PVDisplayRegisterReconfigurationCallback(count, &changes), noErr);
  const auto becomesAsWideAs = [](int width) {
    return becomes([&] { return (**GetMainDevice()).rect.right == width; });
  };
  // After the pixel clock come four numbers for the width and four for the height, each beginning
  // with the visible size, so this is a mode of 800 by 600.
  outputOf("xrandr --newmode small 40 800 810 820 840 600 605 610 620 && xrandr --addmode screen small");
  outputOf("xrandr --output screen --mode small");
  EXPECT_TRUE(becomesAsWideAs(800));
  outputOf("xrandr --output screen --mode 1600x600");
  EXPECT_TRUE(becomesAsWideAs(1600));
  // One call for each of the two changes of mode.
  EXPECT_EQ(changes, 2);
  show("Another film", documentWindow, 0, {300, 1200, 500, 1500}, blue);
  // Lies beyond the 800 pixels of the small mode, so the regained width can really be drawn on.
  EXPECT_TRUE(becomes([&] { return display.pixel(1490, 490) == blue; }));
}

// One screen may be several displays, whatever its cables say.
TEST(Desktop, IsDividedAsTheUserHasDoneItBefore) {
  const VirtualDisplay display("1600x600");
  if (!display.isThere() || outputOf("xrandr").empty()) GTEST_SKIP() << "no Xvfb, openbox or xrandr";
  // Size in pixels and millimetres, then the offset. The only output belongs to the left half, so
  // the right one is given none.
  outputOf("xrandr --setmonitor left 800/200x600/150+0+0 screen");
  outputOf("xrandr --setmonitor right 800/200x600/150+800+0 none");
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 600, 800}));
  RepositionWindow(film, nullptr, centerOnMainScreen);
  // (800 - 300) / 2. The middle of the undivided 1600 pixels would give 650.
  EXPECT_EQ(placeOf(film).left, 250);
}

// A small display beside a higher one often begins further down.
TEST(Desktop, MayHaveNoDisplayInItsCorner) {
  const VirtualDisplay display("1600x900");
  if (!display.isThere() || outputOf("xrandr").empty()) GTEST_SKIP() << "no Xvfb, openbox or xrandr";
  const WindowRef film = show("Film", documentWindow, 0, {400, 100, 600, 400}, red);
  // The main display begins 300 pixels down and the one beside it at the top, so no display covers
  // (0, 0).
  outputOf("xrandr --setmonitor small 800/200x600/150+0+300 screen");
  outputOf("xrandr --setmonitor high 800/200x900/200+800+0 none");
  // The other mode has the same 1600 by 900 pixels, so a new main device comes from the division
  // and not from another size.
  outputOf("xrandr --newmode other 40 1600 1610 1620 1640 900 905 910 920 && xrandr --addmode screen other");
  outputOf("xrandr --output screen --mode other");
  EXPECT_TRUE(becomes([] { return (**GetMainDevice()).rect == Rect{300, 0, 900, 800}; }));

  RepositionWindow(film, nullptr, centerOnMainScreen);
  // The middle of the main display is at 300 + (600 - 200) / 2 = 500. Without its offset the
  // window would be put at 200.
  EXPECT_GT(placeOf(film).top, 400);
  const MenuRef menu = NewMenu(1, PascalText("Menu"));
  InsertMenu(menu, 0);
  DrawMenuBar();
  const Rect place = placeOf(film);
  // The menu bar is looked for ten pixels above the content of the film, so the place is read from
  // the window and not from the display.
  EXPECT_TRUE(becomes([&] { return display.pixel(place.left + 2, place.top - 10) == 0xF4F4F4; }));

  ASSERT_EQ(PVDisplayCapture(PVMainDisplayID()), noErr);
  const CGrafPtr screen = CreateNewPort();
  SetPort(screen);
  // In a new port local and global coordinates are the same, even though the main display begins
  // at 300. So the rectangle of the device can be painted as it is, and its corners are at (0,
  // 300) and (799, 899).
  Point corner{300, 0};
  LocalToGlobal(&corner);
  EXPECT_EQ(corner, (Point{300, 0}));
  const RGBColor color{0, 0, 0xFFFF};
  RGBForeColor(&color);
  PaintRect(&(**GetMainDevice()).rect);
  EXPECT_TRUE(becomes([&] { return display.pixel(0, 300) == blue && display.pixel(799, 899) == blue; }));
  PVDisplayRelease(PVMainDisplayID());
  DisposePort(screen);
}

TEST(Desktop, HasTheUsualSizeOnADisplayOfSmallPixels) {
  // Set before the display is made, so that it holds from the first question on. 1600 by 1000
  // pixels then count as 800 by 500.
  setenv("HALDEN_SCALE", "2", 1);
  const VirtualDisplay display("1600x1000");
  if (!display.isThere() || outputOf("which xdotool").empty()) GTEST_SKIP() << "no Xvfb, openbox or xdotool";
  const WindowRef film = show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  EXPECT_EQ((**GetMainDevice()).rect, (Rect{0, 0, 500, 800}));
  // The content from 100 to 400 across and 100 to 300 down covers 200 to 800 and 200 to 600 in
  // pixels; both points are just inside.
  EXPECT_TRUE(becomes([&] { return display.pixel(202, 202) == red && display.pixel(797, 597) == red; }));
  // Halved and rounded down this is h 250 and v 150. The event mask of 0 lets no event through,
  // but the record still tells where the mouse is.
  outputOf("xdotool mousemove 500 301");
  EXPECT_TRUE(becomes([] {
    EventRecord event;
    WaitNextEvent(0, &event, 0);
    return event.where == Point{150, 250};
  }));

  // A picture that is made smaller keeps each of its columns, also when the window moves.
  constexpr Rect picture{0, 0, 80, 200}, place{20, 20, 60, 120};
  // 200 by 80 pixels go into a place of 100 by 40, which at scale 2 is 200 by 80 pixels again, so
  // no column needs to be lost.
  GWorldPtr stripes = nullptr;
  ASSERT_EQ(NewGWorld(&stripes, 32, &picture, nullptr, nullptr, 0), noErr);
  SetGWorld(stripes, nullptr);
  EraseRect(&picture);
  // Draws every second column, beginning with 0, so even columns are black and odd ones white.
  for (std::int16_t h = 0; h < picture.right; h += 2) {
    MoveTo(h, 0);
    LineTo(h, picture.bottom);
  }
  SetPortWindowPort(film);
  const RGBColor black{};
  // paint() has left red as the foreground, and CopyBits takes the foreground into account.
  RGBForeColor(&black);
  const PixMapHandle pixels = GetPortPixMap(GetWindowPort(film));
  CopyBits(*GetPortPixMap(stripes), *pixels, &picture, &place, copyMode, nullptr);
  DisposeGWorld(stripes);
  // Both calls look at column 10 of the picture, an even one. The place begins at 240 (2 * (100 +
  // 20)) before the move and at 340 (2 * (150 + 20)) after it.
  const auto hasStripes = [&](int h, int v) {
    return display.pixel(h, v) == 0 && display.pixel(h + 1, v) == 0xFFFFFF && display.pixel(h + 2, v) == 0;
  };
  EXPECT_TRUE(becomes([&] { return hasStripes(250, 250); }));
  MoveWindow(film, 150, 120, false);
  EXPECT_TRUE(becomes([&] { return hasStripes(350, 290); }));

  // As codecs do, straight into the window's own pixels.
  PixMap own;
  GetPixelsOnScreen(*pixels, GetMainDevice(), &own);
  for (int v = 28; v < 33; ++v) {
    // Byte offset of (30, v) in the pixel map. The mask takes the flag bits off rowBytes, and
    // bounds may begin elsewhere than at 0.
    const int first = (v - own.bounds.top) * (own.rowBytes & 0x3FFF) + 4 * (30 - own.bounds.left);
    // 40 bytes are ten pixels, h 30 to 39, each FF FF 00 00: alpha, red, green, blue, which is
    // red.
    for (int i = 0; i < 40; ++i) own.baseAddr[first + i] = static_cast<char>(i % 4 < 2 ? 0xFF : 0);
  }
  constexpr Rect besides{30, 40, 31, 41};
  // Ordinary drawing of a single pixel just right of those written by hand. The one looked at,
  // (370, 300), is h 35, v 30, where stripes were before, so red there must be the written bytes.
  PaintRect(&besides);
  EXPECT_TRUE(becomes([&] { return display.pixel(370, 300) == red; }));
}

// A screen has no room for all of it.
TEST(Desktop, MayHaveAVeryLargeDisplay) {
  const VirtualDisplay display("8192x4320");
  if (!display.isThere() || outputOf("xrandr").empty()) GTEST_SKIP() << "no Xvfb, openbox or xrandr";
  show("Film", documentWindow, 0, {100, 100, 300, 400}, red);
  EXPECT_EQ((**GetMainDevice()).rect.right, 8192);
  outputOf("xrandr --newmode small 40 800 810 820 840 600 605 610 620 && xrandr --addmode screen small");
  outputOf("xrandr --output screen --mode small");
  // The change to a small size must still be noticed after beginning with so large a one.
  EXPECT_TRUE(becomes([] { return (**GetMainDevice()).rect == Rect{0, 0, 600, 800}; }));
}

namespace {

// Ends the server below a program that shows a window, or one that only exports.
[[noreturn]] void outlive(VirtualDisplay& display, bool showsWindow) {
  // Ends the process by a signal if one of the loops below never returns. That is not the exit
  // code 0 the test asks for.
  alarm(30);
  // The text on the standard error output is what the test looks for; it proves that the program's
  // exit handlers have run.
  std::atexit([] { static_cast<void>(!write(2, "end handler", 11)); });
  if (showsWindow) show("Film", documentWindow, 0, {100, 100, 340, 420}, red);
  // Asked before the server ends. With a window it also waits until the desktop has it, so that
  // the server does not go while the window is still being made.
  const bool hasUser = canUserAnswer() && (!showsWindow || becomes([] { return isListed("Film"); }));
  // Holds the button down, and nothing here releases it: WaitMouseUp has to end because the
  // display is gone.
  withInput([](InputState& input) { input.pressButton(0); });
  display.end();
  while (WaitMouseUp()) RunEventLoop(0.01);
  // Nothing here quits this loop either, so it must return by itself once the server has ended.
  if (showsWindow) RunApplicationEventLoop();
  std::exit(hasUser ? 0 : 1);
}

}  // namespace

TEST(Desktop, ShowsACapturedScreenToWhomeverDrawsOnIt) {
  const VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  show("Film", documentWindow, 0, {100, 100, 340, 420}, blue);
  EXPECT_TRUE(becomes([&] { return display.pixel(200, 200) == blue; }));
  ASSERT_EQ(PVDisplayCapture(PVMainDisplayID()), noErr);
  const CGrafPtr screen = CreateNewPort();
  SetPort(screen);
  const RGBColor color{0xFFFF, 0, 0};
  RGBForeColor(&color);
  PaintRect(&(**GetMainDevice()).rect);
  EXPECT_TRUE(becomes([&] { return display.pixel(0, 0) == red && display.pixel(200, 200) == red; }));
  EXPECT_EQ(PVDisplayRelease(PVMainDisplayID()), noErr);
  // The test does not paint the film again; its picture has to come back by the release alone.
  EXPECT_TRUE(becomes([&] { return display.pixel(200, 200) == blue; }));
  DisposePort(screen);
}

TEST(Desktop, ShowsEveryLetterOfATitle) {
  const VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const WindowRef window = show("Film", documentWindow, 0, {100, 100, 200, 300}, red);
  // Waits for the first title, so that the second is a change to a window the desktop already has.
  EXPECT_TRUE(becomes([&] { return isListed("Film"); }));
  // A dash, and emoji that are joined.
  SetWindowTitleWithMRString(window, MRLiteral("1 \u2013 \U0001F469\u200D\U0001F467"));
  EXPECT_TRUE(becomes([&] { return isListed("1 \u2013 \U0001F469\u200D\U0001F467"); }));
}

TEST(Desktop, CancelsADialogByItsCloseButton) {
  const VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  // Without a title a window has the program's name.
  const auto close = [](EventLoopTimerRef timer, void*) {
    // The alert may not be listed at the first try. The timer has an interval of 0 and so fires
    // once, which is why it sets its own next time.
    if (isListed("desk_tests")) outputOf("wmctrl -c desk_tests");
    SetEventLoopTimerNextFireTime(timer, 0.1);
  };
  InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0, close, nullptr, nullptr);
  const AlertButtons buttons{reinterpret_cast<ConstStr255Param>("\006Delete"),
                             reinterpret_cast<ConstStr255Param>("\006Cancel"), nullptr};
  std::int16_t item = 0;
  EXPECT_EQ(
      StandardAlert(noteAlert, reinterpret_cast<ConstStr255Param>("\004Film"), nullptr, &buttons, &item),
      noErr);
  // Closing counts as the second button, Cancel.
  EXPECT_EQ(item, 2);
}

// The parameter says whether the program shows a window or only exports.
class DisplayThatGoes : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, DisplayThatGoes, testing::Bool());

TEST_P(DisplayThatGoes, LetsTheProgramComeToItsEnd) {
  VirtualDisplay display("640x480");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  // The death test runs outlive() in a process of its own, which must end with 0 and have written
  // the handler's text.
  EXPECT_EXIT(outlive(display, GetParam()), testing::ExitedWithCode(0), "end handler");
}
