// 'rpza' in formats.md: cells of 16-bit colour.
#include <cstdlib>
#include <cstring>

#include "cells.h"
#include "kinds.h"

namespace {

// The first byte of a cell's code. Below 128 it stands for a run of one colour and counts the
// cells after the first, so 0 is one cell and 127 is 128 cells.
enum : std::uint8_t { mostOfOneColor = 128, betweenTwoColors = 128, allColors = 129 };

// Five bits each.
struct Color {
  int red, green, blue;
  explicit Color(std::uint16_t pixel) : red(pixel >> 10 & 31), green(pixel >> 5 & 31), blue(pixel & 31) {}
  // A rough brightness in which green weighs most and blue least, from 0 to 3 * 31 + 6 * 31 + 31 =
  // 310. It serves to pick the two ends of a cell's colours.
  int light() const { return 3 * red + 6 * green + blue; }
};

// The largest difference in a single channel, 0 to 31, so a tolerance holds for each channel by
// itself.
int distance(std::uint16_t a, std::uint16_t b) {
  const Color one(a), other(b);
  return std::max(
      {std::abs(one.red - other.red), std::abs(one.green - other.green), std::abs(one.blue - other.blue)});
}

// Adding 1 before dividing rounds to the nearest value: between 0 and 31, part 1 gives 32 / 3 = 10
// and part 2 gives 63 / 3 = 21. Encoder and decoder must mix alike, since only the two end colours
// are stored.
std::uint16_t mixed(std::uint16_t a, std::uint16_t b, int part) {  // in thirds of b
  const Color one(a), other(b);
  const auto mix = [&](int x, int y) { return (x * (3 - part) + y * part + 1) / 3; };
  return static_cast<std::uint16_t>(mix(one.red, other.red) << 10 | mix(one.green, other.green) << 5 |
                                    mix(one.blue, other.blue));
}

// Pixels lie with the high byte first. The top bit is no part of the colour and is cleared, so
// that it cannot make equal colours differ.
std::uint16_t readPixel(const std::uint8_t* row, int h) {
  return static_cast<std::uint16_t>(row[2 * h] << 8 | row[2 * h + 1]) & 0x7FFF;
}
void writePixel(std::uint8_t* row, int h, std::uint16_t pixel) {
  row[2 * h] = static_cast<std::uint8_t>(pixel >> 8);
  row[2 * h + 1] = static_cast<std::uint8_t>(pixel);
}
void appendPixel(std::uint16_t pixel, std::string* code) {
  *code += static_cast<char>(pixel >> 8);
  *code += static_cast<char>(pixel);
}
std::uint16_t colorAt(const std::uint8_t* bytes) { return readPixel(bytes, 0); }

class ColorCellCoder : public StripCoder {
 public:
  // The quality 1024 and above allows no difference, 512 allows 2 steps in a channel, and 0 allows
  // 4.
  explicit ColorCellCoder(std::uint32_t quality)
      : tolerance_(static_cast<int>((1024 - std::min(quality, 1024u)) / 256)) {}
  int height() const override { return cellSide; }
  // The worst case is a cell with all its colours: one byte and 16 pixels of two bytes. A run
  // takes 3 bytes and four colours take 9.
  std::size_t longest(int width, int) const override { return static_cast<std::size_t>(cellsIn(width)) * 33; }

  void encode(const Strip& strip, const Strip&, std::string* code) override {
    // A position and not a pointer, since the string may move as it grows.
    std::size_t run = 0;  // where the last run of one colour begins in the code
    std::uint16_t runColor = 0;
    bool isInRun = false;
    for (int cell = 0; cell < cellsIn(strip.width); ++cell) {
      const auto pixels = readCell<std::uint16_t>(strip, cell, readPixel);
      // The count must stop at 127, because one more would read as betweenTwoColors.
      if (isInRun && static_cast<std::uint8_t>((*code)[run]) < mostOfOneColor - 1 &&
          isNear(pixels, runColor)) {
        ++(*code)[run];
        continue;
      }
      const auto byLight = [](std::uint16_t a, std::uint16_t b) {
        return Color(a).light() < Color(b).light();
      };
      const auto [dark, bright] = std::minmax_element(pixels.begin(), pixels.end(), byLight);
      const std::uint16_t middle = distance(*dark, *bright) ? mixed(*dark, *bright, 1) : *dark;
      // Also ends the run when this cell needs another form, so that a later cell cannot be
      // counted into a run that is no longer the last code.
      isInRun = isNear(pixels, middle);
      if (isInRun) {
        run = code->size();
        runColor = middle;
        *code += '\0';
        appendPixel(middle, code);
      } else if (!encodeBetween(pixels, *dark, *bright, code)) {
        *code += static_cast<char>(allColors);
        for (const std::uint16_t pixel : pixels) appendPixel(pixel, code);
      }
    }
  }

