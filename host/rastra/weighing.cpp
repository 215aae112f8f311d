/*
 * Multiplies byte samples by 16-bit weights, adds them up in 32-bit sums and brings the sums back
 * to bytes, either across several rows or along one row as a Taps table tells. Where the build has
 * the fast form and the processor has AVX2, the vector loops go first and answer the first index
 * they did not do. weighRows then finishes the rest itself, in blocks whose sums fit a small
 * array. weighPixels and weighSamples leave the rest to their caller, which must go on from the
 * index they return; without AVX2 that is the index it passed in.
 */
#include "host/rastra/weighing.h"

#include <array>

#include "host/fast_loop.h"
#include "host/rastra/mixing.h"

#if defined(__x86_64__) && !defined(__clang__)
#include <immintrin.h>
#define HAS_FAST_FORM
#endif

namespace {

// Short enough to stay near the processor.
using Sums = std::array<std::int32_t, 512>;

// Bytes may alias anything, so without __restrict the compiler would have to allow for each write
// to sums changing row. The two must therefore never overlap.
FAST_LOOP void addSamples(const std::uint8_t* __restrict row, std::int32_t weight, std::size_t length,
                          std::int32_t* __restrict sums) {
  for (std::size_t i = 0; i < length; ++i) sums[i] += row[i] * weight;
}
FAST_LOOP void roundSums(const std::int32_t* __restrict sums, std::size_t length,
                         std::uint8_t* __restrict row) {
  for (std::size_t i = 0; i < length; ++i) row[i] = rounded(sums[i]);
}

#ifdef HAS_FAST_FORM

#define FOR_AVX2 __attribute__((target("avx2")))

template <typename Word>
inline Word wordAt(const void* from) {
  // Copied rather than read through a cast pointer, because the samples and weights that are read
  // this way need not be aligned for Word.
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

// Sixteen bits of each sample, and of its weight, beside those of another one.
FOR_AVX2 inline __m256i weighPairs(__m256i samples, __m256i weights, __m256i sums) {
  // Each 32-bit lane gains s0 * w0 + s1 * w1. The samples were widened with zeros, so they stay
  // between 0 and 255 although the multiplication is a signed one.
  return _mm256_add_epi32(sums, _mm256_madd_epi16(samples, weights));
}

FOR_AVX2 inline __m256i toWords(__m256i low, __m256i high) {
  // The arithmetic shift keeps the sign, and packing saturates instead of wrapping. With the
  // unsigned packing that callers do next, a result below 0 ends as 0 and one above 255 as 255.
  return _mm256_packs_epi32(_mm256_srai_epi32(low, weightBits), _mm256_srai_epi32(high, weightBits));
}
FOR_AVX2 inline __m256i load(const std::uint8_t* from) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
}

// Answers how many samples are done.
FOR_AVX2 std::size_t weighRowsQuickly(std::span<const std::uint8_t* const> rows, const std::int16_t* weights,
                                      std::size_t length, std::uint8_t* to) {
  // The sums start from halfWeight, so the rounding term is already in them when toWords shifts.
  const __m256i zero = _mm256_setzero_si256(), half = _mm256_set1_epi32(halfWeight);
  constexpr std::size_t step = sizeof zero;
  std::size_t i = 0;
  // Does whole blocks of 32 samples only. A length of 100 stops at 96 and leaves four samples to
  // the plain loop in weighRows.
  for (; i + step <= length; i += step) {
    __m256i a = half, b = half, c = half, d = half;
    // Row k + 1 and its weight are read without a check, so an odd number of rows would read past
    // both lists.
    for (std::size_t k = 0; k < rows.size(); k += 2) {
      const __m256i first = load(rows[k] + i), second = load(rows[k + 1] + i);
      // Two neighbouring weights fill each 32-bit lane, the one of row k in the lower half, where
      // the interleaving below puts that row's sample.
      const __m256i both = _mm256_set1_epi32(wordAt<std::int32_t>(weights + k));
      // Unpacking works within each 128-bit half, so a gets samples 0-3 and 16-19, b 4-7 and
      // 20-23, c 8-11 and 24-27, d the others. The packing at the end works by halves too and
      // restores the order, so no permutation is needed.
      const __m256i low = _mm256_unpacklo_epi8(first, second), high = _mm256_unpackhi_epi8(first, second);
      a = weighPairs(_mm256_unpacklo_epi8(low, zero), both, a);
      b = weighPairs(_mm256_unpackhi_epi8(low, zero), both, b);
      c = weighPairs(_mm256_unpacklo_epi8(high, zero), both, c);
      d = weighPairs(_mm256_unpackhi_epi8(high, zero), both, d);
    }
    const __m256i low = toWords(a, b), high = toWords(c, d);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + i), _mm256_packus_epi16(low, high));
  }
  return i;
}

