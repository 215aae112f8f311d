// Whatever draws into a window, the display shows what the window's pixels are then.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "host/grevel.h"
#include "host/windows.h"
#include "kinemo/kinemo.h"
#include "tests/support/virtual_display.h"
#include "tests/ui/ways_to_draw.h"

namespace {

// As tall and wide as canvas, 100 by 200, so the coordinates of canvas are the window's own, and
// ownPixels covers the whole content.
constexpr Rect content{60, 60, 160, 260};

// Reads the pixels row by row, so that colorAt finds a point at v * width + h. Of each 16-bit
// channel the upper byte is kept: red 0x8000, green 0 and blue 0xFFFF become 0x8000FF.
std::vector<std::uint32_t> ownPixels(WindowRef window) {
  std::vector<std::uint32_t> own;
  for (std::int16_t v = 0; v < canvas.bottom; ++v) {
    for (std::int16_t h = 0; h < canvas.right; ++h) {
      RGBColor color;
      GetPixel(*GetPortPixMap(GetWindowPort(window)), h, v, &color);
      own.push_back(
          static_cast<std::uint32_t>(color.red >> 8 << 16 | color.green >> 8 << 8 | color.blue >> 8));
    }
  }
  return own;
}

std::uint32_t colorAt(const std::vector<std::uint32_t>& pixels, int width, int h, int v) {
  return pixels[static_cast<std::size_t>(v) * static_cast<std::size_t>(width) + static_cast<std::size_t>(h)];
}

// Where the display differs from the window's pixels. With several of its own in a point, it shows more of edges and
// letters than those say: then only what was drawn is compared, where it has one colour around.
std::string differenceOf(const VirtualDisplay& display, WindowRef window, int scale, const Rect& drawn) {
  Rect where;
  GetWindowBounds(window, contentRegion, &where);
  const auto scaled = [&](std::int16_t side) { return static_cast<std::int16_t>(side * scale); };
  const std::vector<std::uint32_t> seen =
      display.pixels({scaled(where.top), scaled(where.left), scaled(where.bottom), scaled(where.right)});
  const std::vector<std::uint32_t> own = ownPixels(window);
  // At scale 1 the margin is 0, and the whole canvas is compared, also beside what was drawn.
  // Otherwise it is 1 and keeps the neighbours of the outermost compared points within the pixels.
  const int width = canvas.right, margin = scale > 1;
  const Rect& part = scale > 1 ? drawn : canvas;
  for (int v = part.top + margin; v < part.bottom - margin; ++v) {
    for (int h = part.left + margin; h < part.right - margin; ++h) {
      const std::uint32_t color = colorAt(own, width, h, v);
      bool isPlain = true;
      // Goes through the 3 by 3 points around h, v; i = 4 is the point itself. With margin 0 the
      // loop does not run, and the point counts as plain.
      for (int i = 0; i < 9 && margin; ++i)
        isPlain &= colorAt(own, width, h + i % 3 - 1, v + i / 3 - 1) == color;
      // At scale 2 the point 10, 5 stands for the columns 20 and 21 in the rows 10 and 11 of the
      // display. One pixel of another colour is enough to name the point.
      for (int i = 0; isPlain && i < scale * scale; ++i) {
        if (colorAt(seen, width * scale, h * scale + i % scale, v * scale + i / scale) != color)
          return std::to_string(h) + ", " + std::to_string(v);
      }
    }
  }
  return {};
}

void drawInEveryWay(int scale) {
  setenv("HALDEN_FONTS", "", 1);
  setenv("HALDEN_SCALE", std::to_string(scale).c_str(), 1);
  const VirtualDisplay display("1280x900");  // the cursor lies beside the window
  // The skip returns from here, before EnterMovies, so there is nothing to undo.
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  EnterMovies();
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  const CGrafPtr port = GetWindowPort(window);
  auto things = std::make_unique<ThingsToDraw>();
  // Dark pixels in the window's rows 30 to 60 tell that the black letters have arrived. At scale 2
  // nothing else is checked before a way draws.
  const auto areLettersSeen = [&] {
    Rect where;
    GetWindowBounds(window, contentRegion, &where);
    const auto at = [&](int side) { return static_cast<std::int16_t>(side * scale); };
    const auto seen =
        display.pixels({at(where.top + 30), at(where.left), at(where.top + 60), at(where.right)});
    return std::ranges::count_if(seen, [](std::uint32_t color) { return (color & 0xFF) < 0x60; }) > 500;
  };
  for (const WayToDraw& way : waysToDraw()) {
    // Kept outside the lambda, so that the message can tell what its last call found.
    std::string difference;
    const auto isSeen = [&] {
      return (difference = differenceOf(display, window, scale, way.drawn)).empty();
    };
    // Needed in each round, as the constructor of ThingsToDraw and ways such as
    // decompressElsewhere leave another world current.
    SetGWorld(port, nullptr);
    ForeColor(blackColor);
    EraseRect(&canvas);
    const TextSettings settings{0, plainFace, 9, 1};
    SetPortText(port, &settings);
    for (std::int16_t v = 8; v < canvas.bottom; v += 8) {
      MoveTo(0, v);
      DrawUnicodeText(u"iimmiimmiimmiimmiimmiimmiimmiimm", 32);
    }
    // Were the letters still on their way, their update could bring the pixels of the next drawing
    // along and hide that it caused none itself.
    EXPECT_TRUE(becomes(areLettersSeen)) << "before " << way.name;
    if (scale == 1) {
      EXPECT_TRUE(becomes(isSeen)) << "before " << way.name << ": " << difference;
    }
    SetGWorld(port, nullptr);
    const auto before = ownPixels(window);
    way.draw(port);
    // A way that draws nothing would otherwise pass, as the display agrees with the window
    // already.
    EXPECT_NE(ownPixels(window), before) << way.name;
    EXPECT_TRUE(becomes(isSeen)) << way.name << ": " << difference;
  }
  // The pictures have to go before ExitMovies, not at the end of the scope.
  things.reset();
  ExitMovies();
}

}  // namespace

TEST(SeenDrawing, IsWhatTheWindowHas) { drawInEveryWay(1); }
TEST(SeenDrawing, IsWhatTheWindowHasOnADisplayOfSmallPixels) { drawInEveryWay(2); }
