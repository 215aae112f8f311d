/*
 * Turns rows of packed colours into pixels of alpha, red, green and blue with a byte each, and
 * back. A format must have passed hasPackedColors first, since reading and writing choose their
 * way by the size of a word and of a pixel alone. Bytes are only put in another order, a shared
 * word of 16 bits is taken apart with shifts and factors, and numbers of 16 bits are narrowed to
 * bytes that then go the way of bytes. Writing takes these steps in reverse. Pixels of three bytes
 * go eight at a time where the processor has AVX2.
 */
#include "host/vistrel/rows/packed_colors.h"

#include <algorithm>
#include <array>

#include "host/fast_loop.h"
#include "host/vistrel/rows/loops.h"
#include "host/vistrel/rows/words.h"

#if defined(__x86_64__) && !defined(__clang__)
#include <immintrin.h>
#define HAS_FAST_FORM
#endif

namespace {

int bitsOfWord(const PixelFormat& format) { return format.words == PixelWords::bytes ? 8 : 16; }

// Which byte of a pixel is red, which green, which blue.
using ByteTriple = std::array<std::uint8_t, 3>;

#ifdef HAS_FAST_FORM

// Eight pixels at a time. Both look at, or write, four bytes behind them, and answer how many pixels are done.
constexpr std::size_t step = 8, room = 10;

// The shuffle picks bytes only from its own half of 16, so each half is loaded with four whole
// pixels, the second from byte 12 on. One table then serves both halves.
__attribute__((target("avx2"))) std::size_t spreadQuickly(const std::uint8_t* row, std::size_t count,
                                                          const ByteTriple& order, std::uint8_t* argb) {
  alignas(16) std::uint8_t places[16];
  for (std::size_t i = 0; i < 16; ++i) {
    // For 0x80 the shuffle writes zero, which keeps the place of alpha free. With the order {2, 1,
    // 0} the table begins 0x80, 2, 1, 0, 0x80, 5, 4, 3: place 5 gets 5 / 4 * 3 + order[0] = 5.
    places[i] = i % 4 == 0 ? 0x80 : static_cast<std::uint8_t>(i / 4 * 3 + order[i % 4 - 1]);
  }
  const __m256i from = _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(places)));
  const __m256i opaque = _mm256_set1_epi32(0xFF);
  std::size_t i = 0;
  // The second load ends at byte 12 + 16 = 28. Nine pixels have only 27, so ten must be left for a
  // round of eight.
  for (; i + room <= count; i += step) {
    const auto* const pixels = reinterpret_cast<const __m128i*>(row + 3 * i);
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
    // The lower half must go first: its four surplus bytes fall where the upper half begins, and
    // are written over. Those of the upper half fall on the next two pixels, which are still
    // inside the row and are written later, by the next round or by the plain loop in
    // gatherTriples.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row + 3 * i), _mm256_castsi256_si128(all));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row + 3 * i + 12), _mm256_extracti128_si256(all, 1));
  }
  return i;
}

#endif

void spreadTriples(const std::uint8_t* row, std::size_t count, const ByteTriple& order, std::uint8_t* argb) {
  std::size_t i = 0;
#ifdef HAS_FAST_FORM
  // Only the functions with the target attribute may use AVX2, so the processor is asked at run
  // time. The answer is where the plain loop goes on, with nine pixels at most; a row shorter than
  // ten is left to it whole.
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
    // A part without bits would divide by zero below. With both factors 0 it reads as 0 and adds
    // nothing to a word.
    if (most == 0) return;
    // For five bits `most` is 31, `wider` 539086 and `narrower` 7967. So 3 becomes 1650026 >> 16 =
    // 25, and 25 goes back as 231943 >> 16 = 3.
    wider = ((255u << 16) + most / 2) / most;
    narrower = ((most << 16) + 127) / 255;
  }
  // As Grevel does: the upper bits follow once more.
  void repeatBits() {
    // For five bits, 33 / 4 of a number is eight times it plus its upper three bits. Nothing may
    // be rounded here: 3 becomes 24, where the usual factor gives 25. `narrower` stays, so writing
    // does not change.
    wider = 33 << 14;
    half = 0;
  }
  std::uint32_t byteIn(std::uint32_t word) const { return ((word >> shift & most) * wider + half) >> 16; }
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
  // Without alpha, byteIn answers 0 for it, and the 255 comes from here.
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

// --- A byte, or a word of 16 bits, for each number

std::size_t numbersIn(const PixelFormat& format) { return format.hasAlpha() ? 4 : 3; }

bool hasOwnWords(const PixelFormat& format) {
  const int bits = bitsOfWord(format);
  return std::all_of(format.parts.end() - static_cast<std::ptrdiff_t>(numbersIn(format)), format.parts.end(),
                     [&](const PixelPart& part) { return part.bits == bits; });
}

// The first of the numbers may be alpha.
template <std::size_t count>
std::array<std::uint8_t, count> orderOf(const PixelFormat& format) {
  std::array<std::uint8_t, count> order;
  for (std::size_t i = 0; i < count; ++i) {
    // For three numbers this begins at parts[1] and so passes over alpha. A place of 16 is byte 2
    // when words have 8 bits, and word 1 when they have 16.
    order[i] = static_cast<std::uint8_t>(format.parts[4 - count + i].places[0] / bitsOfWord(format));
  }
  return order;
}

