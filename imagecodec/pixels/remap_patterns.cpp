/*
 * Imitates colours with patterns of few pixel values, for devices that lack the colours
 * themselves. Two of the functions work from brightness or a grey level alone. The others look
 * colours up through nearestCell in an inverse table, which must belong to the device's current
 * colours. Nothing is kept between calls, so the same input gives the same pattern.
 */
#include "imagecodec/pixels/remap_patterns.h"

#include <algorithm>

namespace {

int toByte(int value) { return std::clamp(value, 0, 255); }

constexpr std::uint32_t levels[] = {0xFFFFFFFF, 0x77FFFFFF, 0x77FFDDFF, 0x55FFDDFF, 0x55FF55FF, 0x55BB55FF,
                                    0x55BB55EE, 0x55AA55EE, 0x55AA55AA, 0x11AA11AA, 0x11AA44AA, 0x00AA44AA,
                                    0x00AA00AA, 0x004400AA, 0x00440088, 0x00000088, 0x00000000};

}  // namespace

std::uint32_t blackAndWhitePattern(const RGBColor& color) {
  // Green counts twice, and the 2 rounds the division. A brightness of 128 stays 128 after the
  // contrast step and picks entry 8 of 17, with half its bits set; 0 picks entry 0 and 255 entry
  // 16.
  const int brightness = ((color.red >> 8) + 2 * (color.green >> 8) + (color.blue >> 8) + 2) / 4;
  // More contrast, so that dark greys become black and light ones white.
  return levels[(toByte(brightness * 11 / 8 - 48) + 12) / 16];
}

void greyPattern(int level, Big<std::uint32_t>* words) {
  constexpr int order[] = {12, 6, 14, 4, 9, 3, 11, 1, 13, 7, 15, 5, 8, 2, 10, 0};
  // Level 100 gives darkness 92, which is 5 * 16 + 12: all pixels start at 10 and 12 of them drop
  // to 9. At 240 the pixels are 0 and the remainder is 0 too, so no subtraction borrows from a
  // neighbour.
  const int darkness = std::clamp(level - 8, 0, 240);
  std::uint64_t pixels = 0x1111111111111111u * static_cast<std::uint64_t>(15 - darkness / 16);
  for (int i = 0; i < darkness % 16; ++i) pixels -= std::uint64_t{1} << (60 - 4 * order[i]);
  words[0] = static_cast<std::uint32_t>(pixels >> 32);
  words[1] = static_cast<std::uint32_t>(pixels);
}

int nearestCell(const InverseTable& inverse, int red, int green, int blue) {
  // With a resolution of 4 the bytes F0, 80 and 10 lead to cell F81. The bytes must lie in 0 to
  // 255.
  const int bits = inverse.resolution, shift = 8 - bits;
  return inverse.cells[(red >> shift << bits | green >> shift) << bits | blue >> shift];
}

void colorPattern(const RGBColor& color, const InverseTable& inverse, Big<std::uint32_t>* words) {
  constexpr int offsets[] = {-32, 0, -24, 8, 16, -16, 24, -8, -20, 12, -28, 4, 28, -4, 20, -12};
  std::uint64_t pixels = 0;
  for (const int offset : offsets) {
    const int index = nearestCell(inverse, toByte((color.red >> 8) + offset),
                                  toByte((color.green >> 8) + offset), toByte((color.blue >> 8) + offset));
    pixels = pixels << 4 | static_cast<std::uint64_t>(index & 15);
  }
  words[0] = static_cast<std::uint32_t>(pixels >> 32);
  words[1] = static_cast<std::uint32_t>(pixels);
}

std::uint32_t ditheredCell(int red, int green, int blue, const InverseTable& inverse,
                           const ColorTable& colors) {
  int error[3] = {}, p[4];
  for (int& pixel : p) {
    const int r = toByte(red + error[0]), g = toByte(green + error[1]), b = toByte(blue + error[2]);
    pixel = nearestCell(inverse, r, g, b);
    // The index is limited to the last colour, so a cell can't lead past the table.
    const RGBColor chosen = colors.entries[std::min<int>(pixel, colors.last)].color();
    error[0] = r - (chosen.red >> 8);
    error[1] = g - (chosen.green >> 8);
    error[2] = b - (chosen.blue >> 8);
  }
  // Equal pixels are kept apart.
  const auto word = [&](int first, int second, int third, int fourth) {
    return static_cast<std::uint32_t>(p[first]) << 24 | static_cast<std::uint32_t>(p[second]) << 16 |
           static_cast<std::uint32_t>(p[third]) << 8 | static_cast<std::uint32_t>(p[fourth]);
  };
  // The second 0 stands for the equal p[1]: pixels 7, 7, 3, 9 become 7, 3, 9, 7.
  if (p[1] == p[0]) return word(0, 2, 3, 0);
  if (p[2] == p[0]) return word(2, 3, 1, 2);
  if (p[3] == p[1]) return word(2, 3, 3, 0);
  return word(3, 2, 1, 0);
}
