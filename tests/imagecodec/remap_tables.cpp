/*
 * Checks tables that turn the pixel values of a colour table into pixels of a device. A test sets
 * up a screen, takes a standard colour table, may change its seed or entries, and reads the table
 * made from both. The seed tells tables apart in a cache of 16 slots, where they are shared,
 * counted by use and replaced. Further tests read the cube for dithering and the table of blue
 * noise.
 */
#include "kinemo/remap_tables.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/grevel.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/kinemo.h"

namespace {

GDHandle screenOfDepth(std::int16_t depth) {
  const ScreenSetup screen{{0, 0, 10, 10}, depth};
  ConfigureScreens(&screen, 1);
  return GetMainDevice();
}

// A table of one's own, with black as the last colour.
class Colors {
 public:
  // The handle is the object's own: the tests write a seed and entries into it, and the destructor
  // disposes of it.
  explicit Colors(std::int16_t standard) : handle(GetCTable(standard)) {}
  ~Colors() { QRMemDisposeHandle(reinterpret_cast<Handle>(handle)); }
  Colors(const Colors&) = delete;
  Colors& operator=(const Colors&) = delete;

  CTabHandle handle;
};

const ColorRemapTable& read(Handle table) { return *reinterpret_cast<const ColorRemapTable*>(*table); }

}  // namespace

TEST(RemapTables, GiveThePixelsOfEachDepth) {
  const Colors colors(8);
  (*colors.handle)->seed = 2000;
  (*colors.handle)->entries[7] = {7, 0xFFFF, 0, 0};
  // An entry fills 32 bits with pixels: one at depth 32, two of 0x7C00 at 16, and at 1 a pattern
  // of 32 dots, in which black is all ones.
  const struct {
    std::int16_t depth;
    std::uint32_t red, black;
  } depths[] = {{32, 0xFFFF0000, 0xFF000000}, {16, 0x7C007C00, 0}, {1, 0x55FFDDFF, 0xFFFFFFFF}};
  for (const auto& each : depths) {
    Handle table = nullptr;
    std::uint16_t result = 0;
    ASSERT_EQ(MakeRemapTable(colors.handle, screenOfDepth(each.depth), &table, 0, &result), noErr);
    EXPECT_EQ(result, remapIsNeeded);
    EXPECT_EQ(+read(table).entries[7], each.red) << each.depth;
    EXPECT_EQ(+read(table).entries[255], each.black) << each.depth;
    DisposeRemapTable(table);
  }

  // The colours of the device itself, and the one that was changed.
  const Colors own(8);
  Handle table = nullptr;
  std::uint16_t result = 0;
  ASSERT_EQ(MakeRemapTable(own.handle, screenOfDepth(8), &table, 0, &result), noErr);
  EXPECT_EQ(result, 0);
  EXPECT_EQ(read(table).head.flags, remapTableChangesNothing);
  EXPECT_EQ(+read(table).entries[0x2A], 0x2A2A2A2Au);

  const Colors greys(40);
  ASSERT_EQ(MakeRemapTable(greys.handle, screenOfDepth(36), &table, 0, &result), noErr);
  // 256 entries of two 32-bit patterns take 2048 bytes, which leaves 12 for the rest.
  EXPECT_EQ(QRMemGetHandleSize(table), 2060);
  const auto& patterns = *reinterpret_cast<const PatternRemapTable*>(*table);
  EXPECT_EQ(+patterns.entries[0][0], 0u);
  EXPECT_EQ(+patterns.entries[246][1], 0xFFFFEFFFu);
}

TEST(RemapTables, AreNotNeededBetweenDirectColours) {
  const Colors colors(8);
  (*colors.handle)->seed = 24;
  // Starts as something other than null, so that the null below must have been written by the
  // call.
  Handle table = reinterpret_cast<Handle>(colors.handle);
  EXPECT_EQ(MakeRemapTable(colors.handle, screenOfDepth(32), &table, 0, nullptr), noErr);
  EXPECT_EQ(table, nullptr);
  EXPECT_EQ(MakeRemapTable(colors.handle, nullptr, nullptr, 0, nullptr), paramErr);
}

