/*
 * Turns the bits of one part of a pixel format into numbers of 16 bits, and back. A table gives
 * the loop for the format's kind of words, and forColumns splits the part into columns: the
 * samples at one place of successive blocks. The loop runs down one column at a time, by the
 * meaning that meaningOf has worked out for its bits. Nothing is kept between calls. Writing
 * undoes the arithmetic of reading, but adds its bits to words wider than a byte, so those have to
 * be cleared beforehand.
 */
#include "host/vistrel/rows/samples.h"

#include <algorithm>
#include <bit>

#include "host/fast_loop.h"

namespace {

constexpr float highestSample = 65535;

// How the bits of one sample become a number: (bits ^ flipped) * factor + offset. Most factors only shift
// them.
struct Meaning {
  std::uint32_t mask, flipped = 0;
  float factor, offset = 0;
  // From 0 upwards, reading shifts the bits left by this and skips the arithmetic with floats; -1
  // means that factor and offset are needed. Writing goes by factor and offset in either case.
  int shift = -1;
};

Meaning meaningOf(const PixelFormat& format, std::size_t index) {
  const PixelPart& part = format.parts[index];
  const std::uint32_t mask = (1u << part.bits) - 1;
  const float unit = static_cast<float>(1 << (16 - part.bits));
  constexpr float black = 16, white = 235;
  if (index == 0 && part.range == PixelRange::likeVideo) {
    // Spreads 219 steps over the whole range, about 299.25 for each: 16 becomes 0 and 235 becomes
    // 65535. Samples outside of these leave the range, and readColumn clamps them.
    constexpr float factor = highestSample / (white - black);
    return {mask, 0, factor, -black * factor};
  }
  const int shift = 16 - part.bits;
  // The highest sample has to become 65535, which a shift would miss: 31 in 5 bits would end at
  // 63488. Only samples of 16 bits can stay as they are.
  if (index == 0 || format.kind != PixelKind::video)
    return {mask, 0, highestSample / static_cast<float>(mask), 0, shift == 0 ? 0 : -1};
  // Black is stored as 0 here and is raised to 16 * 256. In 8 bits, 219 becomes 219 * 256 + 4096 =
  // 60160, which is 235 * 256.
  if (part.range == PixelRange::fromZero) return {mask, 0, unit, black * 256};
  // Signed samples get their top bit flipped, so that the lowest one becomes 0. In 8 bits, 0x80
  // gives 0, 0 gives 0x8000 and 0x7F gives 0xFF00.
  return {mask, part.range == PixelRange::aroundZero ? (mask + 1) / 2 : 0, unit, 0, shift};
}

// Samples that lie at the same place of each block. Loops take a copy, which their writes cannot change.
struct Column {
  Meaning meaning;
  int shift, blockBytes, pixels, sharedBy;
};

template <PixelWords words>
struct WordOf {
  using Type = std::uint8_t;
};
template <>
struct WordOf<PixelWords::little32> {
  using Type = std::uint32_t;
};
template <>
struct WordOf<PixelWords::little16> {
  using Type = std::uint16_t;
};
template <>
struct WordOf<PixelWords::big16> {
  using Type = std::uint16_t;
};

// Whether the words' byte order differs from the machine's: for big16 on a little-endian machine,
// for both little kinds on a big-endian one.
template <PixelWords words>
constexpr bool isSwapped = words != PixelWords::bytes &&
                           (words == PixelWords::big16) == (std::endian::native == std::endian::little);

template <PixelWords words>
inline std::uint32_t load(const std::uint8_t* from) {
  using Word __attribute__((aligned(1), may_alias)) = typename WordOf<words>::Type;
  const auto word = *reinterpret_cast<const Word*>(from);
  if constexpr (!isSwapped<words>) return word;
  return sizeof word == 2 ? __builtin_bswap16(static_cast<std::uint16_t>(word)) : __builtin_bswap32(word);
}
template <PixelWords words>
inline void store(std::uint32_t value, std::uint8_t* to) {
  using Type = typename WordOf<words>::Type;
  using Word __attribute__((aligned(1), may_alias)) = Type;
  if constexpr (isSwapped<words>) {
    value =
        sizeof(Type) == 2 ? __builtin_bswap16(static_cast<std::uint16_t>(value)) : __builtin_bswap32(value);
  }
  *reinterpret_cast<Word*>(to) = static_cast<Type>(value);
}

template <PixelWords words>
__attribute__((always_inline)) inline void readColumn(Column column, const std::uint8_t* block, int blocks,
                                                      std::uint16_t* values) {
  const Meaning meaning = column.meaning;
  for (int i = 0; i < blocks; ++i) {
    const std::uint32_t bits =
        (load<words>(block + i * column.blockBytes) >> column.shift & meaning.mask) ^ meaning.flipped;
    const float value = static_cast<float>(static_cast<int>(bits)) * meaning.factor + meaning.offset;
    // Clamped before it is narrowed: a sample of 0 in the range of video comes to about -4788,
    // which would wrap round to a large number.
    const auto number = static_cast<std::uint16_t>(
        meaning.shift >= 0 ? static_cast<int>(bits << meaning.shift)
                           : static_cast<int>(std::min(std::max(value, 0.0f), highestSample) + 0.5f));
    std::uint16_t* const to = values + i * column.pixels;
    to[0] = number;
    // Both pixels get the number even if the count ends between them, so `values` needs room for
    // the whole pair.
    if (column.sharedBy == 2) to[1] = number;
  }
}

template <PixelWords words>
__attribute__((always_inline)) inline void writeColumn(Column column, const std::uint16_t* values, int blocks,
                                                       std::uint8_t* block) {
  const Meaning meaning = column.meaning;
  const float factor = 1 / meaning.factor, most = static_cast<float>(static_cast<int>(meaning.mask));
  for (int i = 0; i < blocks; ++i) {
    const float value = (static_cast<float>(values[i * column.pixels]) - meaning.offset) * factor;
    // The upper bound matters for shifted samples: 65535 / 256 is nearly 256 and would round up to
    // it, one more than 8 bits hold.
    const int number = static_cast<int>(std::min(std::max(value, 0.0f), most) + 0.5f);
    const std::uint32_t bits = (static_cast<std::uint32_t>(number) ^ meaning.flipped) << column.shift;
    std::uint8_t* const to = block + i * column.blockBytes;
    // A byte is replaced, while a wider word can hold several parts, written one after the other,
    // so each is added with OR. Old bits would mix with the new ones: 5 written over 3 gives 7.
    store<words>(words == PixelWords::bytes ? bits : load<words>(to) | bits, to);
  }
}

FAST_LOOP void readBytes(const Column& column, const std::uint8_t* block, int blocks, std::uint16_t* values) {
  readColumn<PixelWords::bytes>(column, block, blocks, values);
}
FAST_LOOP void readLittle16(const Column& column, const std::uint8_t* block, int blocks,
                            std::uint16_t* values) {
  readColumn<PixelWords::little16>(column, block, blocks, values);
}
FAST_LOOP void readLittle32(const Column& column, const std::uint8_t* block, int blocks,
                            std::uint16_t* values) {
  readColumn<PixelWords::little32>(column, block, blocks, values);
}
FAST_LOOP void readBig16(const Column& column, const std::uint8_t* block, int blocks, std::uint16_t* values) {
  readColumn<PixelWords::big16>(column, block, blocks, values);
}
FAST_LOOP void writeBytes(const Column& column, const std::uint16_t* values, int blocks,
                          std::uint8_t* block) {
  writeColumn<PixelWords::bytes>(column, values, blocks, block);
}
FAST_LOOP void writeLittle16(const Column& column, const std::uint16_t* values, int blocks,
                             std::uint8_t* block) {
  writeColumn<PixelWords::little16>(column, values, blocks, block);
}
FAST_LOOP void writeLittle32(const Column& column, const std::uint16_t* values, int blocks,
                             std::uint8_t* block) {
  writeColumn<PixelWords::little32>(column, values, blocks, block);
}
FAST_LOOP void writeBig16(const Column& column, const std::uint16_t* values, int blocks,
                          std::uint8_t* block) {
  writeColumn<PixelWords::big16>(column, values, blocks, block);
}

// Indexed by the value of a PixelWords, so the entries must stand in the order of its enumerators.
constexpr struct {
  int bits;
  void (*read)(const Column&, const std::uint8_t*, int, std::uint16_t*);
  void (*write)(const Column&, const std::uint16_t*, int, std::uint8_t*);
} loops[] = {{8, readBytes, writeBytes},
             {16, readLittle16, writeLittle16},
             {32, readLittle32, writeLittle32},
             {16, readBig16, writeBig16}};

// Calls `step` for each column of a part, with its length, the place of its first word and its first pixel.
template <typename Step>
void forColumns(const PixelFormat& format, std::size_t index, int count, Step step) {
  const PixelPart& part = format.parts[index];
  const auto stored = static_cast<int>(format.storedPixels(static_cast<std::size_t>(count), part.plane));
  const int wordBits = loops[static_cast<std::size_t>(format.words)].bits;
  for (int i = 0; i < format.pixels / part.sharedBy; ++i) {
    // Places count bits from the start of the block. With words of 16 bits, place 26 is a shift by
    // 10 in the word at byte 2. A sample must lie within one word, as the loops load only one for
    // it.
    const int place = part.places[static_cast<std::size_t>(i)];
    const Column column{meaningOf(format, index), place % wordBits, format.planes[part.plane].bytes,
                        format.pixels, part.sharedBy};
    const int pixel = i * part.sharedBy;
    // Blocks are counted from the column's own first pixel and rounded up. With 2 pixels in a
    // block and 3 stored, the column at pixel 0 has 2 blocks and the one at pixel 1 has 1.
    step(column, (stored - pixel + format.pixels - 1) / format.pixels, place / wordBits * wordBits / 8,
         pixel);
  }
}

}  // namespace

void readSamples(const PixelFormat& format, std::size_t part, const std::uint8_t* block, int count,
                 std::uint16_t* values) {
  const auto read = loops[static_cast<std::size_t>(format.words)].read;
  forColumns(format, part, count, [&](const Column& column, int blocks, int byte, int pixel) {
    read(column, block + byte, blocks, values + pixel);
  });
}

void writeSamples(const PixelFormat& format, std::size_t part, const std::uint16_t* values, int count,
                  std::uint8_t* block) {
  const auto write = loops[static_cast<std::size_t>(format.words)].write;
  forColumns(format, part, count, [&](const Column& column, int blocks, int byte, int pixel) {
    write(column, values + pixel, blocks, block + byte);
  });
}
