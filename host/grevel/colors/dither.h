// Spreading the error of missing colours over the pixels around.
#pragma once

#include <vector>

#include "host/grevel/surface.h"

class Dither {
 public:
  // For rows of `count` pixels, which must come from top to bottom.
  Dither(const Surface& target, ColorMatcher* matcher, int count);

  // Replaces every pixel by a colour that the target has.
  void apply(Pixel* row);

 private:
  const Palette palette_;
  ColorMatcher* matcher_;  // NULL at depth 16
  // What the row above left for each pixel: red, green and blue, in sixteenths. With one pixel more at each end.
  std::vector<int> errors_;
};
