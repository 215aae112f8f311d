/*
 * Converts rows of pixels by way of 32-bit ARGB: readPixels brings a transfer format to it and
 * writePixels takes it back, so two calls link one format with another. Brightness and colours are
 * worked out in whole numbers of 1/32768, with one set of factors for each matrix. Pairs that
 * share their colours go through readPairs and writePairs; reading tries an AVX-512 or AVX2 loop
 * first and lets the plain loop finish. The functions for planes, for swapping bytes and for
 * changing the matrix stand beside this path.
 */
#include "imagesession/pixels/loops.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "host/fast_loop.h"

#if defined(__x86_64__) && !defined(__clang__)
#include <immintrin.h>
#define HAS_FAST_FORM
#endif

namespace {

// In units of 1/32768.
constexpr int brightness = 38155;  // 255/219
// Rows may begin anywhere.
using LooseWord = std::uint32_t __attribute__((aligned(1), may_alias));
using LooseLong = std::uint64_t __attribute__((aligned(1), may_alias));

// What a colour difference adds to a channel: rCr is the share of Cr in red. Cb and Cr must have
// 128 taken off first. Blue takes nothing from Cr, nor red from Cb.
struct ToRGB {
  int rCr, gCb, gCr, bCb;
};
constexpr ToRGB toRGB601{52299, -12836, -26638, 66101}, toRGB709{58745, -6987, -17461, 69219};

struct FromRGB {
  int kR, kG, kB, bR, bG, rG, rB;
};
// The weights for brightness add up to 28139, about 219/255 of 32768, so white gives 235 and not
// 255. Those of Cb and Cr, together with strongest, cancel out but for 2 and 4, so greys stay at
// 128.
constexpr FromRGB fromRGB601{8412, 16508, 3219, -4858, -9532, -12040, -2348};
constexpr FromRGB fromRGB709{5983, 20127, 2032, -3298, -11093, -13073, -1317};
constexpr int strongest = 14392;  // blue in Cb, red in Cr

constexpr int clamped(int value) { return std::min(std::max(value, 0), 255); }
// Keeps the lower eight bits and does not clamp, so the value must already lie in 0 to 255.
std::uint8_t byte(int value) { return static_cast<std::uint8_t>(value); }

// A word whose bytes are these in memory.
constexpr std::uint32_t word(int a, int b, int c, int d) {
  const auto u = [](int value) { return static_cast<std::uint32_t>(value); };
  return std::endian::native == std::endian::little ? u(a) | u(b) << 8 | u(c) << 16 | u(d) << 24
                                                    : u(d) | u(c) << 8 | u(b) << 16 | u(a) << 24;
}
constexpr int byteOf(std::uint32_t word, int index) {
  return word >> (std::endian::native == std::endian::little ? index * 8 : 24 - index * 8) & 0xFF;
}

// The caller passes y already times brightness, and the shift drops the fraction without rounding.
// White still arrives: 219 * 38155 >> 15 is 255, where a factor of 38154 would give 254.
inline std::uint32_t argbOf(int y, int r, int g, int b) {
  return word(255, clamped((y + r) >> 15), clamped((y + g) >> 15), clamped((y + b) >> 15));
}

FAST_LOOP void pairsToARGB(const LooseWord* __restrict pairs, std::size_t count, int y, int cb, ToRGB to,
                           LooseLong* __restrict argb) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pair = pairs[i];
    // Cr lies two bytes after Cb in both layouts, as the second brightness does after the first.
    // The colours are multiplied once for both pixels.
    const int blue = byteOf(pair, cb) - 128, red = byteOf(pair, cb + 2) - 128;
    const int r = to.rCr * red, g = to.gCb * blue + to.gCr * red, b = to.bCb * blue;
    const std::uint64_t first = argbOf((byteOf(pair, y) - 16) * brightness, r, g, b);
    const std::uint64_t second = argbOf((byteOf(pair, y + 2) - 16) * brightness, r, g, b);
    argb[i] = std::endian::native == std::endian::little ? first | second << 32 : first << 32 | second;
  }
}

#ifdef HAS_FAST_FORM

#pragma GCC push_options
#pragma GCC target("avx2")
namespace avx2 {

// The struct for AVX-512 further down has the same names, so that the one included loop compiles
// against either. A change to one needs its counterpart in the other.
struct Wide {
  __m256i v;

