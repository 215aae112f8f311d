// The effects themselves.
#include <algorithm>
#include <cmath>

#include "effect.h"
#include "host/fast_loop.h"

namespace {

// One channel of a pixel: shift 0 is blue, 8 green, 16 red.
std::uint32_t part(std::uint32_t pixel, int shift) { return pixel >> shift & 0xFF; }

// Two channels at a time: with eight bits free above each, neither reaches the other.
FAST_LOOP void mix(const std::uint32_t* __restrict one, const std::uint32_t* __restrict other,
                   std::uint32_t share, std::size_t count, std::uint32_t* __restrict to) {
  // `share` runs from 0, all `one`, to 256, all `other`; beyond that, 256 - share would wrap. With
  // a share of 64, 200 and 100 give (200 * 192 + 100 * 64) >> 8 = 175. Red just fits into the 32
  // bits, since the two weights add up to 256.
  constexpr std::uint32_t redAndBlue = 0xFF00FF, green = 0xFF00;
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t a = one[i], b = other[i];
    const std::uint32_t outer = ((a & redAndBlue) * (256 - share) + (b & redAndBlue) * share) >> 8;
    const std::uint32_t inner = ((a & green) * (256 - share) + (b & green) * share) >> 8;
    // The masks drop the fractions that slid into the neighbouring channel. The result is opaque
    // whatever the alpha of the sources.
    to[i] = 0xFF000000 | (outer & redAndBlue) | (inner & green);
  }
}

// One picture goes, the other comes; how they meet is a choice.
void renderBlend(std::span<const Frame> from, const Values& values, Frame* to) {
  constexpr double throughColor = 1;
  // A progress of 0.4 that is 20 percent ahead becomes 0.6. The limits keep the share below within
  // 0 to 256.
  const double progress = std::clamp(values.progress + values.number(1) / 100, 0.0, 1.0);
  const bool usesColor = values.number(3) == throughColor;
  const RGBColor color = values.color(2);
  const auto byte = [](std::uint16_t part) { return static_cast<std::uint32_t>(part >> 8); };
  const std::uint32_t between = byte(color.red) << 16 | byte(color.green) << 8 | byte(color.blue);
  const bool isFirstHalf = progress < 0.5;
  // Through the colour each half is a fade of its own: 0.25 is halfway from the first picture to
  // the colour, 0.75 halfway from the colour to the second. At 0.5 only the colour is seen.
  const double share = !usesColor ? progress : isFirstHalf ? progress * 2 : progress * 2 - 1;
  const auto whole = static_cast<std::uint32_t>(std::lround(share * 256));
  const std::vector<std::uint32_t> plain(usesColor ? to->pixels.size() : 0, between);
  const std::uint32_t* const one = usesColor && !isFirstHalf ? plain.data() : from[0].pixels.data();
  const std::uint32_t* const other = usesColor && isFirstHalf ? plain.data() : from[1].pixels.data();
  mix(one, other, whole, to->pixels.size(), to->pixels.data());
}

// The mean of so many neighbours along rows, then along columns: the time does not depend on how many.
void blurLines(const Frame& from, int radius, bool isAcross, Frame* to) {
  const int length = isAcross ? from.width : from.height, lines = isAcross ? from.height : from.width;
  // `step` leads to the next pixel in a line, `next` to the next line, so the same loop serves
  // rows and columns.
  const int step = isAcross ? 1 : from.width, next = isAcross ? from.width : 1;
  for (int line = 0; line < lines; ++line) {
    // Beyond the ends the outermost pixel repeats, so the count of pixels in a mean is the same
    // everywhere.
    const auto at = [&](int i) {
      return from.pixels[static_cast<std::size_t>(line * next + std::clamp(i, 0, length - 1) * step)];
    };
    std::uint32_t sums[3]{};
    const auto add = [&](std::uint32_t pixel, std::uint32_t sign) {
      for (int i = 0; i < 3; ++i) sums[i] += part(pixel, 8 * i) * sign;
    };
    // The window of the first pixel, from -radius to radius. Later pixels only move it.
    for (int i = -radius; i <= radius; ++i) add(at(i), 1);
    const auto count = static_cast<std::uint32_t>(2 * radius + 1);
    for (int i = 0; i < length; ++i) {
      std::uint32_t mean = 0xFF000000;
      for (int k = 0; k < 3; ++k) mean |= sums[k] / count << 8 * k;
      to->pixels[static_cast<std::size_t>(line * next + i * step)] = mean;
      add(at(i + radius + 1), 1);
      // Multiplying by ~0U subtracts, modulo 2^32. The pixel was added before, so the sum does not
      // fall below zero.
      add(at(i - radius), ~0U);
    }
  }
}

void renderBlur(std::span<const Frame> from, const Values& values, Frame* to) {
  const int radius = static_cast<int>(values.number(1));
  // The passes need separate pictures: `blurLines` still reads pixels behind the one it writes.
  // The copy only provides the size, as every pixel is overwritten.
  Frame between = from[0];
  blurLines(from[0], radius, true, &between);
  blurLines(between, radius, false, to);
}

constexpr const char* ways[] = {"From one to the other", "Through the colour"};
// The place in this list, from 1 on, is the number by which `renderBlend` asks; a new order needs
// new numbers there.
constexpr EffectParameter blendParameters[] = {{"Ahead by percent", EffectParameter::number, -50, 50, 0},
                                               {"Colour in between", EffectParameter::color, 0, 1, 0},
                                               {"Way", EffectParameter::choice, 0, 1, 0, ways}};
constexpr EffectParameter blurParameters[] = {{"Radius", EffectParameter::number, 0, 40, 4}};

}  // namespace

constexpr EffectKind blend{'blnd',          "Cross-fade", "One picture fades into another one.", 2, 'tran',
                           blendParameters, renderBlend};
constexpr EffectKind blur{'blur',         "Blur",    "The picture loses its sharpness.", 1, 'fltr',
                          blurParameters, renderBlur};
