// The standard colour tables, and finding colours in tables.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "host/grevel/colors.h"
#include "host/grevel/pixel.h"

// The seeds of the tables of depths 16 and 32, which have one empty entry.
inline constexpr std::uint32_t seedOf16Bits = 15, seedOf32Bits = 32;

// The entries of a standard table; none for an unknown number.
std::span<const ColorSpec> standardColors(int id);

// The entries that a table really has, at most as many as the depth can name. The standard ones when there is
// no table.
std::span<const ColorSpec> entriesOf(CTabHandle table, int depth);

// A new table for pixels of this depth: a copy of the given one, the standard one, or for 16 and 32 bits the
// one that says so. NULL when memory is short.
CTabHandle newColorTable(CTabHandle from, int depth);

// The first entry with this colour, or else the nearest one. Among greys that is the one that is as bright:
// by distance red and blue would look the same, and a smooth picture would fall into patches.
int nearestEntry(std::span<const ColorSpec> entries, const RGBColor& color);

// The same for many pixels, whose colours have 8 bits a channel. For each small cube of colours it notes,
// when one of them is first asked for, the few entries that can be the nearest to any of them.
class ColorMatcher {
 public:
  explicit ColorMatcher(std::span<const ColorSpec> entries);

  // What can be shown of a colour: where there are only greys, its brightness.
  Pixel shown(Pixel pixel) const {
    if (!hasOnlyGreys_) return pixel;
    const int level = brightnessOf(redOf(pixel), greenOf(pixel), blueOf(pixel));
    return pixelOf(level, level, level);
  }

  std::uint8_t find(Pixel wanted) {
    const Pixel pixel = shown(wanted);
    const int red = redOf(pixel), green = greenOf(pixel), blue = blueOf(pixel);
    Cube& cube = cubes_[red >> 4 << 8 | green >> 4 << 4 | blue >> 4];
    if (cube.count == 0) explore(cube, red & 0xF0, green & 0xF0, blue & 0xF0);
    const std::uint8_t* candidates = &candidates_[cube.first];
    if (cube.count == 1) return candidates[0];
    return nearest(red, green, blue, {candidates, cube.count});
  }

  // The same without notes.
  std::uint8_t findOnce(Pixel wanted) const {
    const Pixel pixel = shown(wanted);
    return nearest(redOf(pixel), greenOf(pixel), blueOf(pixel), all_);
  }

 private:
  std::uint8_t nearest(int red, int green, int blue, std::span<const std::uint8_t> candidates) const;
  struct Cube {
    std::uint32_t first, count;  // of its candidates; no count before it is explored
  };
  void explore(Cube& cube, int red, int green, int blue);

  struct Entry {
    std::int32_t red, green, blue;
  };
  const bool hasOnlyGreys_;
  std::vector<Entry> entries_;
  std::vector<std::uint8_t> all_, candidates_;
  std::unique_ptr<Cube[]> cubes_ = std::make_unique<Cube[]>(1 << 12);
};