// In the order of 32.
bool beginsWithAlpha(const PixelFormat& format) {
  return format.hasAlpha() && orderOf<4>(format) == ByteOrder{0, 1, 2, 3};
}

void spreadBytes(const PixelFormat& format, const std::uint8_t* row, std::size_t count, std::uint8_t* argb) {
  if (!format.hasAlpha()) return spreadTriples(row, count, orderOf<3>(format), argb);
  reorderBytes(row, count, orderOf<4>(format), argb);
}

void gatherBytes(const PixelFormat& format, const std::uint8_t* argb, std::size_t count, std::uint8_t* row) {
  if (!format.hasAlpha()) return gatherTriples(argb, count, orderOf<3>(format), row);
  const ByteOrder order = orderOf<4>(format);
  ByteOrder inverse;
  // `order` tells where each number lies in the row, but reorderBytes wants to know from which old
  // byte each new one comes. With alpha last, {3, 0, 1, 2} turns into {1, 2, 3, 0}.
  for (std::uint8_t i = 0; i < 4; ++i) inverse[order[i]] = i;
  reorderBytes(argb, count, inverse, row);
}

// The nearest of 256 to one of 65536, which is a 257th. 16 bits are enough for this way to it.
FAST_LOOP void narrow(const LooseHalf* __restrict words, std::size_t count, bool isForeign,
                      std::uint8_t* __restrict bytes) {
  for (std::size_t i = 0; i < count; ++i) {
    const auto value = static_cast<std::uint16_t>(isForeign ? swapped(words[i]) : words[i]);
    // 128 becomes 127 and then 255 >> 8 = 0, while 129 becomes 128 and then 256 >> 8 = 1, which is
    // right on both sides of half of 257. 65535 becomes 65279, so adding 128 does not overflow.
    const auto less = static_cast<std::uint16_t>(value - (value >> 8) - (value >> 7 & 1));
    bytes[i] = static_cast<std::uint8_t>(static_cast<std::uint16_t>(less + 128) >> 8);
  }
}
// Both bytes of a word are the same.
FAST_LOOP void widen(const std::uint8_t* __restrict bytes, std::size_t count, LooseHalf* __restrict words) {
  // Such a word is the same in either order of bytes, so writing needs no swap, and narrow gives
  // back the very byte.
  for (std::size_t i = 0; i < count; ++i) words[i] = static_cast<std::uint16_t>(bytes[i] * 257);
}

// Calls `step` with the place and the number of some pixels, and room for a byte of each of their numbers.
template <typename Step>
void inParts(std::size_t count, Step step) {
  // A count of 600 comes as parts of 256, 256 and 88 pixels, and a count of 0 calls nothing.
  constexpr std::size_t most = 256;
  std::uint8_t bytes[4 * most];
  for (std::size_t done = 0; done < count; done += most) step(done, std::min(most, count - done), bytes);
}

}  // namespace

bool hasPackedColors(const PixelFormat& format) {
  if (format.kind != PixelKind::colors || format.pixels != 1 || format.words == PixelWords::little32)
    return false;
  const std::size_t bytes = format.planes[0].bytes, ofWord = format.words == PixelWords::bytes ? 1 : 2;
  // Either all numbers share one word of 16 bits, or each fills a word of its own with nothing
  // between: 3 = 1 * 3 or 8 = 2 * 4 bytes. Four bytes without alpha fail, as 4 is not 1 * 3.
  return (bytes == 2 && ofWord == 2) || (bytes == ofWord * numbersIn(format) && hasOwnWords(format));
}

void readPackedColors(const PixelFormat& format, const std::uint8_t* row, std::size_t count,
                      std::uint8_t* argb) {
  const auto* const words = reinterpret_cast<const LooseHalf*>(row);
  if (format.words == PixelWords::bytes) return spreadBytes(format, row, count, argb);
  if (format.planes[0].bytes == 2) {
    return spreadWords(words, count, Fields(format), isForeign(format), reinterpret_cast<LooseWord*>(argb));
  }
  const std::size_t numbers = numbersIn(format);
  // The numbers already lie as in `argb`, so the whole row is narrowed straight into it, without
  // the buffer.
  if (beginsWithAlpha(format)) return narrow(words, 4 * count, isForeign(format), argb);
  inParts(count, [&](std::size_t done, std::size_t part, std::uint8_t* bytes) {
    narrow(words + numbers * done, numbers * part, isForeign(format), bytes);
    spreadBytes(format, bytes, part, argb + 4 * done);
  });
}

void writePackedColors(const PixelFormat& format, const std::uint8_t* argb, std::size_t count,
                       std::uint8_t* row) {
  auto* const words = reinterpret_cast<LooseHalf*>(row);
  if (format.words == PixelWords::bytes) return gatherBytes(format, argb, count, row);
  if (format.planes[0].bytes == 2) {
    return gatherWords(reinterpret_cast<const LooseWord*>(argb), count, Fields(format), isForeign(format),
                       words);
  }
  const std::size_t numbers = numbersIn(format);
  if (beginsWithAlpha(format)) return widen(argb, 4 * count, words);
  inParts(count, [&](std::size_t done, std::size_t part, std::uint8_t* bytes) {
    // The order is changed while the numbers are still bytes, so one set of loops serves both
    // sizes.
    gatherBytes(format, argb + 4 * done, part, bytes);
    widen(bytes, numbers * part, words + numbers * done);
  });
}
