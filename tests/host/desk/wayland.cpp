// A desktop on Wayland, which counts in points, and has two pixels in each.
#include <gtest/gtest.h>
#include <signal.h>

#include <cstdlib>

#include "host/events.h"
#include "host/grevel.h"
#include "host/windows.h"
#include "tests/support/host_folder.h"
#include "tests/support/virtual_display.h"

namespace {

// Shows its desktop in a window on another display.
class Compositor {
 public:
  Compositor() {
    const std::string folder = scratchFolder();
    setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
    outputOf("printf '[shell]\\nanimation=none\\nlocking=false\\n' > " + folder + "/weston.ini");
    const std::string start = "weston --config=" + folder + "/weston.ini --backend=x11-backend.so " +
                              "--use-pixman --scale=2 --width=400 --height=300 --socket=desktop " +
                              "--idle-time=0 >" + folder + "/weston.log 2>&1 & echo $!";
    process_ = std::atoi(outputOf(start).c_str());
    // Nothing here may look for events: the program would connect to the other display.
    outputOf("for i in $(seq 300); do [ -e " + folder + "/desktop ] && break; sleep 0.1; done");
    setenv("WAYLAND_DISPLAY", "desktop", 1);
    setenv("SDL_VIDEODRIVER", "wayland", 1);
  }
  ~Compositor() {
    if (process_ > 0) kill(process_, SIGTERM);
  }
  Compositor(const Compositor&) = delete;
  Compositor& operator=(const Compositor&) = delete;

 private:
  pid_t process_ = 0;
};

}  // namespace

TEST(DesktopOnWayland, ShowsAllPixelsThatItsDisplayHas) {
  if (outputOf("which weston").empty()) GTEST_SKIP() << "no weston";
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  const Compositor compositor;

  constexpr Rect content{50, 50, 200, 300}, stripes{0, 0, 300, 500}, all{0, 0, 150, 250};
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &stripes, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  EraseRect(&stripes);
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
      if (display.pixel(h + i, v) + display.pixel(h + i + 1, v) != 0xFFFFFF) return false;
    }
    return true;
  };
  EXPECT_TRUE(becomes([&] {
    for (int v = 50; v < 600; v += 100) {
      for (int h = 50; h < 800; h += 100) {
        if (isStriped(h, v)) return true;
      }
    }
    return false;
  }));
  DisposeGWorld(world);
}