  bool decode(std::string_view code, const Strip& strip) override {
    CodeReader reader(code);
    for (int cell = 0; cell < cellsIn(strip.width); ++cell) {
      const std::uint8_t* const first = reader.take(1);
      if (!first) return false;
      Cell<std::uint16_t> pixels;
      if (*first < mostOfOneColor) {
        const std::uint8_t* const color = reader.take(2);
        // The run has *first cells after this one, and they must all lie in the strip.
        if (!color || cell + *first >= cellsIn(strip.width)) return false;
        pixels.fill(colorAt(color));
        // Writes all cells of the run but the last, which the call at the end of the loop writes.
        // With *first = 2 at cell 5, cells 5 and 6 are written here and 7 there.
        for (int more = *first; more > 0; --more) writeCell(strip, cell++, pixels, writePixel);
      } else if (*first == betweenTwoColors) {
        const std::uint8_t* const bytes = reader.take(8);
        if (!bytes) return false;
        const std::uint16_t a = colorAt(bytes), b = colorAt(bytes + 2);
        const std::uint16_t colors[] = {a, mixed(a, b, 1), mixed(a, b, 2), b};
        // Each row has one byte, with its leftmost pixel in the top two bits. Pixel 5 is in byte 4
        // + 1, shifted right by 6 - 1 * 2 = 4.
        for (std::size_t i = 0; i < cellPixels; ++i)
          pixels[i] = colors[bytes[4 + i / 4] >> (6 - i % 4 * 2) & 3];
      } else if (*first == allColors) {
        const std::uint8_t* const bytes = reader.take(2 * cellPixels);
        if (!bytes) return false;
        for (std::size_t i = 0; i < cellPixels; ++i) pixels[i] = colorAt(bytes + 2 * i);
      } else {
        return false;
      }
      writeCell(strip, cell, pixels, writePixel);
    }
    // Code left over after the last cell is an error, just as missing code is.
    return reader.isAtEnd();
  }

 private:
  bool isNear(const Cell<std::uint16_t>& pixels, std::uint16_t color) const {
    return std::all_of(pixels.begin(), pixels.end(),
                       [&](std::uint16_t pixel) { return distance(pixel, color) <= tolerance_; });
  }

  // False when a pixel is too far from all four colours.
  bool encodeBetween(const Cell<std::uint16_t>& pixels, std::uint16_t a, std::uint16_t b,
                     std::string* code) const {
    const std::uint16_t colors[] = {a, mixed(a, b, 1), mixed(a, b, 2), b};
    std::uint32_t choices = 0;
    for (const std::uint16_t pixel : pixels) {
      const auto* const nearest = std::min_element(
          std::begin(colors), std::end(colors),
          [&](auto one, auto other) { return distance(pixel, one) < distance(pixel, other); });
      // Nothing has been appended yet, so the caller can still write the cell with all its
      // colours.
      if (distance(pixel, *nearest) > tolerance_) return false;
      // Sixteen choices of two bits fill the 32 bits exactly, and the first pixel ends up on top,
      // where decode() looks for it.
      choices = choices << 2 | static_cast<std::uint32_t>(nearest - colors);
    }
    *code += static_cast<char>(betweenTwoColors);
    appendPixel(a, code);
    appendPixel(b, code);
    appendPixel(static_cast<std::uint16_t>(choices >> 16), code);
    appendPixel(static_cast<std::uint16_t>(choices), code);
    return true;
  }

  const int tolerance_;
};

}  // namespace

std::unique_ptr<StripCoder> makeColorCellCoder(int, std::uint32_t quality) {
  return std::make_unique<ColorCellCoder>(quality);
}
