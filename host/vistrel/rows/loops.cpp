/*
 * Converts rows of 8-bit video to and from ARGB, and rearranges such rows without converting them.
 * The arithmetic is in integers, with factors in units of 1/32768 for each of the two matrices.
 * readPixels and writePixels choose a loop by format; on x86-64, pairs can first go through a
 * vector form picked at run time, and the plain loop does what is left. In pairs two pixels share
 * their colours, so an odd last pixel is handled apart: its pair is read or written whole, but no
 * pixel beyond the row is stored.
 */
#include "host/vistrel/rows/loops.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "host/fast_loop.h"
#include "host/vistrel/rows/words.h"

#if defined(__x86_64__) && !defined(__clang__)
#include <immintrin.h>
#define HAS_FAST_FORM
#endif

namespace {

// In units of 1/32768.
constexpr int brightness = 38155;  // 255/219

// What Cb and Cr, counted from 128, add to each colour. Red doesn't depend on Cb, nor blue on Cr,
// so four factors are enough.
struct ToRGB {
  int rCr, gCb, gCr, bCb;
};
constexpr ToRGB toRGB601{52299, -12836, -26638, 66101}, toRGB709{58745, -6987, -17461, 69219};

// Factors for brightness, Cb and Cr. Those for brightness add up to about 219/255 and those for
// each colour, with `strongest`, to nearly 0. So white gets 235, and greys get 128 in both
// colours.
struct FromRGB {
  int kR, kG, kB, bR, bG, rG, rB;
};
constexpr FromRGB fromRGB601{8412, 16508, 3219, -4858, -9532, -12040, -2348};
constexpr FromRGB fromRGB709{5983, 20127, 2032, -3298, -11093, -13073, -1317};
constexpr int strongest = 14392;  // blue in Cb, red in Cr

constexpr int clamped(int value) { return std::min(std::max(value, 0), 255); }
// Cuts off higher bits without limiting, so the value must already lie between 0 and 255.
std::uint8_t byte(int value) { return static_cast<std::uint8_t>(value); }

// A word whose bytes are these in memory.
constexpr std::uint32_t word(int a, int b, int c, int d) {
  const auto u = [](int value) { return static_cast<std::uint32_t>(value); };
  return isLittle ? u(a) | u(b) << 8 | u(c) << 16 | u(d) << 24 : u(d) | u(c) << 8 | u(b) << 16 | u(a) << 24;
}

// Two bytes that follow each other in memory.
constexpr int half(int first, int second) { return isLittle ? first | second << 8 : second | first << 8; }
constexpr std::uint32_t firstOf(std::uint32_t half) { return isLittle ? half & 0xFF : half >> 8; }
constexpr std::uint32_t secondOf(std::uint32_t half) { return isLittle ? half >> 8 : half & 0xFF; }

// `y` is already multiplied by `brightness`. Full brightness gives 219 * 38155 >> 15 = 255. Video
// may lie below 16 or above 235, or have colours that don't exist in RGB, so each result is
// limited before it is put into the word; otherwise it would spill into its neighbours.
inline std::uint32_t argbOf(int y, int r, int g, int b) {
  return word(255, clamped((y + r) >> 15), clamped((y + g) >> 15), clamped((y + b) >> 15));
}

// `count` is in pairs, not pixels. `y` and `cb` are the places of the first brightness and of Cb;
// the second brightness and Cr follow two bytes later.
FAST_LOOP void pairsToARGB(const LooseWord* __restrict pairs, std::size_t count, int y, int cb, ToRGB to,
                           LooseLong* __restrict argb) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pair = pairs[i];
    const int blue = byteOf(pair, cb) - 128, red = byteOf(pair, cb + 2) - 128;
    const int r = to.rCr * red, g = to.gCb * blue + to.gCr * red, b = to.bCb * blue;
    const std::uint64_t first = argbOf((byteOf(pair, y) - 16) * brightness, r, g, b);
    const std::uint64_t second = argbOf((byteOf(pair, y + 2) - 16) * brightness, r, g, b);
    // Both pixels are written at once, and the first must come first in memory. readPairs depends
    // on that when it copies only the first half of such a result.
    argb[i] = std::endian::native == std::endian::little ? first | second << 32 : first << 32 | second;
  }
}