  // The mask keeps the sign bits of a negative first word from overwriting the second.
  static Wide twoWords(int first, int second) {
    return {_mm256_set1_epi32(static_cast<int>(static_cast<std::uint32_t>(second) << 16 | (first & 0xFFFF)))};
  }
  // With the quarters in the order in which storePixels puts them next to each other.
  static Wide load(const std::uint8_t* from) {
    return {_mm256_permute4x64_epi64(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)), 0xD8)};
  }
  Wide upperBytes() const { return {_mm256_srli_epi16(v, 8)}; }
  // Doubles the even words, 0 0 2 2 4 4 6 6 in each 128-bit lane, as secondWords does the odd
  // ones. A value that a pair holds once thus stands at both of its pixels.
  Wide firstWords() const { return shuffled(0x0504050401000100, 0x0D0C0D0C09080908); }
  Wide secondWords() const { return shuffled(0x0706070603020302, 0x0F0E0F0E0B0A0B0A); }
  Wide products(Wide factors) const { return {_mm256_madd_epi16(v, factors.v)}; }

 private:
  Wide shuffled(long long low, long long high) const {
    return {_mm256_shuffle_epi8(v, _mm256_set_epi64x(high, low, high, low))};
  }
};
inline Wide operator&(Wide a, Wide b) { return {_mm256_and_si256(a.v, b.v)}; }
inline Wide operator+(Wide a, Wide b) { return {_mm256_add_epi16(a.v, b.v)}; }
inline Wide operator-(Wide a, Wide b) { return {_mm256_sub_epi16(a.v, b.v)}; }
inline Wide sum(Wide a, Wide b) { return {_mm256_add_epi32(a.v, b.v)}; }
inline Wide mixed(Wide first, Wide second) { return {_mm256_blend_epi16(first.v, second.v, 0xAA)}; }
// Joins the upper halves of two sets of 32-bit numbers, which divides them by 65536: those of
// first move down to the even words, those of second already lie in the odd ones.
inline Wide upperWords(Wide first, Wide second) { return mixed({_mm256_srli_epi32(first.v, 16)}, second); }
// Packing saturates to 0 to 255, which does the work of clamped. Packing and unpacking stay within
// 128-bit lanes, so with the quarters in the order 0 2 1 3 from load, the lower halves of the
// lanes hold pixels 0 to 7 and the upper ones 8 to 15. In plain order the two stores would mix
// them.
inline void storePixels(Wide a, Wide r, Wide g, Wide b, std::uint8_t* to) {
  const __m256i ag = _mm256_packus_epi16(a.v, g.v), rb = _mm256_packus_epi16(r.v, b.v);
  const __m256i ar = _mm256_unpacklo_epi8(ag, rb), gb = _mm256_unpackhi_epi8(ag, rb);
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm256_unpacklo_epi16(ar, gb));
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + 32), _mm256_unpackhi_epi16(ar, gb));
}
#include "imagesession/pixels/pairs_to_argb.inc"

}  // namespace avx2
#pragma GCC pop_options

// GCC 12 warns of its own headers.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC push_options
#pragma GCC target("avx512bw")
namespace avx512 {

struct Wide {
  __m512i v;

  static Wide twoWords(int first, int second) {
    return {_mm512_set1_epi32(static_cast<int>(static_cast<std::uint32_t>(second) << 16 | (first & 0xFFFF)))};
  }
  static Wide load(const std::uint8_t* from) {
    // Eighths in the order 0 4 1 5 2 6 3 7 put the first sixteen pixels in the lower halves of the
    // four lanes, which storePixels writes first.
    return {_mm512_permutexvar_epi64(_mm512_setr_epi64(0, 4, 1, 5, 2, 6, 3, 7), _mm512_loadu_si512(from))};
  }
  Wide upperBytes() const { return {_mm512_srli_epi16(v, 8)}; }
  Wide firstWords() const { return shuffled(0x0504050401000100, 0x0D0C0D0C09080908); }
  Wide secondWords() const { return shuffled(0x0706070603020302, 0x0F0E0F0E0B0A0B0A); }
  Wide products(Wide factors) const { return {_mm512_madd_epi16(v, factors.v)}; }

