// A line of text as it is laid out: once, for all sizes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "host/cut.h"
#include "host/grevel/text.h"
#include "host/grevel/text_direction.h"

// Lengths in a line are such parts of the letters' size, so widths and places are multiplications.
inline constexpr int wholeSize = 12 * 256;

constexpr std::int64_t floorQuotient(std::int64_t n, std::int64_t d) {
  return n >= 0 ? n / d : -((d - 1 - n) / d);
}

// What letters look like and where they run, whatever their size. Underlining is drawn behind them.
struct LetterStyle {
  std::int16_t font;
  std::uint8_t face;
  explicit constexpr LetterStyle(const TextSettings& settings)
      : font(settings.font), face(settings.face & (boldFace | italicFace | runsToLeftFace)) {}
  constexpr bool operator==(const LetterStyle&) const = default;
};

// How large letters are drawn, in 1/64 of a pixel.
struct LetterSize {
  // The settings' size times a ratio.
  explicit LetterSize(const TextSettings& settings, Point numerator = {1, 1}, Point denominator = {1, 1}) {
    const int size = settings.size > 0 ? settings.size : 12;
    const auto times = [&](std::int16_t n, std::int16_t d) {
      const std::int64_t whole = std::int64_t{size} * 64;
      return static_cast<int>(std::clamp<std::int64_t>(n > 0 && d > 0 ? whole * n / d : whole, 1, largest));
    };
    across = times(numerator.h, denominator.h);
    down = times(numerator.v, denominator.v);
  }
  constexpr bool operator==(const LetterSize&) const = default;
  LetterSize times(int scale) const {
    LetterSize larger = *this;
    larger.across = std::min(across * scale, largest);
    larger.down = std::min(down * scale, largest);
    return larger;
  }

  // The nearest pixel to a length in a line.
  int pixelsAcross(std::int64_t length) const { return pixels(length, across); }
  int pixelsDown(std::int64_t length) const { return pixels(length, down); }
  // The length of so many pixels, and the longest that takes no more.
  std::int64_t lengthOf(int pixels) const {
    return floorQuotient(std::int64_t{pixels} * 64 * wholeSize, across);
  }
  std::int64_t lengthAcross(int pixels) const {
    return floorQuotient((std::int64_t{pixels} * 64 + 32) * wholeSize - 1, across);
  }

  int across, down;

 private:
  static constexpr int largest = 0x7FFF * 64;
  static int pixels(std::int64_t length, int size) {
    constexpr std::int64_t unit = std::int64_t{wholeSize} * 64;
    return static_cast<int>(
        std::clamp<std::int64_t>(floorQuotient(length * size + unit / 2, unit), -0x1000000, 0x1000000));
  }
};

// Where a letter lies, from the beginning of the baseline to the right and down.
struct PlacedGlyph {
  std::uint32_t number;  // in its font
  std::int32_t font;     // 0 is the built-in face, whose numbers are those of Unicode
  std::int64_t h;
  std::int32_t v;
};

struct LaidLine {
  std::vector<PlacedGlyph> glyphs;

  // By unit of the text: where it begins and ends, as it is seen. What runs to the left begins at its right.
  struct Edges {
    std::int64_t begin, end;
  };
  std::vector<Edges> edges;

  // How wide the units before one are together, wherever they stand: one more than there are units.
  std::vector<std::int64_t> widths{0};
  std::int64_t width() const { return widths.back(); }
};

struct LineMetrics {
  int ascent, descent, leading;
};
