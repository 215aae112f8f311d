/*
 * Converts short runs of pixels, held as four arrays of 16-bit numbers, between greys, colours and
 * the two matrices of video. DeepPixels::change does the work in place with floating point. toARGB
 * and fromARGB use it too, except for video of 8 bits: that goes through joinPlanes and
 * splitIntoPlanes, whose integer arithmetic rounds differently. Colours span 0 to 65535, but video
 * is its 8-bit number times 256, so the two need different steps to and from bytes.
 */
#include "host/vistrel/rows/deep_pixels.h"

#include <algorithm>

#include "host/fast_loop.h"
#include "host/vistrel/rows/loops.h"
#include "host/vistrel/rows/words.h"

namespace {

constexpr float highestDeep = 0xFFFF;

// Divides by 257 and rounds to nearest without a division: 128 gives 0, 129 gives 1 and 65535
// gives 255.
std::uint8_t nearestByte(std::uint32_t color) {
  return static_cast<std::uint8_t>((color * 255 + 32895) >> 16);
}
// Video is scaled by 256, so half of that is added before the shift. From 65408 upwards this would
// give 256, which the limit turns into 255 instead of letting it wrap to 0.
FAST_LOOP void narrowVideo(const std::uint16_t* __restrict values, std::size_t count,
                           std::uint8_t* __restrict bytes) {
  for (std::size_t i = 0; i < count; ++i)
    bytes[i] = static_cast<std::uint8_t>(std::min((values[i] + 128) >> 8, 255));
}

using Numbers = std::uint16_t* __restrict;
FAST_LOOP void packBytes(const Numbers a, const Numbers r, const Numbers g, const Numbers b,
                         std::size_t count, LooseWord* __restrict argb) {
  const auto byte = [](std::uint32_t color, int place) {
    // The same rounding as in nearestByte. The shift right comes first and drops the fraction,
    // which would otherwise run into the byte next to it.
    return (color * 255 + 32895) >> 16 << shiftOf(place);
  };
  for (std::size_t i = 0; i < count; ++i)
    argb[i] = byte(a[i], 0) | byte(r[i], 1) | byte(g[i], 2) | byte(b[i], 3);
}
FAST_LOOP void unpackBytes(const LooseWord* __restrict argb, std::size_t count, Numbers a, Numbers r,
                           Numbers g, Numbers b) {
  // 257 maps 255 to 65535 exactly, and packing gives the same byte again: 128 becomes 32896 and
  // then 128.
  const auto wide = [](int byte) { return static_cast<std::uint16_t>(byte * 257); };
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pixel = argb[i];
    a[i] = wide(byteOf(pixel, 0));
    r[i] = wide(byteOf(pixel, 1));
    g[i] = wide(byteOf(pixel, 2));
    b[i] = wide(byteOf(pixel, 3));
  }
}

// As Grevel turns colours into greys.
std::uint16_t greyOf(std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
  // The weights add up to 65536, so equal colours keep their value. For white the sum with its
  // rounding is 4294934528, which just fits into 32 bits; larger weights would overflow.
  return static_cast<std::uint16_t>((19595 * red + 38470 * green + 7471 * blue + 0x8000) >> 16);
}

// All that counts of an area of 32 is what its numbers are.
constexpr PixelFormat redGreenBlue{.code = 32, .kind = PixelKind::colors};
constexpr PixelArea colors{&redGreenBlue};

bool isVideo(const PixelArea& area) { return area.format->kind == PixelKind::video; }
bool hasDeepVideo(const PixelArea& area) { return isVideo(area) && area.format->isDeep(); }

// How much of the brightness of video is red, and how much blue.
struct Shares {
  float red, blue;
  // Green is what remains, so the three shares add up to 1 and white keeps full brightness.
  constexpr float green() const { return 1 - red - blue; }
};
Shares sharesOf(const PixelArea& area) {
  return area.is709 ? Shares{0.2126F, 0.0722F} : Shares{0.299F, 0.114F};
}

// Half is added before the fraction is cut off, which rounds to nearest. The limits are needed
// because video can hold colours that red, green and blue can't.
__attribute__((always_inline)) inline std::uint16_t limited(float value) {
  const float raised = value + 0.5F;
  const int number = static_cast<int>(raised);
  return static_cast<std::uint16_t>(number < 0 ? 0 : number > 0xFFFF ? 0xFFFF : number);
}

