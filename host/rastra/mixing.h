// What all of Rastra does with samples.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "host/rastra.h"
#include "host/rastra/taps.h"
#include "host/rastra/weighing.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

// Holds the steps shared by the Rastra operations: finding rows, checking buffers and parts,
// mixing two samples, and weighing several. The `between` functions take a share in 256ths and
// round to the nearest. weighRow makes a whole row from Taps: it hands runs of results to
// weighPixels or weighSamples and does the others one by one, with weighAtEdge where the samples
// reach beyond the row and with weigh elsewhere. Callers check their buffers first, as the row
// functions test nothing.
inline const std::uint8_t* rowOf(const RastraBuffer& buffer, std::size_t row) {
  return static_cast<const std::uint8_t*>(buffer.data) + row * buffer.rowBytes;
}
inline std::uint8_t* changedRow(const RastraBuffer& buffer, std::size_t row) {
  return static_cast<std::uint8_t*>(buffer.data) + row * buffer.rowBytes;
}
// Sides of 0 are refused here, so callers may count on length - 1 not wrapping round.
inline bool hasPixels(const RastraBuffer* buffer) {
  return buffer && buffer->data && buffer->width != 0 && buffer->height != 0;
}
// Whether the part lies in the source when that has this size.
inline bool hasPart(const RastraBuffer* source, std::uint32_t width, std::uint32_t height, std::uint32_t left,
                    std::uint32_t top, const RastraBuffer* part) {
  // The part's size is compared before it is subtracted, so the unsigned differences cannot wrap:
  // with width 100 and a part of 30, left may be up to 70.
  return hasPixels(source) && hasPixels(part) && part->width <= width && left <= width - part->width &&
         part->height <= height && top <= height - part->height;
}

// --- Between two samples. The share of the second one is a number of 256ths.

// Four channels at once: two of them lie in each half of the sums, and none reaches the next.
inline std::uint32_t between(std::uint32_t a, std::uint32_t b, std::uint32_t share) {
  constexpr std::uint32_t even = 0x00FF00FF, half = 0x00800080;
  const std::uint32_t other = 256 - share;
  // A channel comes to at most 255 * 256 + 128 = 65408, so it stays within its 16 bits. With 10,
  // 20 and share 64 it is 1920 + 1280 + 128 = 3328, which gives 13.
  const std::uint32_t low = (a & even) * other + (b & even) * share + half;
  const std::uint32_t high = (a >> 8 & even) * other + (b >> 8 & even) * share + half;
  // The results lie in the upper byte of each half. Those of `high` are already in their final
  // place, so they are masked but not shifted.
  return (low >> 8 & even) | (high & ~even);
}
// The same for channels of 16 bits, the higher byte first in memory.
inline std::uint64_t between(std::uint64_t a, std::uint64_t b, std::uint32_t share) {
  constexpr std::uint64_t even = 0x0000FFFF0000FFFF, half = 0x0000008000000080, high = 0xFF00FF00FF00FF00;
  const auto turned = [](std::uint64_t sample) {
    return std::endian::native == std::endian::big ? sample : (sample & high) >> 8 | (sample << 8 & high);
  };
  // The sums need true numbers, so on little-endian processors the two bytes of each channel
  // change places here and again in the result.
  a = turned(a);
  b = turned(b);
  const std::uint64_t other = 256 - share;
  const std::uint64_t low = (a & even) * other + (b & even) * share + half;
  const std::uint64_t upper = (a >> 16 & even) * other + (b >> 16 & even) * share + half;
  return turned((low >> 8 & even) | (upper >> 8 & even) << 16);
}
inline std::uint8_t between(std::uint8_t a, std::uint8_t b, std::uint32_t share) {
  return static_cast<std::uint8_t>((a * (256 - share) + b * share + 128) >> 8);
}

// --- The mean of several samples

inline constexpr std::int32_t halfWeight = 1 << (weightBits - 1);
// Weights that add up to 16384 leave an even area as it is: 200 * 16384 + 8192, shifted by 14, is
// 200.
inline std::uint8_t rounded(std::int32_t sum) {
  return static_cast<std::uint8_t>(std::clamp((sum + halfWeight) >> weightBits, 0, 255));
}

