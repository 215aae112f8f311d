// The differences of a picture as code and back, each the shorter the more often it comes (format.md).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

using Difference = std::int8_t;

// Four for each pixel of a row. A pixel without differences stands before it, and one behind it.
using DifferenceRow = std::vector<Difference>;
inline DifferenceRow rowWithoutDifferences(int width) {
  return DifferenceRow(4 * (static_cast<std::size_t>(width) + 2));
}

// How often each value comes, in 4096ths, and where its part of them begins.
struct Shares {
  struct Part {
    std::uint16_t start = 0, size = 0;
  };
  std::array<Part, 256> parts{};
};
inline constexpr std::size_t valuesOfAPixel = 5;  // whether it has differences, and four of those
inline constexpr std::size_t shareTables = 24;

// The code of a picture, in strips of so many rows. The first row is the one above the picture, which has no
// differences; none of it has an influence on another strip.
std::string pack(const std::vector<DifferenceRow>& rows, std::size_t stripRows);

// What all strips of a picture are read with.
class Tables {
 public:
  struct Table : Shares {
    std::array<std::uint8_t, 4096> values{};  // the value whose part this is
  };

  // Takes them from the beginning of the code. False when that is damaged.
  bool take(std::string_view* code);
  const Table* data() const { return tables_.data(); }
  bool hasAlpha() const { return hasAlpha_; }

 private:
  std::vector<Table> tables_;
  bool hasAlpha_ = false;  // else none of its differences needs to be read: mostly so
};

class Unpacker {
 public:
  // The tables must stay for as long.
  Unpacker(const Tables& tables, std::string_view strip, int width);
  // False when the code is damaged.
  bool unpack(const DifferenceRow& above, DifferenceRow* row);
  // Whether all of the code, and no more, was needed.
  bool isAtEnd() const;

 private:
  const Tables& tables_;
  std::array<std::uint32_t, valuesOfAPixel> states_{};
  std::vector<std::uint16_t> words_;  // and as many zeroes as a row can take
  std::size_t count_ = 0, next_ = 0;
};

// Takes the next strip from the code, which begins with its length.
bool takeStrip(std::string_view* code, std::string_view* strip);
