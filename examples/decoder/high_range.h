// Films of high dynamic range, HLG and PQ, for displays without it. Light grey and all that is darker looks as it was
// recorded, an ordinary white nearly so, and the light of a lamp or the sun has what is left above that.
#pragma once

#include <array>
#include <cstdint>

extern "C" {
#include <libavutil/pixfmt.h>
}

class HighRange {
 public:
  static bool isUsedBy(int transfer) {
    return transfer == AVCOL_TRC_ARIB_STD_B67 || transfer == AVCOL_TRC_SMPTE2084;
  }
  HighRange(int transfer, int primaries);
  bool isFor(int transfer, int primaries) const { return transfer == transfer_ && primaries == primaries_; }

  static constexpr int bits = 10;
  // Makes pixels of 32 bits out of a row of red, green and blue values, which have so many bits.
  void draw(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue, int count,
            std::uint8_t* to) const;

 private:
  const int transfer_, primaries_;
  // 1: the brightest that is told from white.
  std::array<float, 1 << bits> light_;
  std::array<float, 1 << 12> factors_;  // for all of a pixel, by its light
  std::array<std::uint8_t, 1 << 15> values_;
};
