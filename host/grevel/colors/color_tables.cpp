/*
 * Builds the standard colour tables while compiling, hands them out as spans or as new handles,
 * and finds the nearest entry for a colour. nearestEntry compares with all entries in 16 bits a
 * channel, for single colours. ColorMatcher works in 8 bits and divides the colours into cubes of
 * 16 levels a side: explore gathers the entries that matter for a cube, and nearest then chooses
 * among these few. Both take the first of equally near entries.
 */
#include "host/grevel/colors/color_tables.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/grevel/thread_state.h"
#include "host/memory.h"

namespace {

struct Colors {
  std::array<ColorSpec, 256> entries{};
  int count = 0;

  constexpr void add(int red, int green, int blue) {
    // Repeats the byte in both halves, so that 255 becomes 65535 and 128 becomes 0x8080.
    const auto wide = [](int v) { return static_cast<std::uint16_t>(v * 0x101); };
    entries[count] = {static_cast<std::uint16_t>(count), wide(red), wide(green), wide(blue)};
    ++count;
  }
};

constexpr Colors greys(int count) {
  Colors colors;
  for (int i = 0; i < count; ++i) {
    // From white down to black; four greys give 255, 170, 85 and 0. The count must be at least 2,
    // or this divides by zero.
    const int level = 255 - 255 * i / (count - 1);
    colors.add(level, level, level);
  }
  return colors;
}

// Those that films mean which only say that they have the usual sixteen.
constexpr Colors sixteen() {
  constexpr std::uint8_t usual[16][3] = {{255, 255, 255}, {252, 243, 5},   {255, 100, 2}, {221, 8, 6},
                                         {242, 8, 132},   {70, 0, 165},    {0, 0, 212},   {2, 171, 234},
                                         {31, 183, 20},   {0, 100, 17},    {86, 44, 5},   {144, 113, 58},
                                         {192, 192, 192}, {128, 128, 128}, {64, 64, 64},  {0, 0, 0}};
  Colors colors;
  for (const auto& [red, green, blue] : usual) colors.add(red, green, blue);
  return colors;
}

// A cube of six levels a channel, and the levels between them for pure red, green, blue and grey.
constexpr Colors twoHundredFiftySix() {
  Colors colors;
  for (int red = 255; red >= 0; red -= 51) {
    for (int green = 255; green >= 0; green -= 51) {
      for (int blue = 255; blue >= 0; blue -= 51) {
        // Black is left out here and added last, so that white is entry 0 and black entry 255.
        if (red + green + blue > 0) colors.add(red, green, blue);
      }
    }
  }
  // The bits stand for red (4), green (2) and blue (1); 7 sets all three for grey. Multiples of 51
  // are in the cube already, which leaves 10 of 14 levels each: 215 + 4 * 10 + 1 = 256.
  for (const int channels : {4, 2, 1, 7}) {
    for (int level = 238; level > 0; level -= 17) {
      if (level % 51 == 0) continue;
      colors.add(channels & 4 ? level : 0, channels & 2 ? level : 0, channels & 1 ? level : 0);
    }
  }
  colors.add(0, 0, 0);
  return colors;
}

constexpr Colors blackAndWhite = greys(2), grey4 = greys(4), grey16 = greys(16), grey256 = greys(256);
constexpr Colors color16 = sixteen(), color256 = twoHundredFiftySix();
static_assert(color16.count == 16 && color256.count == 256);

// The table holds the number of its last entry, not the count. The entries lie directly behind the
// head in the same block, whose size entriesOf later uses to see how many there can be.
CTabHandle newTable(std::uint32_t seed, std::span<const ColorSpec> entries) {
  const Size head = offsetof(ColorTable, entries);
  const auto table =
      reinterpret_cast<CTabHandle>(QRMemNewHandleClear(head + static_cast<Size>(entries.size_bytes())));
  if (!table) return nullptr;
  (**table).seed = seed;
  (**table).last = static_cast<std::int16_t>(entries.size() - 1);
  std::copy(entries.begin(), entries.end(), (**table).entries);
  return table;
}

}  // namespace

// 33 to 40 are 32 plus a depth and mean greys; for one bit both numbers give black and white. The
// spans point to constants and stay good.
std::span<const ColorSpec> standardColors(int id) {
  const auto all = [](const Colors& colors) { return std::span(colors.entries).first(colors.count); };
  switch (id) {
    case 1:
    case 33:
      return all(blackAndWhite);
    case 2:
    case 34:
      return all(grey4);
    case 4:
      return all(color16);
    case 8:
      return all(color256);
    case 36:
      return all(grey16);
    case 40:
      return all(grey256);
    default:
      return {};
  }
}

CTabHandle GetCTable(std::int16_t id) {
  const auto colors = standardColors(id);
  const CTabHandle table = colors.empty() ? nullptr : newTable(static_cast<std::uint32_t>(id), colors);
  // An unknown number gives NULL without an error; memFullErr is only for a table that exists but
  // could not be allocated.
  setDrawingError(table || colors.empty() ? noErr : memFullErr);
  return table;
}

