/*
 * Reads and writes strings of bits, highest bit first, and codes bits arithmetically. BitReader
 * drops guard bytes once, when it is made, so its places count bits without them; guarded() puts
 * them in and has to come last, over finished bytes. ArithmeticWriter keeps an interval in low_
 * and range_, narrows it with each coded bit and hands settled bits to a BitWriter that it does
 * not own. Undecided bits are held back in open_, so its output is complete only behind
 * writeEnd().
 */
#include "editing/coded_bits.h"

#include <algorithm>
#include <bit>

BitReader::BitReader(std::string_view stored) {
  int zeros = 0;
  for (const char byte : stored) {
    const bool isGuard = zeros >= 2 && byte == 3;
    zeros = byte == 0 ? zeros + 1 : 0;
    // 00 00 03 01 becomes 00 00 01; the count has started anew, so another 3 right behind a
    // dropped one stays.
    if (!isGuard) bytes_ += byte;
  }
}

std::uint32_t BitReader::read(int count) {
  std::uint32_t value = 0;
  for (; count > 0; --count, ++place_) {
    const std::size_t byte = place_ / 8;
    const int bit = byte < bytes_.size() ? bytes_[byte] >> (7 - place_ % 8) & 1 : 0;
    value = value << 1 | static_cast<std::uint32_t>(bit);
  }
  return value;
}

std::uint32_t BitReader::number() {
  int zeros = 0;
  while (zeros < 31 && !flag()) ++zeros;
  // Bits 00101 give 3 + 1 = 4. With 31 zeros the loop stops without having met a 1, which keeps
  // the shift within 32 bits.
  return (1U << zeros) - 1 + read(zeros);
}

std::int32_t BitReader::signedNumber() {
  constexpr std::int64_t most = 1 << 24;  // damaged ones must not overflow what is added to them
  const auto value = static_cast<std::int64_t>(number());
  return static_cast<std::int32_t>(std::clamp(value % 2 ? (value + 1) / 2 : -value / 2, -most, most));
}

bool readsFullRange(BitReader& bits) {
  constexpr std::uint32_t ownShape = 255;
  if (!bits.flag()) return false;
  // Each optional field has to be consumed, or the flags behind it are read from wrong places.
  if (bits.flag() && bits.read(8) == ownShape) bits.read(32);
  if (bits.flag()) bits.flag();
  if (!bits.flag()) return false;
  bits.read(3);
  return bits.flag();
}

void BitWriter::write(std::uint32_t value, int count) {
  while (count-- > 0) bit(value >> count & 1);
}

void BitWriter::number(std::uint32_t value) {
  // For 4 this is the width of 5, binary 101: two zeros go first, then 101.
  const int bits = std::bit_width(value + 1);
  write(0, bits - 1);
  write(value + 1, bits);
}

void BitWriter::signedNumber(std::int32_t value) {
  number(value > 0 ? 2 * static_cast<std::uint32_t>(value) - 1 : 2 * static_cast<std::uint32_t>(-value));
}

void BitWriter::bit(std::uint32_t value) {
  if (used_ % 8 == 0) bytes_ += '\0';
  bytes_.back() = static_cast<char>(bytes_.back() | static_cast<char>(value << (7 - used_ % 8)));
  ++used_;
}

void BitWriter::fill(std::uint32_t value) {
  while (used_ % 8 != 0) bit(value);
}

std::string guarded(const std::string& bytes) {
  std::string result;
  int zeros = 0;
  for (const char byte : bytes) {
    // Five zeros become 00 00 03 00 00 03 00, as the byte behind a guard counts again.
    if (zeros >= 2 && static_cast<std::uint8_t>(byte) <= 3) {
      result += '\3';
      zeros = 0;
    }
    zeros = byte == 0 ? zeros + 1 : 0;
    result += byte;
  }
  return result;
}

namespace {

constexpr std::uint8_t unlikelyRanges[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2}};
constexpr std::uint8_t statesAfterUnlikely[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63};

}  // namespace

Expectation expectationAt(int slope, int offset, int quantizer) {
  // Slope 20, offset -15 and quantizer 26 give 32 - 15 = 17, so state 46 for a 0. The limits keep
  // states from 0 to 62.
  const int value = std::clamp((slope * quantizer >> 4) + offset, 1, 126);
  return value < 64 ? Expectation{63 - value, false} : Expectation{value - 64, true};
}

void ArithmeticWriter::write(bool bit, Expectation& expected) {
  // renew() leaves range_ at 256 or more and below 512, so bits 6 and 7 tell its quarter: 510
  // takes column 3.
  const std::uint32_t unlikely = unlikelyRanges[expected.state][range_ >> 6 & 3];
  range_ -= unlikely;
  if (bit == expected.likely) {
    expected.state = std::min(expected.state + 1, 62);
  } else {
    low_ += range_;
    range_ = unlikely;
    // This needs the state before the next line changes it: state 1 goes to 0 too, but keeps its
    // likely bit.
    if (expected.state == 0) expected.likely = !expected.likely;
    expected.state = statesAfterUnlikely[expected.state];
  }
  renew();
}

void ArithmeticWriter::writeEven(std::uint32_t value, int count) {
  while (count-- > 0) {
    // Doubling comes before the comparison here, so the limits are twice those in renew(), and
    // range_ stays as it is.
    low_ = 2 * low_ + (value >> count & 1 ? range_ : 0);
    if (low_ < 512) {
      put(0);
    } else if (low_ >= 1024) {
      low_ -= 1024;
      put(1);
    } else {
      low_ -= 512;
      ++open_;
    }
  }
}

void ArithmeticWriter::writeEnd(bool isEnd) {
  range_ -= 2;
  if (isEnd) {
    low_ += range_;
    range_ = 2;
  }
  renew();
  if (!isEnd) return;
  put(low_ >> 9 & 1);
  out_->write((low_ >> 7 & 3) | 1, 2);
  // put() has just emptied open_, so these are all that a new start needs.
  low_ = 0;
  range_ = 510;
  isFirst_ = true;
}

// With low_ from 256 to 511 the next bit is not known yet: it is counted in open_, and the bit
// that settles it is followed by its opposites. With two open, put(1) writes 100.
void ArithmeticWriter::renew() {
  for (; range_ < 256; range_ <<= 1, low_ <<= 1) {
    if (low_ < 256) {
      put(0);
    } else if (low_ >= 512) {
      low_ -= 512;
      put(1);
    } else {
      low_ -= 256;
      ++open_;
    }
  }
}

void ArithmeticWriter::put(std::uint32_t bit) {
  if (!isFirst_) out_->bit(bit);
  isFirst_ = false;
  for (; open_ > 0; --open_) out_->bit(1 - bit);
}