#ifdef HAS_FAST_FORM

#pragma GCC push_options
#pragma GCC target("avx2")
namespace avx2 {

struct Wide {
  __m256i v;

  static Wide twoWords(int first, int second) {
    // Without the mask a negative first factor would fill the upper half with ones and destroy the
    // second.
    return {_mm256_set1_epi32(static_cast<int>(static_cast<std::uint32_t>(second) << 16 | (first & 0xFFFF)))};
  }
  // With the quarters in the order in which storePixels puts them next to each other.
  static Wide load(const std::uint8_t* from) {
    // Packing and unpacking work within each half of 128 bits. Taking the quarters as 0, 2, 1, 3
    // makes up for it: the lower part of each half then holds pairs 0 to 3, which storePixels
    // writes first, and the upper part pairs 4 to 7.
    return {_mm256_permute4x64_epi64(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)), 0xD8)};
  }
  Wide upperBytes() const { return {_mm256_srli_epi16(v, 8)}; }
  // Fills each 32 bits with two copies of their first word, and the next function does so with the
  // second word. A multiplication by two factors can then use the same word twice.
  Wide firstWords() const { return shuffled(0x0504050401000100, 0x0D0C0D0C09080908); }
  Wide secondWords() const { return shuffled(0x0706070603020302, 0x0F0E0F0E0B0A0B0A); }
  // Multiplies signed words and adds neighbouring products, which gives sums of 32 bits. These
  // must be added with `sum`, since + and - work on 16 bits and would lose the carry.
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
// Takes the upper 16 bits of each sum, which divides by 65536. Those of `first` land in the even
// words and those of `second` in the odd ones, so pixels that were worked out apart alternate
// again.
inline Wide upperWords(Wide first, Wide second) { return mixed({_mm256_srli_epi32(first.v, 16)}, second); }
// The packing also limits each word to 0 to 255, so the colours may come in outside that range. It
// writes 64 bytes, or 16 pixels; the caller must have room for all of them.
inline void storePixels(Wide a, Wide r, Wide g, Wide b, std::uint8_t* to) {
  const __m256i ag = _mm256_packus_epi16(a.v, g.v), rb = _mm256_packus_epi16(r.v, b.v);
  const __m256i ar = _mm256_unpacklo_epi8(ag, rb), gb = _mm256_unpackhi_epi8(ag, rb);
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm256_unpacklo_epi16(ar, gb));
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + 32), _mm256_unpackhi_epi16(ar, gb));
}
#include "host/vistrel/rows/pairs_to_argb.inc"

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
    // The same idea as for 256 bits, with four parts of 128 bits: each one gets a quarter from the
    // first half of the input and one from the second.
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
// Writes 128 bytes, or 32 pixels, and limits the colours while packing as the narrower form does.
inline void storePixels(Wide a, Wide r, Wide g, Wide b, std::uint8_t* to) {
  const __m512i ag = _mm512_packus_epi16(a.v, g.v), rb = _mm512_packus_epi16(r.v, b.v);
  const __m512i ar = _mm512_unpacklo_epi8(ag, rb), gb = _mm512_unpackhi_epi8(ag, rb);
  _mm512_storeu_si512(to, _mm512_unpacklo_epi16(ar, gb));
  _mm512_storeu_si512(to + 64, _mm512_unpackhi_epi16(ar, gb));
}
#include "host/vistrel/rows/pairs_to_argb.inc"

}  // namespace avx512
#pragma GCC pop_options
#pragma GCC diagnostic pop

#endif

