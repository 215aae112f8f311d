// The built-in face: letters as spans, at any size.
#pragma once

#include "host/grevel/port.h"

// How large the text is: the settings' size times a ratio.
struct TextScale {
  TextScale(const TextSettings& settings, Point numerator, Point denominator);

  // A distance in the drawing of the letters (roman_letters.h), on the way to the right or down.
  int across(int distance) const { return scaled(distance, across_); }
  int down(int distance) const { return scaled(distance, down_); }

  std::uint8_t face;

 private:
  struct Ratio {
    std::int64_t numerator, denominator;
  };
  static int scaled(int distance, const Ratio& ratio);
  Ratio across_, down_;
};

// Characters are bytes of Halden Roman or UTF-16.

// The sum of the characters' widths.
template <typename Character>
int widthOfText(const Character* text, int count, const TextScale& scale);
FontMetrics metricsOfText(const TextScale& scale);

// The letters with the baseline's beginning at the point. Rows outside of the limits are left out.
template <typename Character>
void makeText(const Character* text, int count, const TextScale& scale, Point at, const Rect& limits,
              SpanList& out);
