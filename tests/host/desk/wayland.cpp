// A desktop on Wayland, which counts in points, and has two pixels in each.
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <string>

#include "host/clock.h"
#include "host/event_handlers.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/grevel.h"
#include "host/menus.h"
#include "host/pascal_text.h"
#include "host/windows.h"
#include "tests/support/host_folder.h"
#include "tests/support/virtual_display.h"

namespace {

// Shows its desktop in a window on another display.
class Compositor {
 public:
  // Starts the compositor inside the X display and points the program at it. The runtime folder is
  // set before the start because both sides find the socket there.
  Compositor() {
    const std::string folder = scratchFolder();
    setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
    // Without frames, which take a window's first clicks where they are installed.
    setenv("LIBDECOR_PLUGIN_DIR", folder.c_str(), 1);
    // Animations could blend colours, and placeWith looks for exact ones.
    outputOf("printf '[shell]\\nanimation=none\\nlocking=false\\n' > " + folder + "/weston.ini");
    // 400 by 300 points at a scale of 2 fill the 800 by 600 pixels of the outer display. The shell
    // prints the process number of what it started, for the destructor.
    const std::string start = "weston --config=" + folder + "/weston.ini --backend=x11-backend.so " +
                              "--use-pixman --scale=2 --width=400 --height=300 --socket=desktop " +
                              "--idle-time=0 >" + folder + "/weston.log 2>&1 & echo $!";
    process_ = std::atoi(outputOf(start).c_str());
    // Nothing here may look for events: the program would connect to the other display.
    outputOf("for i in $(seq 300); do [ -e " + folder + "/desktop ] && break; sleep 0.1; done");
    // The loop above allows the socket 300 times 0.1 seconds, about half a minute. The name is the
    // one given to the compositor.
    setenv("WAYLAND_DISPLAY", "desktop", 1);
    setenv("SDL_VIDEODRIVER", "wayland", 1);
  }
  ~Compositor() {
    // The number is 0 when the start printed none, and kill with 0 would signal the test's own
    // process group.
    if (process_ > 0) kill(process_, SIGTERM);
  }
  // A copy would end the compositor when it was destroyed.
  Compositor(const Compositor&) = delete;
  Compositor& operator=(const Compositor&) = delete;

 private:
  pid_t process_ = 0;
};

// Where the compositor shows something of a colour, whose neighbours have it too; -1: nowhere.
Point placeWith(const VirtualDisplay& display, std::uint32_t color) {
  // Looks at every twentieth pixel, from the top left. The answer is in pixels of the outer
  // display, not in the desktop's points.
  for (std::int16_t v = 20; v < 580; v += 20) {
    for (std::int16_t h = 20; h < 780; h += 20) {
      const auto isSo = [&](int dh, int dv) { return display.pixel(h + dh, v + dv) == color; };
      // The neighbours 12 pixels to the right and below rule out thin lines and stray dots of the
      // same colour.
      if (isSo(0, 0) && isSo(12, 0) && isSo(0, 12)) return {v, h};
    }
  }
  return {-1, -1};
}

WindowRef show(const Rect& content, const RGBColor& color, WindowClass kind = documentWindow) {
  WindowRef window = nullptr;
  EXPECT_EQ(CreateNewWindow(kind, 0, &content, &window), noErr);
  ShowWindow(window);
  SetPortWindowPort(window);
  RGBForeColor(&color);
  // Larger than any window here; the port clips it to the content.
  constexpr Rect all{0, 0, 1000, 1000};
  PaintRect(&all);
  return window;
}

}  // namespace

TEST(DesktopOnWayland, ShowsAllPixelsThatItsDisplayHas) {
  if (outputOf("which weston").empty()) GTEST_SKIP() << "no weston";
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  const Compositor compositor;

  // The stripes are 500 by 300 and go into 250 by 150 points. At two pixels a point that is one to
  // one, so each line keeps its own pixel.
  constexpr Rect content{50, 50, 200, 300}, stripes{0, 0, 300, 500}, all{0, 0, 150, 250};
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &stripes, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  EraseRect(&stripes);
  // Every second column is drawn, leaving single black and white columns side by side.
  for (std::int16_t h = 0; h < stripes.right; h += 2) {
    MoveTo(h, 0);
    LineTo(h, stripes.bottom);
  }
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  SetPortWindowPort(window);
  CopyBits(*GetPortPixMap(world), *GetPortPixMap(GetWindowPort(window)), &stripes, &all, copyMode, nullptr);
  // The desktop alone knows where the window is.
  const auto isStriped = [&](int h, int v) {
    for (int i = 0; i < 4; ++i) {
      // Black beside white adds up to 0xFFFFFF in either order. Two white pixels give 0x1FFFFFE
      // and two black ones 0, so plain areas fail.
      if (display.pixel(h + i, v) + display.pixel(h + i + 1, v) != 0xFFFFFF) return false;
    }
    return true;
  };
  EXPECT_TRUE(becomes([&] {
    // Steps of 100 cannot miss a window that covers 500 by 300 pixels.
    for (int v = 50; v < 600; v += 100) {
      for (int h = 50; h < 800; h += 100) {
        if (isStriped(h, v)) return true;
      }
    }
    return false;
  }));
  DisposeGWorld(world);
}

