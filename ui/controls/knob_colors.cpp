/*
 * Finds the colour of a numbered control part, blends it with the next part's, and tests whether a
 * screen can show the blends as different colours. A colour comes from the 'cctb' resource or,
 * where Appearance is present or the resource is missing, from built-in greys; dimming follows.
 * SetUpRatioColor fetches and dims both ends before it mixes them. CheckAvailableColors makes a
 * device current for the time of the test, because Color2Index answers for the current device.
 */
#include "ui/controls/knob_colors.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "host/memory.h"
#include "host/resources.h"
#include "host/system.h"

namespace {

constexpr RGBColor grey(std::uint16_t level) { return {level, level, level}; }

void standardColor(std::int16_t part, RGBColor* color) {
  constexpr std::uint16_t levels[] = {0, 0xFFFF, 0, 0xFFFF, 0x5555, 0xFFFF, 0,     0xFFFF,
                                      0, 0xFFFF, 0, 0xFFFF, 0,      0xDDDD, 0x3333};
  // Parts outside 0 to 14 leave the colour alone.
  if (part >= 0 && part < static_cast<int>(std::size(levels))) *color = grey(levels[part]);
}

// From the last entry down.
void colorIn(Handle table, std::int16_t part, RGBColor* color) {
  struct Entry {
    Big<std::int16_t> part;
    Big<std::uint16_t> red, green, blue;
  };
  constexpr Size head = 8, lastEntry = 6;
  const Size size = QRMemGetHandleSize(table);
  if (size < head) return;
  Big<std::int16_t> last;
  std::memcpy(&last, *table + lastEntry, sizeof last);
  const Size whole = (size - head) / static_cast<Size>(sizeof(Entry));
  // The table's own count is not relied on: with 48 bytes there are five whole entries, so a last
  // index of 9 starts at 4. A count of -1 skips the loop. Of two entries for one part, the later
  // wins.
  for (Size i = std::min<Size>(last, whole - 1); i >= 0; --i) {
    Entry entry;
    std::memcpy(&entry, *table + head + i * static_cast<Size>(sizeof entry), sizeof entry);
    if (entry.part != part) continue;
    *color = {entry.red, entry.green, entry.blue};
    return;
  }
}

// The ratio runs from 0 to 15, and 15 becomes a share of 0xFFFF. From white to black, 2 gives
// 0xDDDE, and 15 gives 1, just short of black. The product needs more than 32 bits.
std::uint16_t mixed(std::uint16_t a, std::uint16_t b, std::uint16_t ratio) {
  const std::int64_t share = std::uint16_t(ratio * 0x1111);
  return static_cast<std::uint16_t>(a + share * (b - a) / 0x10000);
}

}  // namespace

void GetControlColor(std::int16_t part, RGBColor* color, bool dim) {
  std::uint32_t appearance = 0;
  const bool isThemed = Gestalt('appr', &appearance) == noErr && appearance & 1;
  const Handle table = isThemed ? nullptr : GetResource('cctb', 0);
  if (table) {
    // A part that the table lacks does not fall back to the built-in grey, so callers set the
    // colour beforehand.
    colorIn(table, part, color);
  } else {
    standardColor(part, color);
  }
  DimTheColor(color, dim);
}

void SetUpRatioColor(std::int16_t part, std::uint16_t ratio, RGBColor* out, bool dim) {
  RGBColor a{}, b{};
  GetControlColor(part, &a, dim);
  GetControlColor(static_cast<std::int16_t>(part + 1), &b, dim);
  MakeRatioRGB(&a, &b, out, ratio);
}

void DimTheColor(RGBColor* color, bool dim) {
  constexpr int half = 0x8080;
  // Only colours with no component above 0x8080 are lifted: black becomes middle grey, white
  // stays.
  if (!dim || color->red > half || color->green > half || color->blue > half) return;
  for (std::uint16_t* part : {&color->red, &color->green, &color->blue})
    *part = static_cast<std::uint16_t>(std::min(*part + half, 0xFFFF));
}

void MakeRatioRGB(const RGBColor* a, const RGBColor* b, RGBColor* out, std::uint16_t ratio) {
  *out = {mixed(a->red, b->red, ratio), mixed(a->green, b->green, ratio), mixed(a->blue, b->blue, ratio)};
}

bool CheckShades(std::int16_t part) {
  static constexpr std::uint16_t of9[] = {0, 7, 8, 10, 13}, of11[] = {0, 1, 4}, of13[] = {0, 4, 15};
  std::span<const std::uint16_t> ratios;
  if (part == 9) ratios = of9;
  if (part == 11) ratios = of11;
  if (part == 13) ratios = of13;
  const std::uint32_t none = UINT32_MAX;
  std::uint32_t last = none;
  // The ratios rise, so shades that merge are neighbours, and comparing each with the one before
  // is enough. A part without a list passes.
  for (const std::uint16_t ratio : ratios) {
    RGBColor color;
    SetUpRatioColor(part, ratio, &color, false);
    const std::uint32_t index = Color2Index(&color);
    if (index == last) return false;
    last = index;
  }
  return true;
}

bool CheckAvailableColors(GDHandle device, std::int16_t depth) {
  if (depth < 2) return false;
  const GDHandle previous = GetGDevice();
  SetGDevice(device);
  const bool isShaded = CheckShades(9) && CheckShades(11) && CheckShades(13);
  // Reached also when a check fails, so the caller's device is current again.
  SetGDevice(previous);
  return isShaded;
}
