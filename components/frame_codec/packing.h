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

// The first row is the one above the picture, which has no differences.
std::string pack(const std::vector<DifferenceRow>& rows);

// How often each value comes, in 4096ths, and where its part of them begins.
struct Shares {
  struct Part {
    std::uint16_t start = 0, size = 0;
  };
  std::array<Part, 256> parts{};
};
inline constexpr std::size_t valuesOfAPixel = 5;  // whether it has differences, and four of those
inline constexpr std::size_t shareTables = 24;

class Unpacker {
 public:
  Unpacker(std::string_view code, int width);
  // False when the code is damaged.
  bool unpack(const DifferenceRow& above, DifferenceRow* row);
  // Whether all of the code, and no more, was needed.
  bool isAtEnd() const;

 private:
  struct Table : Shares {
    std::array<std::uint8_t, 4096> values{};  // the value whose part this is
  };
  bool readTable(std::string_view* code, Table* table);

  std::vector<Table> tables_;
  bool hasAlpha_ = false;  // else none of its differences needs to be read: mostly so
  std::array<std::uint32_t, valuesOfAPixel> states_{};
  std::vector<std::uint16_t> words_;  // and as many zeroes as a row can take
  std::size_t count_ = 0, next_ = 0;
};
