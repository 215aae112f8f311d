/*
 * Checks fillSpans pixel by pixel against a plain calculation, for each depth, two modes and three
 * patterns. Each round fills a world with noise, remembers its colours, draws the shape through a
 * clip, and compares every pixel with what pattern, shape and clip ask for. In penXor it draws a
 * second time, which must bring back all bytes.
 */
#include "host/grevel/shapes/fill.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "host/grevel/simulatedscreen.h"
#include "host/grevel/worlds.h"

// Every pixel of the shape gets the pattern's colour, and no other one changes, at any place within a byte.
TEST(Fill, ChangesExactlyThePixelsOfTheShape) {
  // The edges 3, 5 and 6 lie on different bits, so at small depths spans begin and end within a
  // byte. The top of -2 also tries rows above zero.
  constexpr Rect bounds{-2, 3, 20, 44}, clip{0, 5, 18, 40};
  constexpr Pattern pattern{{0xAA, 0x0F, 0xC3, 0x00, 0xFF, 0x81, 0x18, 0x5A}};
  constexpr Rect outer{1, 6, 19, 39}, inner{4, 11, 12, 26};
  SpanList shape;
  // A frame with a hole, so some rows have two spans and others one.
  combine(SpanList(outer), SpanList(inner), SetOperation::subtract, shape);
  std::mt19937 random(21);
  for (const std::int16_t depth : {1, 2, 4, 8, 16, 32}) {
    // Those that there are.
    const RGBColor red = depth == 4 ? RGBColor{0xDDDD, 0x0808, 0x0606} : RGBColor{0xFFFF, 0, 0},
                   blue = depth == 4 ? RGBColor{0, 0, 0xD4D4} : RGBColor{0, 0, 0xFFFF};
    for (const std::int16_t mode : {penCopy, penXor}) {
      for (const Pattern& each : {pattern, solidPattern, plainPattern}) {
        GWorldPtr world;
        ASSERT_EQ(NewGWorld(&world, depth, &bounds, nullptr, nullptr, 0), noErr);
        GrevelPort& port = *world;
        const PixMap& map = **port.pixMap;
        const auto rows = static_cast<std::size_t>(bounds.bottom - bounds.top);
        // The upper two bits of rowBytes are no part of the length.
        const std::size_t size = rows * (map.rowBytes & 0x3FFFu);
        char* pixels = GetPixBaseAddr(port.pixMap);
        for (std::size_t i = 0; i < size; ++i) pixels[i] = static_cast<char>(random());
        // Keeps the bytes between the rows as well, which GetPixel can't show.
        const std::string before(pixels, size);
        const auto at = [&](int h, int v) {
          RGBColor color;
          GetPixel(&map, static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
          return color;
        };
        std::vector<RGBColor> old;
        for (int v = bounds.top; v < bounds.bottom; ++v) {
          for (int h = bounds.left; h < bounds.right; ++h) old.push_back(at(h, v));
        }

        port.foreground = depth > 2 ? red : RGBColor{0, 0, 0};
        port.background = depth > 2 ? blue : RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
        port.clip.setRect(clip);
        fillSpans(port, shape, each, mode);
        std::size_t i = 0;
        for (int v = bounds.top; v < bounds.bottom; ++v) {
          for (int h = bounds.left; h < bounds.right; ++h, ++i) {
            const Point place{static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)};
            // The pattern starts at the corner of the bounds, with the highest bit on the left.
            // For v 3 and h 10, row 5 is 0x81 and column 7 is its lowest bit, so the pixel is on.
            const bool on = each.rows[(v - bounds.top) % 8] >> (7 - (h - bounds.left) % 8) & 1;
            const bool inside = contains(shape, place) && PtInRect(place, &clip);
            if (mode == penCopy) {
              EXPECT_EQ(at(h, v), !inside ? old[i]
                                  : on    ? port.foreground
                                          : port.background)
                  << h << ", " << v;
            } else {
              // A pixel must change where the pattern is on inside shape and clip, and must stay
              // as it was everywhere else.
              EXPECT_EQ(at(h, v) != old[i], inside && on) << h << ", " << v;
            }
          }
        }
        if (mode == penXor) {
          fillSpans(port, shape, each, mode);
          EXPECT_EQ(std::string(pixels, size), before) << "drawing twice restores the pixels";
        }
        DisposeGWorld(world);
      }
    }
  }
}