struct Triple {
  int y, cb, cr;
};
// 0x84000 is 16.5 and 0x404000 is 128.5 in units of 1/32768: the offset of video plus a half for
// rounding. Black thus gives 16, white 235, and pure blue a Cb of 240. The results stay within a
// byte, so callers don't limit them.
inline Triple ofRGB(std::uint32_t argb, const FromRGB& from) {
  const int r = byteOf(argb, 1), g = byteOf(argb, 2), b = byteOf(argb, 3);
  return {(from.kR * r + from.kG * g + from.kB * b + 0x84000) >> 15,
          (from.bR * r + from.bG * g + strongest * b + 0x404000) >> 15,
          (strongest * r + from.rG * g + from.rB * b + 0x404000) >> 15};
}

// Of two pixels: their brightness, and the colours that they share.
FAST_LOOP void argbToPairs(const LooseWord* __restrict argb, std::size_t count, int y, int cb, FromRGB from,
                           LooseWord* __restrict pairs) {
  const int firstY = shiftOf(y), secondY = shiftOf(y + 2), firstColor = shiftOf(cb),
            secondColor = shiftOf(cb + 2);
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t a = argb[2 * i], b = argb[2 * i + 1];
    const int r1 = byteOf(a, 1), g1 = byteOf(a, 2), b1 = byteOf(a, 3);
    const int r2 = byteOf(b, 1), g2 = byteOf(b, 2), b2 = byteOf(b, 3);
    // The colours of both pixels are added and not yet halved. The shift by 16 instead of 15 below
    // does that, with an offset twice as large, so the average is rounded only once.
    const int red = r1 + r2, green = g1 + g2, blue = b1 + b2;
    const int one = (from.kR * r1 + from.kG * g1 + from.kB * b1 + 0x84000) >> 15;
    const int other = (from.kR * r2 + from.kG * g2 + from.kB * b2 + 0x84000) >> 15;
    const int toBlue = (from.bR * red + from.bG * green + strongest * blue + 0x808000) >> 16;
    const int toRed = (strongest * red + from.rG * green + from.rB * blue + 0x808000) >> 16;
    pairs[i] = static_cast<std::uint32_t>(one << firstY | other << secondY | toBlue << firstColor |
                                          toRed << secondColor);
  }
}

// In 'yuvs' the brightness is in bytes 0 and 2; in the other formats of pairs it is in bytes 1 and
// 3, and the colours take the places between.
int placeOfY(OSType format) { return format == 'yuvs' ? 0 : 1; }
int placeOfCb(OSType format) { return format == 'yuvs' ? 1 : 0; }

void readPairs(OSType format, const std::uint8_t* row, std::size_t count, bool is709, std::uint8_t* argb) {
  const ToRGB& to = is709 ? toRGB709 : toRGB601;
  const int y = placeOfY(format), cb = placeOfCb(format);
  const auto* const pairs = reinterpret_cast<const LooseWord*>(row);
  auto* const pixels = reinterpret_cast<LooseLong*>(argb);
  std::size_t done = 0;
#ifdef HAS_FAST_FORM
  // Chosen on the first call and kept, with the widest form that the processor has. Calling a form
  // without this test would stop the program on a processor that lacks its instructions.
  static const auto fastForm = __builtin_cpu_supports("avx512bw") ? avx512::pairsToARGB
                               : __builtin_cpu_supports("avx2")   ? avx2::pairsToARGB
                                                                  : nullptr;
  // The form returns how many pairs it has converted, and the plain loop goes on from there.
  // Without a fast form `done` stays 0 and that loop does the whole row.
  if (fastForm) done = fastForm(row, count / 2, y == 0, to, argb);
#endif
  pairsToARGB(pairs + done, count / 2 - done, y, cb, to, pixels + done);
  if (count % 2 == 0) return;
  std::uint32_t last;
  std::uint64_t both;
  // With 5 pixels the last pair starts at byte 8. All four of its bytes are read, so the row must
  // hold whole pairs, but only one pixel is copied to byte 16 of the result.
  std::memcpy(&last, row + count / 2 * 4, sizeof last);
  pairsToARGB(&last, 1, y, cb, to, &both);
  std::memcpy(argb + count / 2 * 8, &both, 4);
}

