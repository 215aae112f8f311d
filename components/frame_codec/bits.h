// Bits in fractions of bits: the better one is foreseen the less it takes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// How likely a bit is 0, of 2048. It learns from those that came.
using Likelihood = std::uint16_t;
inline constexpr Likelihood evenChance = 1024;

inline constexpr int likelihoodBits = 11;
inline constexpr std::uint32_t leastRange = 1 << 24;
inline void learn(Likelihood* likelihood, bool bit) {
  constexpr int learningShift = 4;
  if (bit) {
    *likelihood = static_cast<Likelihood>(*likelihood - (*likelihood >> learningShift));
  } else {
    *likelihood =
        static_cast<Likelihood>(*likelihood + (((1 << likelihoodBits) - *likelihood) >> learningShift));
  }
}

// The two have the same functions, so that one description of a format serves both.
class BitWriter {
 public:
  explicit BitWriter(std::string* bytes) : bytes_(bytes) {}
  bool code(Likelihood* likelihood, bool bit);
  void end();

 private:
  void shift();

  std::string* bytes_;
  std::uint64_t low_ = 0;
  std::uint32_t range_ = 0xFFFFFFFF;
  std::uint8_t last_ = 0;       // it may still change
  std::uint64_t carriers_ = 1;  // that one, and the bytes 0xFF behind it
};

class BitReader {
 public:
  explicit BitReader(std::string_view bytes) : bytes_(bytes) {
    for (int i = 0; i < 5; ++i) shift();
  }
  // The given bit does not count.
  bool code(Likelihood* likelihood, bool = false);
  // Whether all bytes, and no more, were needed.
  bool isAtEnd() const { return next_ == bytes_.size(); }

 private:
  void shift() {
    const auto byte = next_ < bytes_.size() ? static_cast<std::uint8_t>(bytes_[next_]) : std::uint8_t{0};
    ++next_;
    code_ = code_ << 8 | byte;
  }

  void fill() {
    while (range_ < leastRange) {
      range_ <<= 8;
      shift();
    }
  }

  std::string_view bytes_;
  std::size_t next_ = 0;
  std::uint32_t range_ = 0xFFFFFFFF, code_ = 0;
};

// For each of the 33 bits of a pixel, so they are part of the loops that call them. The two ways that a bit
// can be read stay apart to the end: that takes half the time.

inline bool BitWriter::code(Likelihood* likelihood, bool bit) {
  const std::uint32_t bound = (range_ >> likelihoodBits) * *likelihood;
  if (bit) {
    low_ += bound;
    range_ -= bound;
  } else {
    range_ = bound;
  }
  learn(likelihood, bit);
  while (range_ < leastRange) {
    range_ <<= 8;
    shift();
  }
  return bit;
}

inline bool BitReader::code(Likelihood* likelihood, bool) {
  const std::uint32_t bound = (range_ >> likelihoodBits) * *likelihood;
  const bool bit = code_ >= bound;
  if (bit) {
    code_ -= bound;
    range_ -= bound;
    learn(likelihood, true);
    fill();
    return true;
  }
  range_ = bound;
  learn(likelihood, false);
  fill();
  return false;
}
