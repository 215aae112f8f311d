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
  struct Error {
    int red, green, blue;  // in sixteenths
    void add(const Error& e, int share) {
      red += e.red * share;
      green += e.green * share;
      blue += e.blue * share;
    }
  };
  Pixel nearest(Pixel pixel) const;

  const Palette palette_;
  ColorMatcher* matcher_;            // NULL at depth 16
  std::vector<Error> here_, below_;  // with one more at each end
};