void writePairs(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row) {
  const FromRGB& from = is709 ? fromRGB709 : fromRGB601;
  const int y = placeOfY(format), cb = placeOfCb(format);
  const auto* const pixels = reinterpret_cast<const LooseWord*>(argb);
  auto* const pairs = reinterpret_cast<LooseWord*>(row);
  argbToPairs(pixels, count / 2, y, cb, from, pairs);
  if (count % 2 == 0) return;
  // The last pixel is paired with itself, so the shared colours are its own and the unused
  // brightness gets a copy.
  const LooseWord last[] = {pixels[count - 1], pixels[count - 1]};
  argbToPairs(last, 1, y, cb, from, pairs + count / 2);
}

}  // namespace

bool isVideoOfBytes(OSType format) {
  return isPairFormat(format) || format == 'a2vy' || format == 'r408' || format == 'v408';
}
bool isPairFormat(OSType format) { return format == '2vuy' || format == 'yuvs'; }

namespace {

// Video with alpha and all colours of each pixel.
FAST_LOOP void readQuads(const LooseWord* __restrict row, std::size_t count, bool isVideo, ToRGB to,
                         LooseWord* __restrict argb) {
  // 'v408' is stored as Cb, Y, Cr, A with black at 16; 'r408' as A, Y, Cb, Cr with black at 0. In
  // 'v408' the alpha also runs from 16 to 235 and is stretched by 255/219, while in 'r408' the
  // factor cancels out and alpha keeps its value.
  const int y = shiftOf(1), cb = shiftOf(isVideo ? 0 : 2), cr = shiftOf(isVideo ? 2 : 3),
            a = shiftOf(isVideo ? 3 : 0), black = isVideo ? 16 : 0, factor = isVideo ? 255 : 219;
  const std::uint32_t colors = ~word(255, 0, 0, 0);
  for (std::size_t i = 0; i < count; ++i) {
    const auto part = [pixel = row[i]](int shift) { return static_cast<int>(pixel >> shift & 0xFF); };
    const int blue = part(cb) - 128, red = part(cr) - 128;
    const std::uint32_t pixel =
        argbOf((part(y) - black) * brightness, to.rCr * red, to.gCb * blue + to.gCr * red, to.bCb * blue);
    // 109 is half of 219 and rounds the division: an alpha of 235 in 'v408' gives 55954 / 219 =
    // 255. Alpha below 16 turns negative and is limited to 0.
    const int alpha = clamped(((part(a) - black) * factor + 109) / 219);
    argb[i] = (pixel & colors) | word(alpha, 0, 0, 0);
  }
}

FAST_LOOP void writeQuads(const LooseWord* __restrict argb, std::size_t count, bool isVideo, FromRGB from,
                          LooseWord* __restrict row) {
  // `black` is what has to be taken off here, the reverse of its use in readQuads. ofRGB starts
  // brightness at 16, which suits 'v408' and is 16 too much for 'r408'.
  const int y = shiftOf(1), cb = shiftOf(isVideo ? 0 : 2), cr = shiftOf(isVideo ? 2 : 3),
            a = shiftOf(isVideo ? 3 : 0), black = isVideo ? 0 : 16, factor = isVideo ? 219 : 255;
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pixel = argb[i];
    const Triple video = ofRGB(pixel, from);
    // For 'v408' an alpha of 255 gives 219 + 16 = 235; for 'r408' the factor and the offset cancel
    // and it stays 255.
    const int alpha = (byteOf(pixel, 0) * factor + 127) / 255 + 16 - black;
    row[i] =
        static_cast<std::uint32_t>((video.y - black) << y | video.cb << cb | video.cr << cr | alpha << a);
  }
}

}  // namespace