// A sample of the result from `width` samples that lie next to each other.
template <int channels>
inline void weigh(const std::uint8_t* samples, const std::int16_t* weights, int width, std::uint8_t* to) {
  std::int32_t sums[channels] = {};
  for (int k = 0; k < width; ++k) {
    for (int c = 0; c < channels; ++c) sums[c] += samples[k * channels + c] * weights[k];
  }
  for (int c = 0; c < channels; ++c) to[c] = rounded(sums[c]);
}

#ifdef __SSE2__
// All channels of two samples at a time.
template <>
inline void weigh<4>(const std::uint8_t* samples, const std::int16_t* weights, int width, std::uint8_t* to) {
  // Exactly four bytes are read, so the last pixel of a row does not lead to a read behind it.
  const auto sample = [&](int k) {
    std::int32_t bytes;
    std::memcpy(&bytes, samples + 4 * k, sizeof bytes);
    return _mm_cvtsi32_si128(bytes);
  };
  const __m128i zero = _mm_setzero_si128();
  // Starting with halfWeight puts the rounding into the sums.
  __m128i sums = _mm_set1_epi32(halfWeight);
  for (int k = 0; k < width; k += 2) {
    const bool isPair = k + 1 < width;
    const __m128i both = _mm_unpacklo_epi8(sample(k), isPair ? sample(k + 1) : zero);
    const int second = isPair ? weights[k + 1] : 0;
    // The lower half holds the weight of sample k, the upper half that of k + 1. _mm_madd_epi16
    // then adds both products for each channel: 100 and 200 with 12288 and 4096 give 2048000,
    // which is 125 after the shift. For an odd width the last partner is 0.
    const __m128i factors = _mm_set1_epi32(second * 0x10000 + weights[k]);
    sums = _mm_add_epi32(sums, _mm_madd_epi16(_mm_unpacklo_epi8(both, zero), factors));
  }
  // Both packing steps saturate, which limits the channels to 0 to 255 as `rounded` does.
  const __m128i words = _mm_packs_epi32(_mm_srai_epi32(sums, weightBits), zero);
  const std::int32_t bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, zero));
  std::memcpy(to, &bytes, sizeof bytes);
}
#endif

// `background`: NULL to go on with the edge.
template <int channels>
void weighAtEdge(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
                 const std::uint8_t* background, std::uint8_t* to) {
  std::int32_t sums[channels] = {};
  for (int k = 0; k < taps.width(); ++k) {
    const std::ptrdiff_t at = taps.start(i) + k;
    // Only samples outside take the background, so a result at the edge is a mixture. With start
    // -1 and width 2, the first weight goes to the background, or to sample 0 without one, and the
    // second to sample 0.
    const bool isOutside = at < 0 || at >= length;
    const std::uint8_t* const sample = isOutside && background
                                           ? background
                                           : from + std::clamp<std::ptrdiff_t>(at, 0, length - 1) * channels;
    for (int c = 0; c < channels; ++c) sums[c] += sample[c] * taps.weights(i)[k];
  }
  for (int c = 0; c < channels; ++c) to[c] = rounded(sums[c]);
}

template <int channels>
void weighRow(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t count,
              const std::uint8_t* background, std::uint8_t* to) {
  const int width = taps.width();
  for (std::size_t i = 0; i < count; ++i) {
    // Starts do not decrease, so once one is at least 0 no later result reaches before the row.
    // The loop goes on from the index that comes back, whose result is then made below.
    if (taps.start(i) >= 0)
      i = (channels == 4 ? weighPixels : weighSamples)(from, length, taps, i, count, to);
    // Without this, taps.start would be asked for a result behind the last one.
    if (i == count) break;
    const std::ptrdiff_t start = taps.start(i);
    if (start < 0 || start + width > length) {
      weighAtEdge<channels>(from, length, taps, i, background, to + i * channels);
    } else {
      weigh<channels>(from + start * channels, taps.weights(i), width, to + i * channels);
    }
  }
}
