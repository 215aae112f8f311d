// Bits as H.264 and H.265 have them in their parameter sets and frames.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Behind the end there are zeros.
class BitReader {
 public:
  // With a byte of 3 behind two zeros, which only keeps these from looking like the beginning of something.
  explicit BitReader(std::string_view stored);
  std::uint32_t read(int count);
  void skip(int count) { place_ += static_cast<std::size_t>(count); }
  std::size_t place() const { return place_; }
  bool flag() { return read(1); }
  // A number behind as many zeros as it has further bits.
  std::uint32_t number();
  std::int32_t signedNumber();

 private:
  std::string bytes_;
  std::size_t place_ = 0;
};

// What a parameter set says of its colours: whether black is 0, as in the pictures of some cameras, and not 16.
bool readsFullRange(BitReader& bits);

class BitWriter {
 public:
  void write(std::uint32_t value, int count);
  void number(std::uint32_t value);
  void signedNumber(std::int32_t value);
  void bit(std::uint32_t value);
  void fill(std::uint32_t value);
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  std::size_t used_ = 0;
};

// What could be taken for the beginning of something gets a byte in between.
std::string guarded(const std::string& bytes);

// --- Arithmetic coding, in which a bit takes the less room the more it is expected

struct Expectation {
  int state;    // 0 to 62, the more the surer
  bool likely;  // which bit it is
};
Expectation expectationAt(int slope, int offset, int quantizer);

class ArithmeticWriter {
 public:
  explicit ArithmeticWriter(BitWriter* out) : out_(out) {}

  void write(bool bit, Expectation& expected);
  // Bits of which nothing is expected.
  void writeEven(std::uint32_t value, int count);
  // Whether something ends here; then all that was held back is written, and a 1 behind it.
  void writeEnd(bool isEnd);

 private:
  void renew();
  void put(std::uint32_t bit);

  BitWriter* const out_;
  std::uint32_t low_ = 0, range_ = 510;
  int open_ = 0;
  bool isFirst_ = true;
};