// `alpha` is used only for 'a2vy', which has it in a plane of its own with one byte for each
// pixel.
void readPixels(OSType format, const std::uint8_t* row, const std::uint8_t* alpha, std::size_t count,
                bool is709, std::uint8_t* argb) {
  switch (format) {
    case '2vuy':
    case 'yuvs':
      return readPairs(format, row, count, is709, argb);
    case 'a2vy':
      readPairs(format, row, count, is709, argb);
      // Has to follow readPairs, which sets each alpha to 255.
      for (std::size_t i = 0; i < count; ++i) argb[4 * i] = alpha[i];
      return;
    // Whatever isn't named above is read as 'r408' unless it is 'v408', so callers should pass
    // only formats that isVideoOfBytes accepts.
    default:
      return readQuads(reinterpret_cast<const LooseWord*>(row), count, format == 'v408',
                       is709 ? toRGB709 : toRGB601, reinterpret_cast<LooseWord*>(argb));
  }
}

void writePixels(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row,
                 std::uint8_t* alpha) {
  switch (format) {
    case '2vuy':
    case 'yuvs':
      return writePairs(format, argb, count, is709, row);
    case 'a2vy':
      writePairs(format, argb, count, is709, row);
      for (std::size_t i = 0; i < count; ++i) alpha[i] = argb[4 * i];
      return;
    default:
      return writeQuads(reinterpret_cast<const LooseWord*>(argb), count, format == 'v408',
                        is709 ? fromRGB709 : fromRGB601, reinterpret_cast<LooseWord*>(row));
  }
}

// Here each pixel has its own Cb and Cr, unlike in pairs. The result is opaque; callers with alpha
// put it in afterwards.
FAST_LOOP void joinPlanes(const std::uint8_t* __restrict y, const std::uint8_t* __restrict cb,
                          const std::uint8_t* __restrict cr, std::size_t count, bool is709,
                          std::uint8_t* __restrict argb) {
  const ToRGB to = is709 ? toRGB709 : toRGB601;
  auto* __restrict const pixels = reinterpret_cast<LooseWord*>(argb);
  for (std::size_t i = 0; i < count; ++i) {
    const int blue = cb[i] - 128, red = cr[i] - 128;
    pixels[i] = argbOf((y[i] - 16) * brightness, to.rCr * red, to.gCb * blue + to.gCr * red, to.bCb * blue);
  }
}

FAST_LOOP void splitIntoPlanes(const std::uint8_t* __restrict argb, std::size_t count, bool is709,
                               std::uint8_t* __restrict y, std::uint8_t* __restrict cb,
                               std::uint8_t* __restrict cr) {
  const FromRGB from = is709 ? fromRGB709 : fromRGB601;
  const auto* __restrict const pixels = reinterpret_cast<const LooseWord*>(argb);
  for (std::size_t i = 0; i < count; ++i) {
    const Triple pixel = ofRGB(pixels[i], from);
    y[i] = byte(pixel.y);
    cb[i] = byte(pixel.cb);
    cr[i] = byte(pixel.cr);
  }
}

namespace {

FAST_LOOP void splitWords(const LooseWord* __restrict pairs, std::size_t count, int first, int blue,
                          LooseHalf* __restrict y, std::uint8_t* __restrict cb, std::uint8_t* __restrict cr) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pair = pairs[i];
    // Both brightnesses are stored at once as two bytes in the order of memory, so `y` gets two
    // values for each one that `cb` and `cr` get.
    y[i] = static_cast<std::uint16_t>(half(byteOf(pair, first), byteOf(pair, first + 2)));
    cb[i] = byte(byteOf(pair, blue));
    cr[i] = byte(byteOf(pair, blue + 2));
  }
}

FAST_LOOP void joinWords(const LooseHalf* __restrict y, const std::uint8_t* __restrict cb,
                         const std::uint8_t* __restrict cr, std::size_t count, int first, int blue,
                         LooseWord* __restrict pairs) {
  const int firstY = shiftOf(first), secondY = shiftOf(first + 2), toBlue = shiftOf(blue),
            toRed = shiftOf(blue + 2);
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t both = y[i];
    pairs[i] = firstOf(both) << firstY | secondOf(both) << secondY | std::uint32_t{cb[i]} << toBlue |
               std::uint32_t{cr[i]} << toRed;
  }
}

