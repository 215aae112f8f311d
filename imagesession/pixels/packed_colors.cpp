/*
 * Converts rows of packed colours, of three bytes or of 16-bit words, to 32-bit ARGB and back.
 * hasPackedColors has to accept a format first: the reader and the writer only ask whether it
 * consists of bytes, and check nothing else. Triples are moved byte by byte, with an AVX2 loop
 * that leaves the end of the row to a plain one. Words are taken apart by Fields, worked out anew
 * for each row, and their bytes are swapped when the format's order is not the machine's.
 */
#include "imagesession/pixels/packed_colors.h"

#include "host/fast_loop.h"
#include "imagesession/pixels/words.h"

#if defined(__x86_64__) && !defined(__clang__)
#include <immintrin.h>
#define HAS_FAST_FORM
#endif

namespace {

// Which byte of a pixel is red, which green, which blue.
using ByteTriple = std::array<std::uint8_t, 3>;
ByteTriple tripleOf(const PixelFormat& format) {
  ByteTriple order;
  // parts[0] is alpha, so the colours begin at 1. Places at bits 16, 8 and 0 give the bytes 2, 1
  // and 0.
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = format.parts[i + 1].places[0] / 8;
  return order;
}

#ifdef HAS_FAST_FORM

// Eight pixels at a time. Both look at, or write, four bytes behind them, and answer how many pixels are done.
constexpr std::size_t step = 8, room = 10;

__attribute__((target("avx2"))) std::size_t spreadQuickly(const std::uint8_t* row, std::size_t count,
                                                          const ByteTriple& order, std::uint8_t* argb) {
  alignas(16) std::uint8_t places[16];
  for (std::size_t i = 0; i < 16; ++i) {
    // 0x80 makes the shuffle write 0, where opaque then puts 255. With the order 2 1 0 the table
    // begins 0x80 2 1 0 0x80 5 4 3.
    places[i] = i % 4 == 0 ? 0x80 : static_cast<std::uint8_t>(i / 4 * 3 + order[i % 4 - 1]);
  }
  const __m256i from = _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(places)));
  const __m256i opaque = _mm256_set1_epi32(0xFF);
  std::size_t i = 0;
  // Eight pixels take 24 bytes, but the second load ends at 28. The two further pixels that room
  // asks for cover these four bytes: a row of ten does one step and leaves two.
  for (; i + room <= count; i += step) {
    const auto* const pixels = reinterpret_cast<const __m128i*>(row + 3 * i);
    // The shuffle cannot cross its 128-bit halves, so each half is loaded with its own four
    // pixels, 12 bytes apart.
    const auto* const others = reinterpret_cast<const __m128i*>(row + 3 * i + 12);
    const __m256i all = _mm256_set_m128i(_mm_loadu_si128(others), _mm_loadu_si128(pixels));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(argb + 4 * i),
                        _mm256_or_si256(_mm256_shuffle_epi8(all, from), opaque));
  }
  return i;
}

__attribute__((target("avx2"))) std::size_t gatherQuickly(const std::uint8_t* argb, std::size_t count,
                                                          const ByteTriple& order, std::uint8_t* row) {
  alignas(16) std::uint8_t places[16] = {};
  for (std::size_t i = 0; i < 12; ++i) {
    places[i / 3 * 3 + order[i % 3]] = static_cast<std::uint8_t>(i / 3 * 4 + 1 + i % 3);
  }
  const __m256i from = _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(places)));
  std::size_t i = 0;
  for (; i + room <= count; i += step) {
    const __m256i all =
        _mm256_shuffle_epi8(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(argb + 4 * i)), from);
    // Each store writes 16 bytes, of which the last four are no pixels. The second store covers
    // those of the first, so their order matters. Its own are overwritten by the next step or by
    // the plain loop, which has at least two pixels left.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row + 3 * i), _mm256_castsi256_si128(all));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row + 3 * i + 12), _mm256_extracti128_si256(all, 1));
  }
  return i;
}

#endif

void spreadTriples(const std::uint8_t* row, std::size_t count, const ByteTriple& order, std::uint8_t* argb) {
  std::size_t i = 0;
#ifdef HAS_FAST_FORM
  if (__builtin_cpu_supports("avx2")) i = spreadQuickly(row, count, order, argb);
#endif
  for (; i < count; ++i) {
    argb[4 * i] = 255;
    for (std::size_t part = 0; part < 3; ++part) argb[4 * i + 1 + part] = row[3 * i + order[part]];
  }
}

void gatherTriples(const std::uint8_t* argb, std::size_t count, const ByteTriple& order, std::uint8_t* row) {
  std::size_t i = 0;
#ifdef HAS_FAST_FORM
  if (__builtin_cpu_supports("avx2")) i = gatherQuickly(argb, count, order, row);
#endif
  for (; i < count; ++i) {
    for (std::size_t part = 0; part < 3; ++part) row[3 * i + order[part]] = argb[4 * i + 1 + part];
  }
}

