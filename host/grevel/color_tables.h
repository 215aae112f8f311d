// The standard colour tables, and finding colours in tables.
#pragma once

#include <array>
#include <memory>
#include <span>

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

// The first entry with this colour, or else the nearest one.
int nearestEntry(std::span<const ColorSpec> entries, const RGBColor& color);

// The same for many pixels. It remembers what it has found.
class ColorMatcher {
 public:
  explicit ColorMatcher(std::span<const ColorSpec> entries);

  std::uint8_t find(Pixel pixel) {
    const Pixel color = pixel | opaque;
    Found& found = cache_[(color * 0x9E3779B1u) >> 19];
    if (found.color != color) found = {color, search(color)};
    return found.entry;
  }

 private:
  struct Found {
    Pixel color;  // 0, which is not opaque, for none
    std::uint8_t entry;
  };
  std::uint8_t search(Pixel color) const;

  alignas(16) std::array<std::int32_t, 256> red_, green_, blue_;
  std::unique_ptr<Found[]> cache_ = std::make_unique<Found[]>(1 << 13);
};