// Between video and red, green and blue, or from one matrix of video to the other. What is brighter than white
// stays so in video.
template <bool fromVideo, bool toVideo>
__attribute__((always_inline)) inline void changeColors(Shares from, Shares to, int count,
                                                        std::uint16_t* __restrict first,
                                                        std::uint16_t* __restrict second,
                                                        std::uint16_t* __restrict third) {
  // The limits of 8-bit video times 256: brightness from 4096 to 60160, and colours around 32768.
  // A brightness of 60160 thus becomes 65535.
  constexpr float black = 16 * 256, white = 235 * 256, middle = 128 * 256, range = 224 * 256;
  constexpr float brightness = highestDeep / (white - black), darkness = (white - black) / highestDeep;
  const float toRed = 2 * (1 - from.red) * highestDeep / range,
              toBlue = 2 * (1 - from.blue) * highestDeep / range;
  // Green isn't stored in video. It follows from the brightness once the shares of red and blue
  // are taken out, hence their ratios to the share of green.
  const float redInGreen = from.red / from.green(), blueInGreen = from.blue / from.green();
  const float ofRed = range / highestDeep / (2 * (1 - to.red)),
              ofBlue = range / highestDeep / (2 * (1 - to.blue));
  for (int i = 0; i < count; ++i) {
    float red = first[i], green = second[i], blue = third[i];
    // With both steps on, the colours in between stay floating point and are not limited, so those
    // outside the range of red, green and blue survive a change of matrix.
    if (fromVideo) {
      const float luma = (red - black) * brightness, cb = (green - middle) * toBlue,
                  cr = (blue - middle) * toRed;
      red = luma + cr;
      green = luma - redInGreen * cr - blueInGreen * cb;
      blue = luma + cb;
    }
    if (toVideo) {
      const float luma = to.red * red + to.green() * green + to.blue * blue;
      // The order matters: blue is read here before the next line overwrites it, and red is read
      // there before it becomes the brightness.
      green = middle + (blue - luma) * ofBlue;
      blue = middle + (red - luma) * ofRed;
      red = black + luma * darkness;
    }
    first[i] = limited(red);
    second[i] = limited(green);
    third[i] = limited(blue);
  }
}

FAST_LOOP void videoToColors(Shares from, int count, std::uint16_t* __restrict a, std::uint16_t* __restrict b,
                             std::uint16_t* __restrict c) {
  changeColors<true, false>(from, from, count, a, b, c);
}
FAST_LOOP void colorsToVideo(Shares to, int count, std::uint16_t* __restrict a, std::uint16_t* __restrict b,
                             std::uint16_t* __restrict c) {
  changeColors<false, true>(to, to, count, a, b, c);
}
FAST_LOOP void videoToVideo(Shares from, Shares to, int count, std::uint16_t* __restrict a,
                            std::uint16_t* __restrict b, std::uint16_t* __restrict c) {
  changeColors<true, true>(from, to, count, a, b, c);
}

}  // namespace

// The matrix counts only when both areas are video; otherwise a difference in it is ignored.
bool areOfOneKind(const PixelArea& from, const PixelArea& to) {
  return isVideo(from) == isVideo(to) && (!isVideo(from) || from.is709 == to.is709);
}

void DeepPixels::copyPixels(const DeepPixels& from, int first, int to, int count) {
  for (std::size_t part = 0; part < parts.size(); ++part) {
    std::copy_n(&from.parts[part][static_cast<std::size_t>(first)], count,
                &parts[part][static_cast<std::size_t>(to)]);
  }
}

// Alpha stays as it is. Greys are spread to three colours before the matrix step and made from
// three colours after it, so greys and video can be converted into each other in one call.
void DeepPixels::change(const PixelArea& from, const PixelArea& to, int count) {
  auto& [alpha, red, green, blue] = parts;
  const bool wasGrey = from.format->kind == PixelKind::greys, isGrey = to.format->kind == PixelKind::greys;
  if (wasGrey) green = blue = red;
  if (isVideo(from) && isVideo(to)) {
    if (from.is709 != to.is709)
      videoToVideo(sharesOf(from), sharesOf(to), count, red.data(), green.data(), blue.data());
  } else if (isVideo(from)) {
    videoToColors(sharesOf(from), count, red.data(), green.data(), blue.data());
  } else if (isVideo(to)) {
    colorsToVideo(sharesOf(to), count, red.data(), green.data(), blue.data());
  }
  // What was grey and stays grey is already in place.
  if (wasGrey || !isGrey) return;
  for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i)
    red[i] = greyOf(red[i], green[i], blue[i]);
}

void DeepPixels::toARGB(const PixelArea& area, int count, std::uint8_t* argb) {
  const auto pixels = static_cast<std::size_t>(count);
  // The parts stay unchanged on this way, while the other one converts them in place. On both,
  // count must not exceed most.
  if (isVideo(area) && !hasDeepVideo(area)) {
    std::uint8_t video[3][most];
    for (std::size_t part = 0; part < 3; ++part) narrowVideo(parts[part + 1].data(), pixels, video[part]);
    joinPlanes(video[0], video[1], video[2], pixels, area.is709, argb);
    // joinPlanes makes each pixel opaque, so the alpha has to be written after it.
    for (std::size_t i = 0; i < pixels; ++i) argb[4 * i] = nearestByte(parts[0][i]);
  } else {
    change(area, colors, count);
    packBytes(parts[0].data(), parts[1].data(), parts[2].data(), parts[3].data(), pixels,
              reinterpret_cast<LooseWord*>(argb));
  }
}

void DeepPixels::fromARGB(const PixelArea& area, int count, const std::uint8_t* argb) {
  const auto pixels = static_cast<std::size_t>(count);
  // Done for video of 8 bits too, because its alpha comes from here; the other three parts are
  // overwritten below.
  unpackBytes(reinterpret_cast<const LooseWord*>(argb), pixels, parts[0].data(), parts[1].data(),
              parts[2].data(), parts[3].data());
  if (!isVideo(area) || hasDeepVideo(area)) return change(colors, area, count);
  std::uint8_t video[3][most];
  splitIntoPlanes(argb, pixels, area.is709, video[0], video[1], video[2]);
  for (std::size_t part = 0; part < 3; ++part) {
    // The counterpart of narrowVideo: 235 becomes 60160 and narrows to 235 again.
    for (std::size_t i = 0; i < pixels; ++i)
      parts[part + 1][i] = static_cast<std::uint16_t>(video[part][i] << 8);
  }
}