std::span<const ColorSpec> entriesOf(CTabHandle table, int depth) {
  const Size head = offsetof(ColorTable, entries);
  const Size size = table && *table ? QRMemGetHandleSize(reinterpret_cast<Handle>(table)) : 0;
  if (size < head + static_cast<Size>(sizeof(ColorSpec))) return standardColors(depth);
  const Size room = (size - head) / static_cast<Size>(sizeof(ColorSpec));
  // The table's own count is not relied on: it is held between 1 and what fits both the block and
  // the depth. A table of 256 entries used at depth 2 gives 4. The test above makes sure that
  // there is room for at least one.
  const Size count = std::clamp<Size>((**table).last + Size{1}, 1, std::min(room, Size{1} << depth));
  return {(**table).entries, static_cast<std::size_t>(count)};
}

CTabHandle newColorTable(CTabHandle from, int depth) {
  if (depth > 8) {
    const ColorSpec none{};
    return newTable(depth == 16 ? seedOf16Bits : seedOf32Bits, {&none, 1});
  }
  if (!from || !*from) return newTable(static_cast<std::uint32_t>(depth), standardColors(depth));
  // QRMemHandToHand puts the new handle in place of the one it is given, so it gets a local
  // variable.
  Handle copy = reinterpret_cast<Handle>(from);
  return QRMemHandToHand(&copy) == noErr ? reinterpret_cast<CTabHandle>(copy) : nullptr;
}

namespace {

bool isGrey(const ColorSpec& entry) { return entry.red == entry.green && entry.green == entry.blue; }

}  // namespace

int nearestEntry(std::span<const ColorSpec> entries, const RGBColor& wanted) {
  RGBColor color = wanted;
  if (std::all_of(entries.begin(), entries.end(), isGrey))
    color.red = color.green = color.blue =
        static_cast<std::uint16_t>(brightnessOf(wanted.red, wanted.green, wanted.blue));
  // A difference can be 65535, whose square is too large for 32 bits.
  const auto square = [](std::int64_t difference) { return difference * difference; };
  int best = 0;
  std::int64_t bestDistance = INT64_MAX;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const RGBColor entry = entries[i].color();
    const std::int64_t distance =
        square(entry.red - color.red) + square(entry.green - color.green) + square(entry.blue - color.blue);
    // Strictly less, so that the first of equals stays. Without entries the result is 0.
    if (distance < bestDistance) {
      bestDistance = distance;
      best = static_cast<int>(i);
    }
  }
  return best;
}

ColorMatcher::ColorMatcher(std::span<const ColorSpec> entries)
    : hasOnlyGreys_(std::all_of(entries.begin(), entries.end(), isGrey)) {
  for (const ColorSpec& entry : entries) {
    // Numbers are kept in bytes, so a table may have at most 256 entries.
    all_.push_back(static_cast<std::uint8_t>(all_.size()));
    entries_.push_back({entry.red >> 8, entry.green >> 8, entry.blue >> 8});
  }
}

std::uint8_t ColorMatcher::nearest(int red, int green, int blue,
                                   std::span<const std::uint8_t> candidates) const {
  int best = INT32_MAX;  // distance and number in one: of equally near ones the first
  for (const std::uint8_t i : candidates) {
    const Entry& entry = entries_[i];
    const int r = entry.red - red, g = entry.green - green, b = entry.blue - blue;
    // The distance is at most 3 * 255 * 255 = 195075, which still fits an int when shifted by 8.
    // With distance 12, entries 3 and 7 give 3075 and 3079: the smaller wins, and its low byte is
    // the entry.
    best = std::min(best, (r * r + g * g + b * b) << 8 | i);
  }
  return static_cast<std::uint8_t>(best);
}

void ColorMatcher::explore(Cube& cube, int red, int green, int blue) {
  struct Reach {
    int least, most;  // squares of the distances to the nearest and the farthest colour of the cube
  };
  // For one channel, with the cube reaching from low to low + 15. An entry at 40 and a cube from
  // 16 to 31 give distances 9 and 24, so 81 and 576; a value inside the cube gives 0 as the least.
  const auto along = [](int value, int low) {
    const int below = low - value, above = value - (low + 15);
    const int least = std::max({below, above, 0}), most = std::max(std::abs(below), std::abs(above));
    return Reach{least * least, most * most};
  };
  std::vector<int> least;
  int limit = INT32_MAX;
  for (const Entry& entry : entries_) {
    const Reach r = along(entry.red, red), g = along(entry.green, green), b = along(entry.blue, blue);
    least.push_back(r.least + g.least + b.least);
    // Every colour of the cube has some entry no farther away than this, so one whose nearest
    // point is farther cannot win anywhere in it.
    limit = std::min(limit, r.most + g.most + b.most);
  }
  // A position and not a pointer, as the list moves in memory when it grows.
  cube.first = static_cast<std::uint32_t>(candidates_.size());
  for (const std::uint8_t i : all_) {
    // Equality must stay in, or a tie could go to a later entry than in findOnce. The entry that
    // set the limit passes too, so an explored cube has at least one candidate and its count is no
    // longer 0.
    if (least[i] <= limit) candidates_.push_back(i);
  }
  cube.count = static_cast<std::uint32_t>(candidates_.size()) - cube.first;
}