TEST(RemapTables, AreSharedAndReplaced) {
  const GDHandle screen = screenOfDepth(8);
  const Colors colors(8);
  const auto make = [&](std::uint32_t seed) {
    (*colors.handle)->seed = seed;
    Handle table = nullptr;
    EXPECT_EQ(MakeRemapTable(colors.handle, screen, &table, 0, nullptr), noErr);
    return table;
  };
  const Handle first = make(2000);
  EXPECT_EQ(make(2000), first);
  // One of two uses ends, so the table stays in its slot beside the 15 made next: 1 + 15 = 16.
  DisposeRemapTable(first);
  std::vector<Handle> others;
  for (std::uint32_t seed = 2001; seed < 2016; ++seed) others.push_back(make(seed));
  const Handle unshared = make(3000);  // all 16 slots are in use
  EXPECT_NE(make(3000), unshared);
  DisposeRemapTable(unshared);
  // Without a slot a table goes with its last use, while first stays in its slot at zero uses and
  // is found again.
  EXPECT_EQ(*unshared, nullptr);
  DisposeRemapTable(first);
  EXPECT_EQ(make(2000), first);
  DisposeRemapTable(first);
  make(4000);  // takes its slot
  EXPECT_EQ(*first, nullptr);

  Handle table = others[0];
  std::uint16_t result = 0;
  (*colors.handle)->seed = 2001;
  EXPECT_EQ(UpdateRemapTable(colors.handle, screen, &table, 0, &result), noErr);
  EXPECT_EQ(table, others[0]);
  EXPECT_EQ(result, 0);
  (*colors.handle)->seed = 5000;
  EXPECT_EQ(UpdateRemapTable(colors.handle, screen, &table, 0, &result), noErr);
  EXPECT_EQ(result, remapTableIsNew);
  EXPECT_EQ(read(table).head.sourceSeed, 5000u);
}

TEST(RemapTables, DitherTheColourCube) {
  const GDHandle screen = screenOfDepth(8);
  RemapSlot* slot = nullptr;
  ASSERT_EQ(MakeDitherTable(screen, &slot), noErr);
  const auto& cube = *reinterpret_cast<const ColorCubeTable*>(*slot->table);
  const ColorTable& colors = **(**(**screen).pixMap).colorTable;
  // On average the four pixels have the colour of the cell.
  const int red = 128, green = 64, blue = 17 * 3;
  // 32 steps of red, 32 of green and 16 of blue: 16 * 512 + 8 * 16 + 3 = 8323. Each byte of the
  // cell is the index of one pixel's colour.
  const std::uint32_t cell = cube.cells[red / 8 * 512 + green / 8 * 16 + blue / 17];
  int sum[3] = {};
  for (int shift = 0; shift < 32; shift += 8) {
    const RGBColor color = colors.entries[cell >> shift & 0xFF].color();
    sum[0] += color.red >> 8;
    sum[1] += color.green >> 8;
    sum[2] += color.blue >> 8;
  }
  EXPECT_NEAR(sum[0] / 4, red, 20);
  EXPECT_NEAR(sum[1] / 4, green, 20);
  EXPECT_NEAR(sum[2] / 4, blue, 20);
  EXPECT_EQ(DisposeDitherTable(slot), noErr);
  EXPECT_EQ(slot->uses, 0);
}

TEST(RemapTables, IncludeBlueNoise) {
  EnterMovies();
  Handle table = nullptr;
  ASSERT_EQ(MakeRemapTable(nullptr, screenOfDepth(32), &table, remapTableIsBlueNoise, nullptr), noErr);
  const auto& noise = *reinterpret_cast<const BlueNoiseTable*>(*table);
  // Indices run from below 0 to beyond 255 and are clamped: -24 gives 0, 279 gives 255.
  EXPECT_EQ(noise.limit[-24], 0);
  EXPECT_EQ(noise.limit[100], 100);
  EXPECT_EQ(noise.limit[279], 255);
  int dark = 0;
  for (const std::uint8_t threshold : noise.thresholds) dark += threshold < 64;
  // 64 of 256 levels are a quarter, which fits 4096 thresholds spread evenly.
  EXPECT_EQ(dark, 1024);
  ExitMovies();
}
