/*
 * Fills inverse tables, whose cells give for a coarse RGB value the index that a ColorMatcher
 * finds for it. The place of a cell is made of red, green and blue in this order, each with as
 * many bits as the resolution. New tables have 4 bits and may get their cells from a store shared
 * by all threads; refilled ones have 3 to 5 bits, are resized first, and get their cells computed
 * afresh.
 */
#include "host/grevel/colors/inverse_tables.h"

#include <cstddef>
#include <cstring>
#include <map>

#include "host/grevel/colors/color_tables.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"

namespace {

void fillCells(const ColorMatcher& matcher, int resolution, std::uint8_t* cell) {
  const int last = (1 << resolution) - 1;
  // Stretches a level over 0 to 255 so that both ends are met: with 4 bits 15 becomes 255, and 8
  // becomes 8 * 255 / 15 = 136.
  const auto wide = [&](int level) { return level * 255 / last; };
  for (int red = 0; red <= last; ++red) {
    for (int green = 0; green <= last; ++green) {
      for (int blue = 0; blue <= last; ++blue)
        *cell++ = matcher.findOnce(pixelOf(wide(red), wide(green), wide(blue)));
    }
  }
}

constexpr int firstResolution = 4;
constexpr Size sizeOf(int resolution) { return offsetof(InverseTable, cells) + (Size{1} << 3 * resolution); }

// Most worlds have a standard table, whose cells are worked out only once.
void fillNew(InverseTable& table, std::span<const ColorSpec> entries) {
  const auto standard = standardColors(static_cast<int>(table.seed));
  // The seed alone does not prove that the colours are the standard ones. Only entries that match
  // byte for byte may use the stored cells or add to them.
  if (standard.size() != entries.size() ||
      std::memcmp(standard.data(), entries.data(), entries.size_bytes()) != 0) {
    return fillCells(ColorMatcher(entries), firstResolution, table.cells);
  }
  static Mutex mutex;
  static Lasting<std::map<std::uint32_t, std::vector<std::uint8_t>>> known;
  const Lock lock(mutex);
  auto found = known->find(table.seed);
  if (found == known->end()) {
    // Filled before it is stored, so that an exception on the way leaves no half-made entry for
    // later callers.
    std::vector<std::uint8_t> cells(1 << 3 * firstResolution);
    fillCells(ColorMatcher(entries), firstResolution, cells.data());
    found = known->emplace(table.seed, std::move(cells)).first;
  }
  std::memcpy(table.cells, found->second.data(), found->second.size());
}

}  // namespace

ITabHandle newInverseTable(CTabHandle colors, int depth) {
  const Size size = depth > 8 ? static_cast<Size>(sizeof(InverseTable)) : sizeOf(firstResolution);
  const auto table = reinterpret_cast<ITabHandle>(QRMemNewHandleClear(size));
  if (!table) return nullptr;
  (**table).seed = (**colors).seed;
  (**table).resolution = firstResolution;
  const bool isFilled = depth > 8 || withoutExceptions([&] {
                          fillNew(**table, entriesOf(colors, depth));
                          return true;
                        });
  if (isFilled) return table;
  QRMemDisposeHandle(reinterpret_cast<Handle>(table));
  return nullptr;
}

OSErr fillInverseTable(CTabHandle colors, ITabHandle inverse, int resolution) {
  if (!colors || !*colors || !inverse || resolution < 3 || resolution > 5) return paramErr;
  const ColorMatcher matcher(entriesOf(colors, 8));
  const OSErr error = QRMemSetHandleSize(reinterpret_cast<Handle>(inverse), sizeOf(resolution));
  // Seed and resolution are still the old ones here, so a table that could not be resized keeps
  // describing its old cells.
  if (error != noErr) return error;
  (**inverse).seed = (**colors).seed;
  (**inverse).resolution = static_cast<std::int16_t>(resolution);
  fillCells(matcher, resolution, (**inverse).cells);
  return noErr;
}
