// Bits in fractions of bits, as films of version 2 have them: the better one is foreseen the less it takes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// How likely a bit is 0, of 2048. It learns from those that came.
using Likelihood = std::uint16_t;
inline constexpr Likelihood evenChance = 1024;

class BitReader {
 public:
  explicit BitReader(std::string_view bytes) : bytes_(bytes) {
    for (int i = 0; i < 5; ++i) shift();
  }
  bool read(Likelihood* likelihood);
  // Whether all bytes, and no more, were needed.
  bool isAtEnd() const { return next_ == bytes_.size(); }

 private:
  void shift() {
    const auto byte = next_ < bytes_.size() ? static_cast<std::uint8_t>(bytes_[next_]) : std::uint8_t{0};
    ++next_;
    code_ = code_ << 8 | byte;
  }
  void fill() {
    constexpr std::uint32_t leastRange = 1 << 24;
    while (range_ < leastRange) {
      range_ <<= 8;
      shift();
    }
  }

  std::string_view bytes_;
  std::size_t next_ = 0;
  std::uint32_t range_ = 0xFFFFFFFF, code_ = 0;
};

// For each of the 33 bits of a pixel, so it is part of the loops that call it. The two ways that a bit can be
// read stay apart to the end: that takes half the time.
inline bool BitReader::read(Likelihood* likelihood) {
  constexpr int likelihoodBits = 11, learningShift = 4;
  const std::uint32_t bound = (range_ >> likelihoodBits) * *likelihood;
  if (code_ >= bound) {
    code_ -= bound;
    range_ -= bound;
    *likelihood = static_cast<Likelihood>(*likelihood - (*likelihood >> learningShift));
    fill();
    return true;
  }
  range_ = bound;
  *likelihood =
      static_cast<Likelihood>(*likelihood + (((1 << likelihoodBits) - *likelihood) >> learningShift));
  fill();
  return false;
}