// Turns 11 22 33 44 into 22 11 44 33. That is the whole difference between '2vuy' and 'yuvs', so
// it works in both directions, and with either byte order of the machine.
FAST_LOOP void swapBytes(const LooseWord* __restrict from, std::size_t count, LooseWord* __restrict to) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pair = from[i];
    to[i] = (pair & 0x00FF00FF) << 8 | (pair >> 8 & 0x00FF00FF);
  }
}

// `order` tells for each place in the result which byte of the source goes there: 3, 2, 1, 0 turns
// BGRA into ARGB.
FAST_LOOP void reorderWords(const LooseWord* __restrict from, std::size_t count, ByteOrder order,
                            LooseWord* __restrict to) {
  const int a = shiftOf(order[0]), b = shiftOf(order[1]), c = shiftOf(order[2]), d = shiftOf(order[3]);
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pixel = from[i];
    to[i] = (pixel >> a & 0xFF) << shiftOf(0) | (pixel >> b & 0xFF) << shiftOf(1) |
            (pixel >> c & 0xFF) << shiftOf(2) | (pixel >> d & 0xFF) << shiftOf(3);
  }
}

}  // namespace

void reorderBytes(const std::uint8_t* from, std::size_t count, ByteOrder order, std::uint8_t* to) {
  reorderWords(reinterpret_cast<const LooseWord*>(from), count, order, reinterpret_cast<LooseWord*>(to));
}

void splitPairs(OSType format, const std::uint8_t* row, std::size_t count, std::uint8_t* y, std::uint8_t* cb,
                std::uint8_t* cr) {
  const int first = placeOfY(format), blue = placeOfCb(format);
  const std::size_t whole = count / 2;
  splitWords(reinterpret_cast<const LooseWord*>(row), whole, first, blue, reinterpret_cast<LooseHalf*>(y), cb,
             cr);
  if (count % 2 == 0) return;
  // Only one brightness is left, so it is stored as a single byte; splitWords would write a second
  // one past the end of `y`. `cb` and `cr` need room for half the pixels, rounded up.
  y[count - 1] = row[4 * whole + static_cast<std::size_t>(first)];
  cb[whole] = row[4 * whole + static_cast<std::size_t>(blue)];
  cr[whole] = row[4 * whole + static_cast<std::size_t>(blue) + 2];
}

void joinPairs(OSType format, const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr,
               std::size_t count, std::uint8_t* row) {
  const int first = placeOfY(format), blue = placeOfCb(format);
  const std::size_t whole = count / 2;
  auto* const pairs = reinterpret_cast<LooseWord*>(row);
  joinWords(reinterpret_cast<const LooseHalf*>(y), cb, cr, whole, first, blue, pairs);
  if (count % 2 == 0) return;
  // Doubling the last brightness keeps joinWords from reading past the end of `y`, and fills the
  // unused half of the pair.
  const std::uint8_t last[] = {y[count - 1], y[count - 1]};
  joinWords(reinterpret_cast<const LooseHalf*>(last), cb + whole, cr + whole, 1, first, blue, pairs + whole);
}