// --- Words of 16 bits

// A number in a word, as it becomes one of 256 and back, in units of 1/65536.
struct Field {
  std::uint32_t shift, most, wider = 0, half = 0x8000, narrower = 0;

  explicit Field(const PixelPart& part) : shift(part.places[0]), most((1u << part.bits) - 1) {
    // A part without bits would divide by 0. With both factors left at 0 it reads and writes as 0.
    if (most == 0) return;
    // Five bits give most 31 and wider 539086, so 31 becomes 255 and 16 becomes 132; on the way
    // back 132 gives 16 again.
    wider = ((255u << 16) + most / 2) / most;
    narrower = ((most << 16) + 127) / 255;
  }
  // As Grevel does: the upper bits follow once more.
  void repeatBits() {
    // With the shift by 16 in byteIn this makes n * 33 >> 2, the same as n << 3 | n >> 2, which
    // fits five bits only. 3 gives 24 here, where rounding would give 25.
    wider = 33 << 14;
    half = 0;
  }
  std::uint32_t byteIn(std::uint32_t word) const { return ((word >> shift & most) * wider + half) >> 16; }
  // A single alpha bit turns on at 128: 128 * 257 + 0x8000 passes 65536, while 127 stays below.
  std::uint32_t inWord(int byte) const {
    return (static_cast<std::uint32_t>(byte) * narrower + 0x8000) >> 16 << shift;
  }
};
struct Fields {
  Field alpha, red, green, blue;
  explicit Fields(const PixelFormat& format)
      : alpha(format.parts[0]), red(format.parts[1]), green(format.parts[2]), blue(format.parts[3]) {
    if (format.code != OSType{16}) return;
    for (Field* const each : {&red, &green, &blue}) each->repeatBits();
  }
};

constexpr std::uint32_t swapped(std::uint32_t word) { return (word << 8 | word >> 8) & 0xFFFF; }

FAST_LOOP void spreadWords(const LooseHalf* __restrict row, std::size_t count, Fields fields, bool isForeign,
                           LooseWord* __restrict argb) {
  // Without alpha bits the part reads as 0, so 255 is put in its place.
  const std::uint32_t opaque = fields.alpha.most ? 0u : 255u << shiftOf(0);
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t word = isForeign ? swapped(row[i]) : row[i];
    argb[i] = opaque | fields.alpha.byteIn(word) << shiftOf(0) | fields.red.byteIn(word) << shiftOf(1) |
              fields.green.byteIn(word) << shiftOf(2) | fields.blue.byteIn(word) << shiftOf(3);
  }
}

FAST_LOOP void gatherWords(const LooseWord* __restrict argb, std::size_t count, Fields fields, bool isForeign,
                           LooseHalf* __restrict row) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t pixel = argb[i];
    const std::uint32_t word = fields.alpha.inWord(byteOf(pixel, 0)) | fields.red.inWord(byteOf(pixel, 1)) |
                               fields.green.inWord(byteOf(pixel, 2)) | fields.blue.inWord(byteOf(pixel, 3));
    row[i] = static_cast<std::uint16_t>(isForeign ? swapped(word) : word);
  }
}

bool isForeign(const PixelFormat& format) { return (format.words == PixelWords::little16) != isLittle; }

}  // namespace

// Colours with alpha are taken as 16-bit words but not as bytes, and pixels of four bytes not at
// all.
bool hasPackedColors(const PixelFormat& format) {
  const bool hasBytes = format.words == PixelWords::bytes && !format.hasAlpha();
  const bool hasHalves = format.words == PixelWords::little16 || format.words == PixelWords::big16;
  return format.kind == PixelKind::colors && format.pixels == 1 &&
         ((hasBytes && format.planes[0].bytes == 3) || (hasHalves && format.planes[0].bytes == 2));
}

void readPackedColors(const PixelFormat& format, const std::uint8_t* row, std::size_t count,
                      std::uint8_t* argb) {
  if (format.words == PixelWords::bytes) return spreadTriples(row, count, tripleOf(format), argb);
  spreadWords(reinterpret_cast<const LooseHalf*>(row), count, Fields(format), isForeign(format),
              reinterpret_cast<LooseWord*>(argb));
}

void writePackedColors(const PixelFormat& format, const std::uint8_t* argb, std::size_t count,
                       std::uint8_t* row) {
  if (format.words == PixelWords::bytes) return gatherTriples(argb, count, tripleOf(format), row);
  gatherWords(reinterpret_cast<const LooseWord*>(argb), count, Fields(format), isForeign(format),
              reinterpret_cast<LooseHalf*>(row));
}
