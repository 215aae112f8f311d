/*
 * Builds tables that lead from a coarse red, green and blue straight to the index of a matching
 * colour, so the search is done once for each cell. The seed is copied from the colour table,
 * which ties the two together.
 */
#include "host/grevel/inverse_tables.h"

#include <cstddef>

#include "host/grevel/color_tables.h"
#include "host/memory.h"

ITabHandle newInverseTable(CTabHandle colors, int depth) {
  const auto table = reinterpret_cast<ITabHandle>(QRMemNewHandleClear(sizeof(InverseTable)));
  if (!table) return nullptr;
  **table = {(**colors).seed, 4, {}};
  // Above 8 bits the table keeps its header, and no cells are filled.
  if (depth > 8 || fillInverseTable(colors, table, 4) == noErr) return table;
  QRMemDisposeHandle(reinterpret_cast<Handle>(table));
  return nullptr;
}

OSErr fillInverseTable(CTabHandle colors, ITabHandle inverse, int resolution) {
  if (!colors || !*colors || !inverse || resolution < 3 || resolution > 5) return paramErr;
  const int levels = 1 << resolution;
  // Resolution 4 has 16 levels for each component, so 4096 cells behind the header.
  const Size size = offsetof(InverseTable, cells) + Size{levels} * levels * levels;
  const OSErr error = QRMemSetHandleSize(reinterpret_cast<Handle>(inverse), size);
  if (error != noErr) return error;
  (**inverse).seed = (**colors).seed;
  (**inverse).resolution = static_cast<std::int16_t>(resolution);

  const auto entries = entriesOf(colors, 8);
  ColorMatcher matcher(entries);
  // Taken only after the resizing, which may move the block. Blue changes fastest and red slowest.
  std::uint8_t* cell = (**inverse).cells;
  // Spreads the levels over 0 to 255: of 16, level 1 is 17 and level 15 is 255.
  const auto wide = [&](int level) { return level * 255 / (levels - 1); };
  for (int red = 0; red < levels; ++red) {
    for (int green = 0; green < levels; ++green) {
      for (int blue = 0; blue < levels; ++blue)
        *cell++ = matcher.find(pixelOf(wide(red), wide(green), wide(blue)));
    }
  }
  return noErr;
}
