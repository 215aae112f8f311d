/*
 * Checks the simulated screens: ports that show on them, coordinates, changes of mode, saving to a
 * file, and drawing from several threads. The tests draw through a window's port and then read the
 * pixels of the screen devices themselves, so both the drawing and the way from local to global
 * coordinates are under test. A window's local point plus its place on the desktop gives the
 * global point, which is how the expected positions are worked out.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "host/grevel/devices.h"
#include "host/grevel/shapes.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
#include "tests/support/host_folder.h"

namespace {

constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0}, red{0xFFFF, 0, 0};

// Takes h before v, as GetPixel does, whereas Point and Rect put the vertical value first. The
// coordinates are those of the map's bounds: global for a screen, local for a window.
RGBColor at(PixMapHandle map, std::int16_t h, std::int16_t v) {
  RGBColor color;
  GetPixel(*map, h, v, &color);
  return color;
}

}  // namespace

// The second screen stands to the right of the first one and has other pixels.
TEST(Screens, AWindowAcrossTwoScreensShowsOnBoth) {
  // The second screen starts at column 200, where the first one ends, but reaches from row 10 to
  // row 90 only.
  const ScreenSetup setups[] = {{{0, 0, 100, 200}, 32}, {{10, 200, 90, 320}, 8}};
  ASSERT_EQ(ConfigureScreens(setups, 2), noErr);
  const GDHandle first = GetMainDevice(), second = GetNextDevice(first);
  ASSERT_NE(second, nullptr);
  EXPECT_EQ(GetNextDevice(second), nullptr);
  EXPECT_TRUE(PtInRgn({50, 250}, GetGrayRgn()));
  // Row 5 lies above the top of the second screen, so this point belongs to no screen although the
  // first one has such a row.
  EXPECT_FALSE(PtInRgn({5, 250}, GetGrayRgn()));

  // Columns 150 to 250 put half of the window on either side of the seam at 200. The painted
  // rectangle is far larger than the window, so the window's edges have to cut it.
  constexpr Rect global{20, 150, 70, 250}, everything{-100, -100, 300, 300};
  const CGrafPtr window = NewScreenPort(&global);
  EXPECT_FALSE(IsPortOffscreen(window));
  SetGWorld(window, nullptr);
  RGBForeColor(&red);
  PaintRect(&everything);
  for (const GDHandle device : {first, second}) {
    const PixMapHandle pixels = (**device).pixMap;
    const Rect screen = (**device).rect;
    for (std::int16_t v = screen.top; v < screen.bottom; ++v) {
      for (std::int16_t h = screen.left; h < screen.right; ++h) {
        ASSERT_EQ(at(pixels, h, v), PtInRect({v, h}, &global) ? red : white) << h << ", " << v;
      }
    }
  }

  // Pixels come from both screens and go to both.
  constexpr Rect area{0, 0, 50, 100}, mark{10, 45, 20, 55};
  // Local columns 45 to 54 are global 195 to 204, so the mark has five columns on both screens.
  RGBForeColor(&black);
  PaintRect(&mark);
  GWorldPtr world;
  ASSERT_EQ(NewGWorld(&world, 32, &area, nullptr, nullptr, 0), noErr);
  CopyBits(*GetPortPixMap(window), *GetPortPixMap(world), &area, &area, copyMode, nullptr);
  EXPECT_EQ(at(GetPortPixMap(world), 45, 10), black);
  EXPECT_EQ(at(GetPortPixMap(world), 54, 19), black);
  EXPECT_EQ(at(GetPortPixMap(world), 55, 19), red);
  // The window is made white first, so that black found on the screens afterwards must have come
  // from the world.
  EraseRect(&area);
  CopyBits(*GetPortPixMap(world), *GetPortPixMap(window), &area, &area, copyMode, nullptr);
  // Local (49, 10) is global (199, 30), the last column of the first screen. Local 54 and 55 are
  // global 204 and 205: the mark's last column and the one after it.
  EXPECT_EQ(at((**first).pixMap, 199, 30), black);
  EXPECT_EQ(at((**second).pixMap, 204, 39), black);
  EXPECT_EQ(at((**second).pixMap, 205, 39), red);

  // The second screen's own record, in the window's coordinates, is the window too.
  PixMap record = **(**second).pixMap;
  const Rect screen = record.bounds;
  // Takes off the window's place, 20 down and 150 across, so the record starts at local column 50
  // and local 54 is again global 204.
  record.bounds = {static_cast<std::int16_t>(screen.top - 20), static_cast<std::int16_t>(screen.left - 150),
                   static_cast<std::int16_t>(screen.bottom - 20),
                   static_cast<std::int16_t>(screen.right - 150)};
  constexpr Rect clip{0, 0, 50, 80};
  ClipRect(&clip);
  EraseRect(&area);
  CopyBits(*GetPortPixMap(world), &record, &area, &area, copyMode, nullptr);
  EXPECT_EQ(at((**second).pixMap, 204, 39), black);
  // Global 231 is local 81, outside of the clip's 80 columns, so the erasing has not made it
  // white.
  EXPECT_EQ(at((**second).pixMap, 231, 39), red) << "the clip holds";
  DisposeGWorld(world);
  DisposePort(window);
}

TEST(Screens, PixelsStayInPlaceWhenTheOriginMoves) {
  constexpr Rect global{100, 200, 150, 260}, clip{0, 0, 10, 10}, pixel{5, 7, 6, 8};
  const CGrafPtr window = NewScreenPort(&global);
  SetPort(window);
  ClipRect(&clip);
  for (const Point origin : {Point{0, 0}, Point{-3, -5}, Point{2, 4}}) {
    // The clip and the pixel keep their local numbers while the window's corner gets a new one.
    // With the origin at v = 2, h = 4, the local point (5, 7) therefore lands on global row 103
    // and column 203.
    SetOrigin(origin.h, origin.v);
    Rect bounds;
    GetPortBounds(window, &bounds);
    EXPECT_EQ(bounds.left, origin.h);
    Point corner{bounds.top, bounds.left}, place{5, 7};
    LocalToGlobal(&corner);
    EXPECT_EQ(corner, (Point{100, 200}));
    LocalToGlobal(&place);
    EXPECT_EQ(place,
              (Point{static_cast<std::int16_t>(105 - origin.v), static_cast<std::int16_t>(207 - origin.h)}));
    PaintRect(&pixel);
    EXPECT_EQ(at((**GetMainDevice()).pixMap, place.h, place.v), black);
    GlobalToLocal(&place);
    EXPECT_EQ(place, (Point{5, 7}));
  }
  SetOrigin(20, 20);  // now the clip lies outside of the window
  PaintRect(&wholePlane);
  // This is local (21, 21), inside the window, so nothing but the clip, still at 0 to 10, keeps it
  // white.
  EXPECT_EQ(at((**GetMainDevice()).pixMap, 201, 101), white);
  DisposePort(window);
}

TEST(Screens, AModeChangeLeavesWindowsUsable) {
  constexpr Rect global{10, 20, 40, 60}, area{0, 0, 30, 40};
  const CGrafPtr window = NewScreenPort(&global);
  SetGWorld(window, nullptr);
  BitMap before, after;
  GetGVGlobalsScreenBits(&before);
  // Depth 40 gives eight bits for each pixel, like 8. The base address must stay the same through
  // all these changes, because the window's own map holds it too.
  for (const std::int16_t depth : {8, 40, 16, 1, 32}) {
    ASSERT_EQ(SetScreenMode(GetMainDevice(), 640, 480, depth), noErr);
    GetGVGlobalsScreenBits(&after);
    EXPECT_EQ(after.baseAddr, before.baseAddr);
    EXPECT_EQ(after.bounds, (Rect{0, 0, 480, 640}));
    EXPECT_EQ((**GetPortPixMap(window)).baseAddr, before.baseAddr);
    EXPECT_EQ((**GetPortPixMap(window)).pixelSize, depth == 40 ? 8 : depth);
    EXPECT_EQ(at(GetPortPixMap(window), 39, 29), white);
    PaintRect(&area);
    // Global (59, 39) is the last pixel of the window and 60 the first column beside it, so the
    // window's place and size have outlasted the change.
    EXPECT_EQ(at((**GetMainDevice()).pixMap, 59, 39), black);
    EXPECT_EQ(at((**GetMainDevice()).pixMap, 60, 39), white);
  }
  EXPECT_EQ(SetScreenMode(GetMainDevice(), 640, 480, 7), paramErr);
  EXPECT_EQ(SetScreenMode(GetMainDevice(), 0, 480, 8), paramErr);
  DisposePort(window);
}

TEST(Screens, AreSavedAsPictureFiles) {
  constexpr Rect bounds{5, 5, 7, 8}, pixel{6, 7, 7, 8};
  GWorldPtr world;
  ASSERT_EQ(NewGWorld(&world, 16, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
  RGBForeColor(&red);
  PaintRect(&pixel);
  const std::string path = scratchFolder() / "world.ppm";
  ASSERT_EQ(SavePixMap(*GetPortPixMap(world), path.c_str()), noErr);
  // The world is still the current port here. Disposing of it makes the former port current again,
  // as the thread test below checks.
  DisposeGWorld(world);
  std::ifstream file(path, std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  // Two rows of three pixels: five white ones are 15 bytes of 0xFF, then comes the red one. The
  // length 3 is given because the string contains nulls. Full red in 16 bits must come out as 255.
  EXPECT_EQ(bytes, "P6\n3 2\n255\n" + std::string(15, '\xFF') + std::string("\xFF\0\0", 3));
  EXPECT_EQ(SavePixMap(*(**GetMainDevice()).pixMap, "/nowhere/at/all"), fnfErr);
}

// Current port, device and error belong to the thread: all four start on the main screen, and what
// one sets must not show up in another.
TEST(GrevelThreads, DrawEachIntoItsOwnPort) {
  constexpr Rect bounds{0, 0, 64, 64};
  std::vector<std::thread> threads;
  for (int n = 0; n < 4; ++n) {
    threads.emplace_back([n, bounds] {
      CGrafPtr start, port;
      GDHandle device;
      GetGWorld(&start, &device);
      EXPECT_FALSE(IsPortOffscreen(start));
      EXPECT_EQ(device, GetMainDevice());
      // Multiples of 0x1111 have two equal bytes, so a pixel with eight bits per channel gives
      // them back exactly.
      const RGBColor color{static_cast<std::uint16_t>(n * 0x1111), 0, 0};
      for (int i = 0; i < 50; ++i) {
        GWorldPtr world;
        ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
        SetGWorld(world, nullptr);
        LMSetGVErr(static_cast<OSErr>(-n));
        RGBForeColor(&color);
        PaintRect(&bounds);
        EXPECT_EQ(at(GetPortPixMap(world), 63, 63), color);
        EXPECT_EQ(GVError(), -n);
        DisposeGWorld(world);
        GetPort(&port);
        EXPECT_EQ(port, start);
      }
    });
  }
  // A thread that can still be joined would end the program when the vector is destroyed.
  for (std::thread& thread : threads) thread.join();
}
