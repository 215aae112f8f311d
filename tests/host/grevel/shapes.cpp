/*
 * Checks what shapes and text look like by drawing them into a test world and comparing pixels.
 * Small shapes are held against pictures made of characters, where # is a pixel that is not white.
 * Larger ones are held against geometry or against the world as it was before. The test world
 * makes itself the current port, so the drawing calls need no port passed to them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/host/grevel/scene.h"

namespace {

// The world is not used by draw, yet it has to exist before the call and outlive it, because it is
// the port that is drawn into. A fresh one for each call starts out white with a fresh pen.
std::string drawn(const Rect& part, const auto& draw) {
  const TestWorld world;
  draw();
  return world.art(part);
}

}  // namespace

TEST(Shapes, LookRight) {
  // One pixel smaller than the picture on all sides, so that a stray pixel around the oval would
  // be seen.
  constexpr Rect small{1, 1, 8, 11};
  EXPECT_EQ(drawn({0, 0, 9, 12}, [&] { FrameOval(&small); }),
            "            \n"
            "   ######   \n"
            "  ##    ##  \n"
            " #        # \n"
            " #        # \n"
            " #        # \n"
            "  ##    ##  \n"
            "   ######   \n"
            "            \n");
  // The pen hangs right and down of the line.
  EXPECT_EQ(drawn({0, 0, 6, 12},
                  [] {
                    // The pen is 2 high and 3 wide. From (1, 1) to (8, 3) it therefore marks rows
                    // 1 to 4 and columns 1 to 10.
                    const PenState pen{{1, 1}, {2, 3}, penCopy, solidPattern};
                    SetPenState(&pen);
                    LineTo(8, 3);
                  }),
            "            \n"
            " ####       \n"
            " ########   \n"
            "   ######## \n"
            "       #### \n"
            "            \n");
  // A pixel is painted if its middle lies inside. In row 1 the edges stand at 1.5 and 10.5 at half
  // height, which gives columns 1 to 9, as the right edge itself does not count.
  EXPECT_EQ(drawn({0, 0, 7, 12},
                  [] {
                    BeginPolygon();
                    MoveTo(1, 1);
                    LineTo(11, 1);
                    LineTo(6, 6);
                    const PolyHandle polygon = EndPolygon();
                    EXPECT_EQ((**polygon).bounds, (Rect{1, 1, 6, 11}));
                    PaintPolygon(polygon);
                    DisposePolygon(polygon);
                  }),
            "            \n"
            " #########  \n"
            "  #######   \n"
            "   #####    \n"
            "    ###     \n"
            "     #      \n"
            "            \n");
}

// Each arc has the pixels of the oval's frame that lie between its angles.
TEST(Shapes, ArcsArePartsOfTheFrame) {
  constexpr Rect rect{3, 3, 60, 84};
  const std::string frame = drawn({0, 0, 90, 90}, [&] { FrameOval(&rect); });
  for (const auto& [start, angle] :
       {std::pair{0, 90}, {-113, 136}, {67, 136}, {10, 300}, {30, -60}, {5, 360}}) {
    std::string expected = frame;
    // A row of the picture has 91 characters, 90 pixels and the line break, which is skipped with
    // the blanks.
    for (int i = 0; i < 90 * 91; ++i) {
      if (frame[i] != '#') continue;
      const int row = i / 91, column = i % 91;
      // Distances from the oval's centre, (43.5, 31.5), divided by its width and height. This
      // turns the oval into a circle, so that 45 degrees points at the corner of the rectangle.
      const double h = (column + 0.5 - 43.5) / 81, v = (row + 0.5 - 31.5) / 57;
      // Degrees from the top: 0 above the centre, 180 below it. The sign of h then tells the right
      // half from the left, so angles grow clockwise.
      const double right = std::acos(-v / std::hypot(h, v)) * 180 / M_PI;
      // Counts from the lower end of the arc, which for a negative angle is not its start: 30 and
      // -60 cover -30 to 30. For -113 and 136, a pixel due right at 90 is 203 degrees from the
      // lower end, more than 136, and is taken out.
      const double from = (h < 0 ? -right : right) - std::min(start, start + angle);
      if (from - 360 * std::floor(from / 360) > std::abs(angle)) expected[i] = ' ';
    }
    const std::string arc = drawn({0, 0, 90, 90}, [&, a = start, b = angle] {
      FrameArc(&rect, static_cast<std::int16_t>(a), static_cast<std::int16_t>(b));
    });
    int different = 0;
    for (std::size_t i = 0; i < arc.size(); ++i) different += arc[i] != expected[i];
    EXPECT_LE(different, 2) << start << " " << angle;  // pixels right on the edge
  }
}

TEST(Shapes, DrawnTwiceWithExclusiveOrLeaveNothing) {
  const TestWorld world;
  const std::string before = world.pixels();
  const PenState pen{{50, 50}, {3, 2}, penXor, solidPattern};
  constexpr Rect rect{10, 10, 50, 90};
  for (int i = 0; i < 2; ++i) {
    // Also puts the pen back to (50, 50). Otherwise the second line would start somewhere else and
    // not undo the first.
    SetPenState(&pen);
    LineTo(100, 77);
    FrameRect(&rect);
    FrameOval(&rect);
    BeginPolygon();
    MoveTo(5, 5);
    LineTo(90, 20);
    LineTo(5, 100);
    LineTo(5, 5);
    const PolyHandle polygon = EndPolygon();
    FramePolygon(polygon);
    DisposePolygon(polygon);
    // The first round must leave something behind, or the second would prove nothing.
    EXPECT_EQ(world.pixels() == before, i == 1);
  }
}

TEST(Shapes, MayReachBeyondThePlane) {
  const TestWorld world;
  // The huge rectangle is 65535 pixels wide, more than 16 bits with a sign can hold. The other one
  // has its bottom above its top and counts as empty.
  constexpr Rect huge{-32768, -32768, 32767, 32767}, turned{50, 50, 10, 10};
  PaintOval(&turned);
  EXPECT_EQ(world.art({0, 0, 120, 160}).find('#'), std::string::npos);
  PaintOval(&huge);
  FrameArc(&huge, 20, 30);
  MoveTo(-32768, -32768);
  LineTo(32767, 32767);
  EXPECT_EQ(world.art({0, 0, 120, 160}).find(' '), std::string::npos);
}

TEST(Text, IsAsWideAsItIsLarge) {
  const TestWorld world;
  const std::string text = "The quick brown fox\x80 jumps";
  int sum = 0;  // of the parts, in 12 points
  // Size 0 has to come first: it draws like 12 points and fills the sum that the other sizes are
  // checked against.
  for (const std::int16_t size : {0, 5, 9, 12, 23, 300}) {
    const TextSettings settings{0, boldFace, size, 1};
    SetPortText(world, &settings);
    for (std::int16_t i = 0; size == 0 && i < static_cast<std::int16_t>(text.size()); ++i)
      sum += TextWidth(text.data(), i, 1);
    // The width of the whole text is scaled and rounded once, not letter by letter. With a sum of
    // 100, size 5 gives 506 / 12 = 42.
    EXPECT_EQ(TextWidth(text.data(), 0, static_cast<std::int16_t>(text.size())),
              size ? (sum * size + 6) / 12 : sum);
    MoveTo(0, 20);
    DrawText(text.data(), 4, 5);
    PenState pen;
    GetPenState(&pen);
    EXPECT_EQ(pen.location, (Point{20, TextWidth(text.data(), 4, 5)}));
  }
  FontMetrics small, large;
  const TextSettings settings{0, plainFace, 12, 1};
  SetPortText(world, &settings);
  GetFontMetrics(&small);
  const TextSettings twice{0, plainFace, 24, 1};
  SetPortText(world, &twice);
  GetFontMetrics(&large);
  EXPECT_EQ(large.ascent, 2 * small.ascent);
  EXPECT_EQ(large.descent, 2 * small.descent);
}

TEST(Text, LooksRight) {
  const auto write = [](std::int16_t size, std::int16_t mode) {
    CGrafPtr port;
    GetPort(&port);
    const TextSettings settings{0, plainFace, size, mode};
    SetPortText(port, &settings);
    MoveTo(0, 9);
    DrawText("Ag1", 0, 3);
  };
  EXPECT_EQ(drawn({0, 0, 13, 18}, [&] { write(12, 1); }),
            "                  \n"
            "  #           #   \n"
            " # #         ##   \n"
            " # #   ## #   #   \n"
            "#   # #  ##   #   \n"
            "#   # #   #   #   \n"
            "##### #   #   #   \n"
            "#   # #  ##   #   \n"
            "#   #  ## #  ###  \n"
            "          #       \n"
            "      #   #       \n"
            "       ###        \n"
            "                  \n");
  // Mode 0 brings the background.
  const TestWorld world;
  constexpr Rect all{0, 0, 120, 160};
  // On black the white that mode 0 brings along can be seen. The text is 18 pixels wide, so
  // columns 18 and 19 stay black.
  PaintRect(&all);
  write(12, 0);
  EXPECT_EQ(world.art({0, 0, 2, 20}),
            "                  ##\n"
            "  #           #   ##\n");
  // A Pascal string: the first byte is the length, 6.
  const Str255 name = "\6system";
  EXPECT_EQ(GetFNum(name), systemFont);
}
