// A picture for tests, and parts of pixel buffers that should show the same.
#pragma once

#include <algorithm>
#include <cmath>
#include <iterator>

#include "plain_image.h"

// Two neighbours share a colour, x = 4 and 5 both having red 68, so formats that store colour once
// for two pixels lose nothing across. Red passes 255 from x = 98 on.
inline Pixel gradient(int x, int y) {
  const int pair = x / 2 * 2;
  return {255.0 - y, 60.0 + 2 * pair, 180.0 - 2 * y, 90.0 + pair + y};
}

// Alpha does not count here, so it needs a check of its own.
inline double difference(const Pixel& a, const Pixel& b) {
  return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}
inline Pixel withoutColor(const Pixel& pixel) {
  const double grey = greyOf(pixel);
  return {pixel.a, grey, grey, grey};
}
inline constexpr OSType fewBits[] = {16, 'L555', '5551', 'L565', 'B565'};
inline bool hasFewBits(OSType format) {
  return std::find(std::begin(fewBits), std::end(fewBits), format) != std::end(fewBits);
}

// The part of a buffer that is read or written.
struct Part {
  int x, y, width, height;
  // The right and bottom edges are outside: with x = 2 and width = 3, h runs from 2 to 4.
  bool contains(int h, int v) const { return h >= x && h < x + width && v >= y && v < y + height; }
};

// The largest difference to the source's pixels, each looked up where it must come from.
inline double worstPixel(const PlainImage& from, const Part& source, const PlainImage& to,
                         const Part& destination) {
  double worst = 0;
  const bool isGrey = to.isGrey();
  const bool isScaled = source.width != destination.width || source.height != destination.height;
  for (int y = destination.y; y < destination.y + destination.height; ++y) {
    for (int x = destination.x; x < destination.x + destination.width; ++x) {
      // Maps the middle of a pixel, in halves to stay with whole numbers. From 8 pixels to 4, the
      // second one gives 3 * 8 / 8 = 3.
      const int h = source.x + (2 * (x - destination.x) + 1) * source.width / (2 * destination.width);
      const int v = source.y + (2 * (y - destination.y) + 1) * source.height / (2 * destination.height);
      const Pixel got = to.at(x, y);
      double least = 255;
      // Scaling may round to a neighbour in the row, so the best match of three counts. The pixel
      // h itself lies within the source, so at least one is compared.
      for (int other = isScaled ? h - 1 : h; other <= (isScaled ? h + 1 : h); ++other) {
        if (!source.contains(other, v)) continue;
        const Pixel wanted = from.at(other, v);
        least = std::min(least, difference(got, isGrey ? withoutColor(wanted) : wanted));
      }
      worst = std::max(worst, least);
    }
  }
  return worst;
}

inline bool isBlackOutside(const PlainImage& image, const Part& part) {
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      // Black must be exact, while alpha may be anything, since `difference` leaves it out.
      if (!part.contains(x, y) && difference(image.at(x, y), {255, 0, 0, 0}) > 0) return false;
    }
  }
  return true;
}