TEST(DesktopOnWayland, TakesClicksAfterDialogsHaveClosed) {
  if (outputOf("which weston").empty() || outputOf("which xdotool").empty())
    GTEST_SKIP() << "no weston or xdotool";
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  const Compositor compositor;
  const auto click = [&](std::uint32_t color, WindowRef window) {
    Point place{};
    // The search stores its result in place, so the click goes to where the colour was last found.
    EXPECT_TRUE(becomes([&] { return (place = placeWith(display, color)).v > 0; })) << color;
    // Compositors can miss the first movement, and all places are wrong by it then. Here it is none.
    outputOf("xdotool mousemove 0 0 sleep 0.2 mousemove " + std::to_string(place.h) + " " +
             std::to_string(place.v) + " click 1");
    EventRecord event{};
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // A click that gets lost ends the wait after 30 seconds, and the comparison below then reports
    // it.
    while (event.what != eventMouseDown && std::chrono::steady_clock::now() < end)
      WaitNextEvent(everyEvent, &event, 1);
    WindowRef clicked = nullptr;
    FindWindow(event.where, &clicked);
    EXPECT_EQ(clicked, window);
  };
  const WindowRef film = show({50, 50, 250, 250}, {0xFFFF, 0, 0});
  click(0xFF0000, film);
  for (int i = 0; i < 3; ++i) {
    // The dialogs are 80, 100 and 120 points high, so no two in a row have the same size.
    const WindowRef dialog = show({100, 100, std::int16_t(180 + 20 * i), 250}, {0, 0, 0xFFFF});
    click(0x0000FF, dialog);
    DisposeWindow(dialog);
    // The dialog must be gone from the screen, not just disposed of, before the film is clicked
    // again.
    EXPECT_TRUE(becomes([&] { return placeWith(display, 0x0000FF).v < 0; }));
    click(0xFF0000, film);
  }
}

TEST(DesktopOnWayland, IsSeenAgainAfterFullScreen) {
  if (outputOf("which weston").empty()) GTEST_SKIP() << "no weston";
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  const Compositor compositor;
  show({50, 50, 150, 250}, {0xFFFF, 0, 0});
  const auto isSeen = [&] { return placeWith(display, 0xFF0000).v > 0; };
  ASSERT_TRUE(becomes(isSeen));
  const Rect screen = (*GetMainDevice())->rect;
  const WindowRef whole = show(screen, {0, 0, 0xFFFF}, plainWindow);
  // Both are needed: the blue window is there, and it hides the red one entirely.
  ASSERT_TRUE(becomes([&] { return placeWith(display, 0x0000FF).v > 0 && !isSeen(); }));
  DisposeWindow(whole);
  EXPECT_TRUE(becomes(isSeen));
}

// A key may open them before any press.
TEST(DesktopOnWayland, ShowsWholeMenusInTheirWindows) {
  if (outputOf("which weston").empty()) GTEST_SKIP() << "no weston";
  // Static because the timer's callback is a plain function and can capture nothing.
  static const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  const Compositor compositor;
  show({50, 50, 170, 250}, {0xFFFF, 0, 0});
  ASSERT_TRUE(becomes([&] { return placeWith(display, 0xFF0000).v > 0; }));
  const MenuRef menu = NewMenu(5, PascalText("Menu"));
  for (int i = 0; i < 30; ++i) AppendMenu(menu, PascalText("Item"));
  // With -1 the menu is known for popping up but takes no place in the menu bar.
  InsertMenu(menu, -1);
  // Up from the first item to the last, which is chosen when it is seen.
  const auto look = [](EventLoopTimerRef timer, void*) {
    enum : std::uint32_t { enter = 13, escape = 27, up = 30 };
    constexpr std::uint32_t ground = 0xFFFFFF, chosen = 0x3060C8;
    static int looks = 0;
    static std::uint32_t awaited = ground;
    const bool isSeen = placeWith(display, awaited).v > 0;
    // Misses are counted over both stages. At ten looks a second, 200 of them are about 20
    // seconds.
    if (!isSeen && ++looks < 200) return;
    // The first sight of the menu's ground sends Up, the sight of the chosen colour sends Enter.
    // If either stays away, Escape closes the menu, so the test fails instead of hanging.
    const std::uint32_t key = !isSeen ? escape : awaited == ground ? up : enter;
    awaited = chosen;
    withInput(
        [&](InputState& input) { input.queue.push_back(input.event(eventKeyDown, key, HostNanoseconds())); });
    // After Up the timer goes on, since the chosen item has yet to be seen.
    if (key != up) RemoveEventLoopTimer(timer);
  };
  InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0.1, look, nullptr, nullptr);
  // The menu opens at item 1, from which one step up wraps round to item 30.
  EXPECT_EQ(PopUpMenuSelect(menu, 60, 60, 1) & 0xFFFF, 30);
  DisposeMenu(menu);
}