// Two results at a time, from four samples of each.
FOR_AVX2 std::size_t weighPixelsQuickly(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps,
                                        std::size_t i, std::size_t count, std::uint8_t* to) {
  constexpr char no = -1;
  // Puts each channel of the first sample beside the same channel of the second: bytes 0 and 4, 1
  // and 5, and so on. An index with its high bit set gives a zero byte, which widens the samples
  // to 16 bits.
  const __m256i firstTwo =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(0, no, 4, no, 1, no, 5, no, 2, no, 6, no, 3, no, 7, no));
  const __m256i lastTwo = _mm256_broadcastsi128_si256(
      _mm_setr_epi8(8, no, 12, no, 9, no, 13, no, 10, no, 14, no, 11, no, 15, no));
  const int width = taps.storedWidth();
  // Only the later of the two results is held against the end of the row. This covers the loads as
  // long as starts do not decrease and the width is a multiple of four. With width 4 and length
  // 10, a start of 7 ends the loop, since 11 is past the end.
  for (; i + 2 <= count && taps.start(i + 1) + width <= length; i += 2) {
    const std::uint8_t *const one = from + 4 * taps.start(i), *const other = from + 4 * taps.start(i + 1);
    const std::int16_t *const weights = taps.weights(i), *const others = taps.weights(i + 1);
    __m256i sums = _mm256_set1_epi32(halfWeight);
    for (int k = 0; k < width; k += 4) {
      const __m256i samples =
          _mm256_set_m128i(_mm_loadu_si128(reinterpret_cast<const __m128i*>(other + 4 * k)),
                           _mm_loadu_si128(reinterpret_cast<const __m128i*>(one + 4 * k)));
      const __m256i four = _mm256_set_m128i(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(others + k)),
                                            _mm_loadl_epi64(reinterpret_cast<const __m128i*>(weights + k)));
      // 0x00 repeats the weights k and k + 1 across each half, 0x55 the weights k + 2 and k + 3,
      // so that all four channels meet the same pair.
      sums = weighPairs(_mm256_shuffle_epi8(samples, firstTwo), _mm256_shuffle_epi32(four, 0x00), sums);
      sums = weighPairs(_mm256_shuffle_epi8(samples, lastTwo), _mm256_shuffle_epi32(four, 0x55), sums);
    }
    const __m256i words = toWords(sums, sums);
    const __m256i bytes = _mm256_packus_epi16(words, words);
    // Each half held four sums, one for each channel, so its lowest 32 bits are now one whole
    // pixel.
    const std::int32_t results[] = {_mm_cvtsi128_si32(_mm256_castsi256_si128(bytes)),
                                    _mm_cvtsi128_si32(_mm256_extracti128_si256(bytes, 1))};
    std::memcpy(to + 4 * i, results, sizeof results);
  }
  return i;
}

// Four results at a time, from four samples of each.
FOR_AVX2 std::size_t weighSamplesQuickly(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps,
                                         std::size_t i, std::size_t count, std::uint8_t* to) {
  const int width = taps.storedWidth();
  for (; i + 4 <= count && taps.start(i + 3) + width <= length; i += 4) {
    __m256i sums = _mm256_setzero_si256();  // two for each result
    for (int k = 0; k < width; k += 4) {
      const auto samples = [&](std::size_t n) { return wordAt<std::int32_t>(from + taps.start(i + n) + k); };
      const auto weights = [&](std::size_t n) { return wordAt<std::int64_t>(taps.weights(i + n) + k); };
      // Not by way of memory, which would take longer than all the rest.
      const __m128i all = _mm_setr_epi32(samples(0), samples(1), samples(2), samples(3));
      // Each result has four samples and four weights in 64 bits, which the multiplication turns
      // into two partial sums.
      sums = weighPairs(_mm256_cvtepu8_epi16(all),
                        _mm256_setr_epi64x(weights(0), weights(1), weights(2), weights(3)), sums);
    }
    // halfWeight goes in after the two partial sums are joined; started in both of them, it would
    // count twice.
    sums = _mm256_add_epi32(_mm256_hadd_epi32(sums, sums), _mm256_set1_epi32(halfWeight));
    const __m256i words = toWords(sums, sums), bytes = _mm256_packus_epi16(words, words);
    // Two results lie in each half.
    const int first = _mm_cvtsi128_si32(_mm256_castsi256_si128(bytes)),
              second = _mm_cvtsi128_si32(_mm256_extracti128_si256(bytes, 1));
    // Packing a vector with itself repeats the two bytes, so one copy is kept from each half.
    // Halves of 0x02010201 and 0x04030403 give 0x04030201, which lies in memory as 1, 2, 3, 4.
    const std::int32_t results =
        (first & 0xFFFF) | static_cast<std::int32_t>(static_cast<std::uint32_t>(second) << 16);
    std::memcpy(to + i, &results, sizeof results);
  }
  return i;
}

#endif

}  // namespace

void weighRows(std::span<const std::uint8_t* const> rows, const std::int16_t* weights, std::size_t length,
               std::uint8_t* to) {
  std::size_t done = 0;
#ifdef HAS_FAST_FORM
  if (__builtin_cpu_supports("avx2")) done = weighRowsQuickly(rows, weights, length, to);
#endif
  Sums sums;
  for (std::size_t part; done < length; done += part) {
    // Sums is not initialized as a whole; only the part in use is cleared. From 0, a length of
    // 1000 takes parts of 512 and 488.
    part = std::min(length - done, sums.size());
    std::fill_n(sums.begin(), part, 0);
    for (std::size_t k = 0; k < rows.size(); ++k) {
      // Skipped because it would add nothing. The fast form loads such a row all the same, so its
      // pointer must be good even when its weight is zero.
      if (weights[k] != 0) addSamples(rows[k] + done, weights[k], part, sums.data());
    }
    roundSums(sums.data(), part, to + done);
  }
}

#ifdef HAS_FAST_FORM

std::size_t weighPixels(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
                        std::size_t count, std::uint8_t* to) {
  return __builtin_cpu_supports("avx2") ? weighPixelsQuickly(from, length, taps, i, count, to) : i;
}
std::size_t weighSamples(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
                         std::size_t count, std::uint8_t* to) {
  return __builtin_cpu_supports("avx2") ? weighSamplesQuickly(from, length, taps, i, count, to) : i;
}

#else

std::size_t weighPixels(const std::uint8_t*, std::ptrdiff_t, const Taps&, std::size_t i, std::size_t,
                        std::uint8_t*) {
  return i;
}
std::size_t weighSamples(const std::uint8_t*, std::ptrdiff_t, const Taps&, std::size_t i, std::size_t,
                         std::uint8_t*) {
  return i;
}

#endif
