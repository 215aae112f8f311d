/*
 * Checks the standard colour tables, and the way from a colour to a pixel value and back. A small
 * world of the wanted depth is made current for each lookup, because Color2Index and MakeITable
 * take no table or device here and work with the current one.
 */
#include "host/grevel/colors.h"

#include <gtest/gtest.h>

#include "host/grevel/devices.h"
#include "host/grevel/worlds.h"
#include "host/memory.h"

namespace {

// Makes a world of one pixel current for as long as the object lives. If the world can't be made,
// the former port and device stay current.
class CurrentWorld {
 public:
  explicit CurrentWorld(std::int16_t depth) {
    constexpr Rect bounds{0, 0, 1, 1};
    GetGWorld(&port_, &device_);
    if (NewGWorld(&world_, depth, &bounds, nullptr, nullptr, 0) == noErr) SetGWorld(world_, nullptr);
  }
  ~CurrentWorld() {
    // The former port comes back first, so the world is no longer current when it is disposed of.
    SetGWorld(port_, device_);
    DisposeGWorld(world_);
  }

 private:
  CGrafPtr port_;
  GDHandle device_;
  GWorldPtr world_ = nullptr;
};

constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0}, red{0xFFFF, 0, 0};

}  // namespace

TEST(Colors, StandardTablesGoFromWhiteToBlack) {
  for (const int id : {1, 2, 4, 8, 33, 34, 36, 40}) {
    const CTabHandle table = GetCTable(static_cast<std::int16_t>(id));
    ASSERT_NE(table, nullptr) << id;
    const int last = (**table).last;
    // The depth is the id modulo 32: 36 gives 4 bits, 16 entries, and 15 as the last.
    EXPECT_EQ(last, (1 << id % 32) - 1);
    EXPECT_EQ(+(**table).seed, static_cast<std::uint32_t>(id));
    EXPECT_EQ(GetHandleSize(reinterpret_cast<Handle>(table)), 8 + 8 * (last + 1));
    EXPECT_EQ((**table).entries[0].color(), white);
    EXPECT_EQ((**table).entries[last].color(), black);
    for (int i = 0; id > 32 && i <= last; ++i) {
      // The tables above 32 are greys in equal steps. With 16 entries the step is 0xFFFF / 15 =
      // 0x1111, so entry 1 is 0xEEEE.
      const int level = 0xFFFF - 0xFFFF / last * i;
      EXPECT_EQ((**table).entries[i].color().green, level) << id << ": " << i;
    }
    DisposeHandle(reinterpret_cast<Handle>(table));
  }
  for (const int id : {0, 3, 16, 32, 35, 41, -1})
    EXPECT_EQ(GetCTable(static_cast<std::int16_t>(id)), nullptr);
}

TEST(Colors, AnExactColourIsFoundAndOthersComeNear) {
  for (const std::int16_t depth : {1, 2, 4, 8}) {
    const CurrentWorld current(depth);
    for (std::uint32_t i = 0; i < 1u << depth; ++i) {
      RGBColor color;
      Index2Color(i, &color);
      EXPECT_EQ(Color2Index(&color), i) << depth;
      // Shifts green by at most 0x300, which is still nearest to the same entry.
      color.green ^= 0x300;
      EXPECT_EQ(Color2Index(&color), i) << depth;
    }
    // The inverse table finds every colour that its cells can tell from the others.
    MakeITable(nullptr, nullptr, 0);
    EXPECT_EQ(GVError(), noErr);
    const InverseTable& inverse = **(**GetGDevice()).inverseTable;
    EXPECT_EQ(inverse.seed, static_cast<std::uint32_t>(depth));
    EXPECT_EQ(inverse.resolution, 4);
    const std::uint8_t* cells = inverse.cells;
    // A cell's number has four bits each for red, green and blue, so 0xFFF is white and 0xF00 is
    // red.
    EXPECT_EQ(cells[0xFFF], 0);
    EXPECT_EQ(cells[0], (1 << depth) - 1);
    EXPECT_EQ(cells[0xF00], Color2Index(&red));
  }
  {
    const CurrentWorld current(16);
    EXPECT_EQ(Color2Index(&red), 0x7C00u);
  }
  const CurrentWorld current(32);
  EXPECT_EQ(Color2Index(&red), 0x00FF0000u);
  MakeITable(nullptr, nullptr, 9);
  EXPECT_EQ(GVError(), paramErr);
}
