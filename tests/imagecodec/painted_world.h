// A picture with many colours, for tests that send it through codecs.
#pragma once

#include <gtest/gtest.h>

#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "kinemo/offscreen_worlds.h"

// Owns an offscreen world and makes it the current port, where it stays after construction, so a
// test's next drawing lands there. It cannot be copied, because the destructor disposes of the
// world.
class PaintedWorld {
 public:
  explicit PaintedWorld(const Rect& bounds, std::int16_t depth = 32, bool isPainted = true)
      : bounds_(bounds) {
    EXPECT_EQ(KMNewGWorld(&world_, static_cast<OSType>(depth), &bounds, nullptr, nullptr, 0), noErr);
    SetGWorld(world_, nullptr);
    // Gives every pixel a known value, also when no tiles are painted over it.
    EraseRect(&bounds);
    if (isPainted) paint();
  }
  ~PaintedWorld() { DisposeGWorld(world_); }
  PaintedWorld(const PaintedWorld&) = delete;
  PaintedWorld& operator=(const PaintedWorld&) = delete;

  operator CGrafPtr() const { return world_; }
  PixMapHandle pixels() const { return GetPortPixMap(world_); }
  RGBColor at(int h, int v) const {
    RGBColor color{};
    GetPixel(*pixels(), static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
    return color;
  }

 private:
  // Tiles that differ from all of their neighbours.
  void paint() const {
    // Seven has no factor in common with 8 or 16, so tile edges fall at changing places within
    // blocks of those sizes.
    constexpr std::int16_t side = 7;
    int number = 0;
    for (std::int16_t top = bounds_.top; top < bounds_.bottom; top = static_cast<std::int16_t>(top + side)) {
      for (std::int16_t left = bounds_.left; left < bounds_.right;
           left = static_cast<std::int16_t>(left + side)) {
        // Wraps at 65536: tile 7 has 7 * 9973 = 69811, which becomes 4275. Tile 0 is black.
        const auto part = [&](int factor) { return static_cast<std::uint16_t>(number * factor); };
        const RGBColor color{part(9973), part(31337), part(50021)};
        ++number;
        const Rect tile{top, left, static_cast<std::int16_t>(top + side),
                        static_cast<std::int16_t>(left + side)};
        RGBForeColor(&color);
        PaintRect(&tile);
      }
    }
    const RGBColor black{};
    // Later drawing in this port would otherwise use the last tile's colour.
    RGBForeColor(&black);
  }

  Rect bounds_;
  GWorldPtr world_ = nullptr;
};
