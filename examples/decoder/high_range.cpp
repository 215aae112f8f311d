/*
 * Turns rows of ten-bit HLG or PQ values into bytes for a usual display, with tables in place of
 * the costly curves. The constructor fills three of them: value to light, light to a factor for
 * the whole pixel, and light to the byte shown. For each part of a row, draw has mix look up the
 * light, scale it and convert the primaries, then reads the last table at the steps that come out.
 * In all three, a light of 1 stands for `brightest`.
 */
#include "high_range.h"

#include <host/fast_loop.h>

#include <algorithm>
#include <cmath>

namespace {

// In cd/m².
constexpr double white = 203, brightest = 1000;

// The branches meet at 0.5, where both give 1/12.
double lightOfHLG(double value) {
  constexpr double a = 0.17883277, b = 0.28466892, c = 0.55991073;
  return value <= 0.5 ? value * value / 3 : (std::exp((value - c) / a) + b) / 12;
}
// This curve states absolute light, up to 10000 cd/m², so the result can reach 10. The constructor
// cuts it at 1, and values above about 0.75 all look alike.
double lightOfPQ(double value) {
  constexpr double m1 = 0.1593017578125, m2 = 78.84375, c1 = 0.8359375, c2 = 18.8515625, c3 = 18.6875;
  const double power = std::pow(value, 1 / m2);
  return 10000 / brightest * std::pow(std::max(power - c1, 0.0) / (c2 - c3 * power), 1 / m1);
}

// As usual displays want it. 1: white.
double valueOf(double light) {
  return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}
// Above light grey the curve starts with a slope of 1, so no edge shows, and it reaches 1 just at
// `brightest`. White, a value of 1, becomes about 0.905, or byte 231. Without max, rounding at the
// top could give pow a negative base and make NaN.
double shownValueOf(double light) {
  constexpr double lightGrey = 0xB4 / 255.0, left = 1 - lightGrey;
  const double value = valueOf(light), wanted = valueOf(brightest / white) - lightGrey;
  if (value <= lightGrey) return value;
  return 1 - left * std::pow(std::max(1 - (value - lightGrey) / wanted, 0.0), wanted / left);
}

// What the film's red, green and blue are made of, for usual displays, and how much light each gives.
struct Primaries {
  float light[3], red[3], green[3], blue[3];
};
constexpr Primaries ofBT2020{{0.2627f, 0.6780f, 0.0593f},
                             {1.6605f, -0.5876f, -0.0728f},
                             {-0.1246f, 1.1329f, -0.0083f},
                             {-0.0182f, -0.1006f, 1.1187f}};
constexpr Primaries ofP3{{0.2290f, 0.6917f, 0.0793f},
                         {1.2249f, -0.2249f, 0},
                         {-0.0421f, 1.0421f, 0},
                         {-0.0196f, -0.0786f, 1.0983f}};
constexpr Primaries ofDisplays{{0.2126f, 0.7152f, 0.0722f}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

const Primaries& findPrimaries(int code) {
  if (code == AVCOL_PRI_BT709) return ofDisplays;
  return code == AVCOL_PRI_SMPTE432 || code == AVCOL_PRI_SMPTE431 ? ofP3 : ofBT2020;
}

constexpr int inPart = 256;
struct Steps {
  int red[inPart], green[inPart], blue[inPart];
};

FAST_LOOP void mix(const std::uint16_t* __restrict red, const std::uint16_t* __restrict green,
                   const std::uint16_t* __restrict blue, int count, const float* __restrict light,
                   const float* __restrict factors, float lastFactor, float lastStep,
                   const Primaries& primaries, Steps* __restrict mixed) {
  const auto [weights, toRed, toGreen, toBlue] = primaries;
  for (int i = 0; i < count; ++i) {
    const float r = light[red[i]], g = light[green[i]], b = light[blue[i]];
    const auto sum = [&](const float* parts) { return parts[0] * r + parts[1] * g + parts[2] * b; };
    // The weights add up to 1 and no light exceeds 1, so the index stays in the table. One factor
    // for all three keeps their proportions.
    const float factor = lastStep * factors[static_cast<int>(sum(weights) * lastFactor)];
    const auto step = [&](float part) {
      // Colours beyond the display's come out negative or too high, and would index outside
      // values_.
      return static_cast<int>(std::min(std::max(part * factor, 0.0f), lastStep));
    };
    mixed->red[i] = step(sum(toRed));
    mixed->green[i] = step(sum(toGreen));
    mixed->blue[i] = step(sum(toBlue));
  }
}

}  // namespace

HighRange::HighRange(int transfer, int primaries) : transfer_(transfer), primaries_(primaries) {
  const bool isHLG = transfer == AVCOL_TRC_ARIB_STD_B67;
  const auto partOf = [](const auto& table, std::size_t i) {
    return static_cast<double>(i) / static_cast<double>(table.size() - 1);
  };
  // HLG's 0.75 gives a light of 0.265, and its factor of 0.767 makes that 0.203, which is 203
  // cd/m²: white.
  for (std::size_t i = 0; i < light_.size(); ++i) {
    const double value = partOf(light_, i);
    light_[i] = static_cast<float>(std::min(isHLG ? lightOfHLG(value) : lightOfPQ(value), 1.0));
  }
  // HLG states the light of the scene. A display has more contrast.
  for (std::size_t i = 0; i < factors_.size(); ++i)
    factors_[i] = isHLG ? static_cast<float>(std::pow(partOf(factors_, i), 0.2)) : 1;
  // The dark end needs this many steps: the curve is steepest there, and one step is about half a
  // byte value.
  for (std::size_t i = 0; i < values_.size(); ++i)
    values_[i] =
        static_cast<std::uint8_t>(std::lround(255 * shownValueOf(partOf(values_, i) * brightest / white)));
}

void HighRange::draw(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue,
                     int count, std::uint8_t* to) const {
  const Primaries& primaries = findPrimaries(primaries_);
  Steps steps;
  for (int done = 0; done < count; done += inPart) {
    const int part = std::min(count - done, inPart);
    mix(red + done, green + done, blue + done, part, light_.data(), factors_.data(), factors_.size() - 1,
        values_.size() - 1, primaries, &steps);
    for (int i = 0; i < part; ++i, to += 4) {
      to[0] = 255;
      to[1] = values_[static_cast<std::size_t>(steps.red[i])];
      to[2] = values_[static_cast<std::size_t>(steps.green[i])];
      to[3] = values_[static_cast<std::size_t>(steps.blue[i])];
    }
  }
}
