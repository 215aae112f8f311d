// Bits in fractions of bits: the better one is foreseen the less it takes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// How likely a bit is 0, of 2048. It learns from those that came.
using Likelihood = std::uint16_t;
inline constexpr Likelihood evenChance = 1024;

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
  explicit BitReader(std::string_view bytes);
  // The given bit does not count.
  bool code(Likelihood* likelihood, bool = false);
  // Whether all bytes, and no more, were needed.
  bool isAtEnd() const { return next_ == bytes_.size(); }

 private:
  void shift();

  std::string_view bytes_;
  std::size_t next_ = 0;
  std::uint32_t range_ = 0xFFFFFFFF, code_ = 0;
};