 private:
  Wide shuffled(long long low, long long high) const {
    return {_mm512_shuffle_epi8(v, _mm512_set4_epi64(high, low, high, low))};
  }
};
inline Wide operator&(Wide a, Wide b) { return {_mm512_and_si512(a.v, b.v)}; }
inline Wide operator+(Wide a, Wide b) { return {_mm512_add_epi16(a.v, b.v)}; }
inline Wide operator-(Wide a, Wide b) { return {_mm512_sub_epi16(a.v, b.v)}; }
inline Wide sum(Wide a, Wide b) { return {_mm512_add_epi32(a.v, b.v)}; }
inline Wide mixed(Wide first, Wide second) {
  return {_mm512_mask_blend_epi16(0xAAAAAAAA, first.v, second.v)};
}
inline Wide upperWords(Wide first, Wide second) { return mixed({_mm512_srli_epi32(first.v, 16)}, second); }
inline void storePixels(Wide a, Wide r, Wide g, Wide b, std::uint8_t* to) {
  const __m512i ag = _mm512_packus_epi16(a.v, g.v), rb = _mm512_packus_epi16(r.v, b.v);
  const __m512i ar = _mm512_unpacklo_epi8(ag, rb), gb = _mm512_unpackhi_epi8(ag, rb);
  _mm512_storeu_si512(to, _mm512_unpacklo_epi16(ar, gb));
  _mm512_storeu_si512(to + 64, _mm512_unpackhi_epi16(ar, gb));
}
#include "imagesession/pixels/pairs_to_argb.inc"

}  // namespace avx512
#pragma GCC pop_options
#pragma GCC diagnostic pop

#endif

struct Triple {
  int y, cb, cr;
};
// 0x84000 is 16.5 and 0x404000 is 128.5 in units of 1/32768: the offset of the range and a half
// for rounding. The results stay within 16 to 235 and 16 to 240, so callers need no clamping.
Triple ofRGB(const std::uint8_t* argb, const FromRGB& from) {
  const int r = argb[1], g = argb[2], b = argb[3];
  return {(from.kR * r + from.kG * g + from.kB * b + 0x84000) >> 15,
          (from.bR * r + from.bG * g + strongest * b + 0x404000) >> 15,
          (strongest * r + from.rG * g + from.rB * b + 0x404000) >> 15};
}

FAST_LOOP void argbToPairs(const std::uint8_t* __restrict argb, std::size_t count, int y, int cb,
                           FromRGB from, std::uint8_t* __restrict pairs) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint8_t *a = argb + 8 * i, *b = a + 4;
    const int r = a[1] + b[1], g = a[2] + b[2], blue = a[3] + b[3];
    std::uint8_t* const pair = pairs + 4 * i;
    pair[y] = byte((from.kR * a[1] + from.kG * a[2] + from.kB * a[3] + 0x84000) >> 15);
    pair[y + 2] = byte((from.kR * b[1] + from.kG * b[2] + from.kB * b[3] + 0x84000) >> 15);
    // The colours come from the sum of both pixels, and shifting by 16 instead of 15 halves it in
    // the same step, so rounding happens once. 0x808000 is 128.5 in these units.
    pair[cb] = byte((from.bR * r + from.bG * g + strongest * blue + 0x808000) >> 16);
    pair[cb + 2] = byte((strongest * r + from.rG * g + from.rB * blue + 0x808000) >> 16);
  }
}

int placeOfY(OSType format) { return format == 'yuvs' ? 0 : 1; }
int placeOfCb(OSType format) { return format == 'yuvs' ? 1 : 0; }

void readPairs(OSType format, const std::uint8_t* row, std::size_t count, bool is709, std::uint8_t* argb) {
  const ToRGB& to = is709 ? toRGB709 : toRGB601;
  const int y = placeOfY(format), cb = placeOfCb(format);
  const auto* const pairs = reinterpret_cast<const LooseWord*>(row);
  auto* const pixels = reinterpret_cast<LooseLong*>(argb);
  std::size_t done = 0;
#ifdef HAS_FAST_FORM
  // Chosen at the first call and kept, the widest form first. It answers how many pairs are done;
  // the plain loop goes on from there, or does all of them when there is no fast form.
  static const auto fastForm = __builtin_cpu_supports("avx512bw") ? avx512::pairsToARGB
                               : __builtin_cpu_supports("avx2")   ? avx2::pairsToARGB
                                                                  : nullptr;
  if (fastForm) done = fastForm(row, count / 2, y == 0, to, argb);
#endif
  pairsToARGB(pairs + done, count / 2 - done, y, cb, to, pixels + done);
  if (count % 2 == 0) return;
  // An odd last pixel still has a whole pair in the row. It is unpacked aside and only its first
  // half copied, as argb may end right after that pixel.
  std::uint32_t last;
  std::uint64_t both;
  std::memcpy(&last, row + count / 2 * 4, sizeof last);
  pairsToARGB(&last, 1, y, cb, to, &both);
  std::memcpy(argb + count / 2 * 8, &both, 4);
}