namespace {

// `y` is the place of the first brightness in a pair: 0 in 'yuvs'.
template <int y>
__attribute__((always_inline)) inline void spreadPairs(const std::uint8_t* __restrict pairs,
                                                       std::size_t count, std::uint8_t* __restrict pixels) {
  // The pixels are laid out as in 'v408': Cb, Y, Cr, A. There 235 is full alpha.
  constexpr std::uint8_t opaque = 235;
  for (std::size_t i = 0; i < count; ++i, pairs += 4, pixels += 8) {
    pixels[0] = pixels[4] = pairs[1 - y];
    pixels[1] = pairs[y];
    pixels[2] = pixels[6] = pairs[3 - y];
    pixels[3] = pixels[7] = opaque;
    pixels[5] = pairs[y + 2];
  }
}

template <int y>
__attribute__((always_inline)) inline void gatherPairs(const std::uint8_t* __restrict pixels,
                                                       std::size_t count, std::uint8_t* __restrict pairs) {
  for (std::size_t i = 0; i < count; ++i, pixels += 8, pairs += 4) {
    // The average rounds halves up, so 100 and 101 give 101. Colours that spreadPairs has just
    // doubled come back unchanged; alpha is dropped.
    pairs[1 - y] = static_cast<std::uint8_t>((pixels[0] + pixels[4] + 1) / 2);
    pairs[y] = pixels[1];
    pairs[3 - y] = static_cast<std::uint8_t>((pixels[2] + pixels[6] + 1) / 2);
    pairs[y + 2] = pixels[5];
  }
}

FAST_LOOP void spread(OSType format, const std::uint8_t* pairs, std::size_t count, std::uint8_t* pixels) {
  // The format is tested once here and not for each pair, so inside the loops the places are
  // constants.
  format == 'yuvs' ? spreadPairs<0>(pairs, count, pixels) : spreadPairs<1>(pairs, count, pixels);
}
FAST_LOOP void gather(OSType format, const std::uint8_t* pixels, std::size_t count, std::uint8_t* pairs) {
  format == 'yuvs' ? gatherPairs<0>(pixels, count, pairs) : gatherPairs<1>(pixels, count, pairs);
}

}  // namespace

void pairsToPixels(OSType format, const std::uint8_t* pairs, std::size_t count, std::uint8_t* pixels) {
  spread(format, pairs, count / 2, pixels);
  if (count % 2 == 0) return;
  std::uint8_t last[8];
  // The last pair is spread into a buffer of its own because it makes two pixels, and the row has
  // room for only one.
  spread(format, pairs + 2 * (count - 1), 1, last);
  std::memcpy(pixels + 4 * (count - 1), last, 4);
}

void pixelsToPairs(OSType format, const std::uint8_t* pixels, std::size_t count, std::uint8_t* pairs) {
  gather(format, pixels, count / 2, pairs);
  if (count % 2 == 0) return;
  std::uint8_t last[8];
  std::memcpy(last, pixels + 4 * (count - 1), 4);
  // The second pixel is a copy of the first, so the averages in gatherPairs leave its colours as
  // they are.
  std::memcpy(last + 4, last, 4);
  gather(format, last, 1, pairs + 2 * (count - 1));
}

void swapPairs(const std::uint8_t* from, std::size_t count, std::uint8_t* to) {
  // An odd count is rounded up to whole pairs, so both rows must have room for the complete last
  // pair.
  swapBytes(reinterpret_cast<const LooseWord*>(from), (count + 1) / 2, reinterpret_cast<LooseWord*>(to));
}

// Changes a row in place from one matrix to the other without going through RGB. Both pixels of a
// pair get the same correction, because it depends only on their shared colours. Greys have 0 for
// both and don't change.
void changeMatrix(OSType format, std::uint8_t* row, std::size_t count, bool to709) {
  const int y = placeOfY(format), blue = placeOfCb(format);
  for (std::size_t i = 0; i < (count + 1) / 2; ++i) {
    std::uint8_t* const pair = row + 4 * i;
    // Both colours are read before either is written, since each new one depends on both old ones.
    // With Cb 128 and Cr 228, going to 709 lowers the brightness by 21 and gives Cb 139 and Cr
    // 230.
    const int cb = pair[blue] - 128, cr = pair[blue + 2] - 128;
    const int more = to709 ? (-3785 * cb - 6813 * cr) >> 15 : (3254 * cb + 6282 * cr) >> 15;
    pair[y] = byte(clamped(pair[y] + more));
    pair[y + 2] = byte(clamped(pair[y + 2] + more));
    pair[blue] = byte(clamped(128 + ((to709 ? 33379 * cb + 3756 * cr : 32436 * cb - 3625 * cr) >> 15)));
    pair[blue + 2] = byte(clamped(128 + ((to709 ? 2459 * cb + 33598 * cr : -2373 * cb + 32224 * cr) >> 15)));
  }
}
