// How numbers, records and Booleans look as text. (The text library prints the same values in other forms.)
#pragma once

#include "kinemo/errors.h"
#include "kinemo/values.h"

namespace coercion {

// Each writes a text without a closing zero and tells its length. bufferTooSmall.

// "7", "2.5", "0.333": up to three digits behind the point.
[[nodiscard]] OSErr Float64ToCharBuff(std::uint32_t capacity, char* buffer, double value,
                                      std::uint32_t* length);
// Three rows of three numbers, each row on a line.
[[nodiscard]] OSErr Matrix2CharBuff(std::uint32_t capacity, char* buffer, const MatrixRecord& matrix,
                                    std::uint32_t* length);
// "7.0", "1.2.3 a12"
[[nodiscard]] OSErr BCDVersion2CharBuff(std::uint32_t capacity, char* buffer, std::uint32_t version,
                                        std::uint32_t* length);

// The text of a value that is no text itself.
struct TextForm {
  char characters[512];
  std::uint32_t length = 0;

  // unsupportedConversion for types without a text.
  [[nodiscard]] OSErr write(OSType type, const void* value);

 private:
  void add(char c) { characters[length++] = c; }
  template <typename T>
  void addWhole(T number);
  void addWhole(std::initializer_list<std::int32_t> numbers);
  [[nodiscard]] OSErr addReal(std::initializer_list<double> numbers);
};

}  // namespace coercion
