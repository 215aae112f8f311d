// Whatever draws into a world, its pixels show the same in every format.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "host/pixel_formats.h"
#include "kinemo/kinemo.h"
#include "tests/ui/ways_to_draw.h"

namespace {

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF};

// Holds one offscreen world for the length of a scope. The constructor also makes it the current
// port and paints it white, so that any pixel that is not white afterwards was drawn.
class World {
 public:
  explicit World(OSType format) {
    EXPECT_EQ(KMNewGWorld(&world_, format, &canvas, nullptr, nullptr, 0), noErr);
    SetGWorld(world_, nullptr);
    RGBForeColor(&black);
    RGBBackColor(&white);
    EraseRect(&canvas);
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;
  operator CGrafPtr() const { return world_; }
  const PixMap* pixels() const { return *GetPortPixMap(world_); }
  RGBColor at(int h, int v) const {
    RGBColor color;
    GetPixel(pixels(), static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
    return color;
  }

 private:
  GWorldPtr world_ = nullptr;
};

// Neighbours share their colours in video: at edges those are others.
bool isPlain(const World& world, int h, int v) {
  // Looks at a block five wide and three high: i % 5 - 2 runs from -2 to 2 and i / 5 - 1 from -1
  // to 1, so i = 7 is the pixel itself. At the border the clamp repeats pixels within the canvas.
  for (int i = 0; i < 15; ++i) {
    const int x = std::clamp(h + i % 5 - 2, 0, canvas.right - 1),
              y = std::clamp(v + i / 5 - 1, 0, canvas.bottom - 1);
    if (world.at(x, y) != world.at(h, v)) return false;
  }
  return true;
}

bool isAlike(const RGBColor& a, const RGBColor& b) {
  // Channels have 16 bits, so formats with fewer may be off by less than a sixteenth of the range.
  // As ints, the difference may be negative.
  const auto isNear = [](int one, int other) { return std::abs(one - other) < 0x1000; };
  return isNear(a.red, b.red) && isNear(a.green, b.green) && isNear(a.blue, b.blue);
}

}  // namespace

TEST(DrawnWorlds, AreTheSameInEveryFormat) {
  EnterMovies();
  {
    const ThingsToDraw things;
    for (const WayToDraw& way : waysToDraw()) {
      const World plain(32);
      way.draw(plain);
      std::vector<Point> compared;
      int shown = 0;
      for (std::int16_t v = 0; v < canvas.bottom; v = static_cast<std::int16_t>(v + 3)) {
        for (std::int16_t h = 0; h < canvas.right; h = static_cast<std::int16_t>(h + 3)) {
          shown += plain.at(h, v) != white;
          if (isPlain(plain, h, v)) compared.push_back({v, h});
        }
      }
      // Without this, a way that draws nothing would pass, as two white worlds are alike.
      EXPECT_GT(shown, 0) << way.name;
      for (const PixelFormat& format : pixelFormats()) {
        if (format.code == 24) continue;  // such pixels are always somebody else's
        const World wanted(format.code), drawn(format.code);
        // The reference is the 32-bit picture converted by CopyBits; the other world is drawn into
        // directly.
        CopyBits(plain.pixels(), wanted.pixels(), &canvas, &canvas, copyMode, nullptr);
        SetGWorld(drawn, nullptr);
        way.draw(drawn);
        const auto differs = [&](const Point& at) {
          return !isAlike(wanted.at(at.h, at.v), drawn.at(at.h, at.v));
        };
        EXPECT_EQ(std::ranges::count_if(compared, differs), 0) << way.name << ", " << std::hex << format.code;
      }
    }
  }
  ExitMovies();
}