void writePairs(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row) {
  const FromRGB& from = is709 ? fromRGB709 : fromRGB601;
  const int y = placeOfY(format), cb = placeOfCb(format);
  argbToPairs(argb, count / 2, y, cb, from, row);
  if (count % 2 == 0) return;
  // The last pixel stands in for its missing neighbour, so both brightnesses are alike and the
  // colours are its own, and nothing behind the row is read.
  std::uint8_t twice[8];
  std::memcpy(twice, argb + count / 2 * 8, 4);
  std::memcpy(twice + 4, twice, 4);
  argbToPairs(twice, 1, y, cb, from, row + count / 2 * 4);
}

}  // namespace

bool isTransferFormat(OSType format) {
  return std::find(std::begin(transferFormats), std::end(transferFormats), format) !=
         std::end(transferFormats);
}
bool isPairFormat(OSType format) { return format == '2vuy' || format == 'yuvs'; }

std::size_t bytesOfPixels(OSType format, std::size_t count) {
  if (format == 'b64a') return count * 8;
  return isPairFormat(format) || format == 'a2vy' ? (count + 1) / 2 * 4 : count * 4;
}

void readPixels(OSType format, const std::uint8_t* row, const std::uint8_t* alpha, std::size_t count,
                bool is709, std::uint8_t* argb) {
  switch (format) {
    case 'BGRA':
      for (std::size_t i = 0; i < count * 4; i += 4) {
        for (std::size_t k = 0; k < 4; ++k) argb[i + k] = row[i + 3 - k];
      }
      return;
    case 'b64a':
      for (std::size_t i = 0; i < count * 4; ++i) argb[i] = row[2 * i];
      return;
    case '2vuy':
    case 'yuvs':
      return readPairs(format, row, count, is709, argb);
    case 'a2vy':
      readPairs(format, row, count, is709, argb);
      // Must follow readPairs, which sets alpha to 255.
      for (std::size_t i = 0; i < count; ++i) argb[4 * i] = alpha[i];
      return;
    case 'r408':
    case 'v408': {
      const ToRGB& to = is709 ? toRGB709 : toRGB601;
      const bool isVideo = format == 'v408';
      for (std::size_t i = 0; i < count * 4; i += 4) {
        const std::uint8_t* const p = row + i;
        const int y = (p[1] - (isVideo ? 16 : 0)) * brightness, cb = p[isVideo ? 0 : 2] - 128,
                  cr = p[isVideo ? 2 : 3] - 128;
        const std::uint32_t pixel = argbOf(y, to.rCr * cr, to.gCb * cb + to.gCr * cr, to.bCb * cb);
        std::memcpy(argb + i, &pixel, sizeof pixel);
        // Comes after the copy, whose pixel has alpha 255. For 'v408' a stored 126 gives (110 *
        // 255 + 109) / 219 = 128, and values outside 16 to 235 are clamped.
        argb[i] = isVideo ? byte(clamped(((p[3] - 16) * 255 + 109) / 219)) : p[0];
      }
      return;
    }
    default:
      std::memcpy(argb, row, count * 4);
  }
}

void writePixels(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row,
                 std::uint8_t* alpha) {
  switch (format) {
    case 'BGRA':
      // Reversing four bytes is its own inverse, so reading serves for writing with the rows
      // exchanged.
      return readPixels('BGRA', argb, nullptr, count, is709, row);
    case 'b64a':
      // The byte fills both halves of the word, so 255 becomes 65535 and not 65280.
      for (std::size_t i = 0; i < count * 4; ++i) row[2 * i] = row[2 * i + 1] = argb[i];
      return;
    case '2vuy':
    case 'yuvs':
      return writePairs(format, argb, count, is709, row);
    case 'a2vy':
      writePairs(format, argb, count, is709, row);
      for (std::size_t i = 0; i < count; ++i) alpha[i] = argb[4 * i];
      return;
    case 'r408':
    case 'v408': {
      const FromRGB& from = is709 ? fromRGB709 : fromRGB601;
      for (std::size_t i = 0; i < count * 4; i += 4) {
        const Triple pixel = ofRGB(argb + i, from);
        const int a = argb[i];
        // Alpha 128 is stored as 16 + (128 * 219 + 127) / 255 = 126, which readPixels turns back
        // into 128. For 'r408' the 16 can come off, since ofRGB gives no brightness below it.
        const std::uint32_t stored = format == 'v408'
                                         ? word(pixel.cb, pixel.y, pixel.cr, 16 + (a * 219 + 127) / 255)
                                         : word(a, pixel.y - 16, pixel.cb, pixel.cr);
        std::memcpy(row + i, &stored, sizeof stored);
      }
      return;
    }
    default:
      std::memcpy(row, argb, count * 4);
  }
}

void joinPlanes(const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr, std::size_t count,
                bool is709, std::uint8_t* argb) {
  const ToRGB& to = is709 ? toRGB709 : toRGB601;
  for (std::size_t i = 0; i < count; ++i) {
    const int blue = cb[i] - 128, red = cr[i] - 128;
    const std::uint32_t pixel =
        argbOf((y[i] - 16) * brightness, to.rCr * red, to.gCb * blue + to.gCr * red, to.bCb * blue);
    std::memcpy(argb + 4 * i, &pixel, sizeof pixel);
  }
}

void splitIntoPlanes(const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* y,
                     std::uint8_t* cb, std::uint8_t* cr) {
  const FromRGB& from = is709 ? fromRGB709 : fromRGB601;
  for (std::size_t i = 0; i < count; ++i) {
    const Triple pixel = ofRGB(argb + 4 * i, from);
    y[i] = byte(pixel.y);
    cb[i] = byte(pixel.cb);
    cr[i] = byte(pixel.cr);
  }
}

void splitPairs(OSType format, const std::uint8_t* row, std::size_t count, std::uint8_t* y, std::uint8_t* cb,
                std::uint8_t* cr) {
  const int first = placeOfY(format), blue = placeOfCb(format);
  for (std::size_t i = 0; i < count; ++i) y[i] = row[2 * i + first];
  for (std::size_t i = 0; i < (count + 1) / 2; ++i) {
    cb[i] = row[4 * i + blue];
    cr[i] = row[4 * i + blue + 2];
  }
}

void joinPairs(OSType format, const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr,
               std::size_t count, std::uint8_t* row) {
  const int first = placeOfY(format), blue = placeOfCb(format);
  // Rounded up to whole pairs: with three pixels the fourth brightness repeats y[2]. With none the
  // loop does not run, so count - 1 is not used.
  for (std::size_t i = 0; i < (count + 1) / 2 * 2; ++i) row[2 * i + first] = y[std::min(i, count - 1)];
  for (std::size_t i = 0; i < (count + 1) / 2; ++i) {
    row[4 * i + blue] = cb[i];
    row[4 * i + blue + 2] = cr[i];
  }
}

void swapPairs(const std::uint8_t* from, std::size_t count, std::uint8_t* to) {
  for (std::size_t i = 0; i < (count + 1) / 2 * 4; i += 2) {
    // Held aside so that from and to may be the same row.
    const std::uint8_t first = from[i];
    to[i] = from[i + 1];
    to[i + 1] = first;
  }
}

void changeMatrix(OSType format, std::uint8_t* row, std::size_t count, bool to709) {
  const int y = placeOfY(format), blue = placeOfCb(format);
  for (std::size_t i = 0; i < (count + 1) / 2; ++i) {
    std::uint8_t* const pair = row + 4 * i;
    const int cb = pair[blue] - 128, cr = pair[blue + 2] - 128;
    // Brightness has to move too, since the matrices weigh the colours differently; greys, with
    // both differences 0, stay as they are. To 709 with Cb 128 and Cr 228, more is -681300 >> 15 =
    // -21, Cb becomes 139 and Cr 230.
    const int more = to709 ? (-3785 * cb - 6813 * cr) >> 15 : (3254 * cb + 6282 * cr) >> 15;
    pair[y] = byte(clamped(pair[y] + more));
    pair[y + 2] = byte(clamped(pair[y + 2] + more));
    pair[blue] = byte(clamped(128 + ((to709 ? 33379 * cb + 3756 * cr : 32436 * cb - 3625 * cr) >> 15)));
    pair[blue + 2] = byte(clamped(128 + ((to709 ? 2459 * cb + 33598 * cr : -2373 * cb + 32224 * cr) >> 15)));
  }
}
