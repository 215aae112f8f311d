// How numbers are read, here and in the conversion of values.
#pragma once

#include "host/types.h"

// A whole number without its sign; one that is too large for 64 bits is the largest.
struct ScannedNumber {
  std::int64_t magnitude;
  bool isNegative;
  std::int64_t value() const { return isNegative ? -magnitude : magnitude; }
};

// Reads blanks, a sign and digits, whatever there is of them, and moves `at` behind them.
ScannedNumber scanWhole(const char*& at, const char* end);

// Reads digits with a point among them, in units of 1/65536, cut off. The range is not that of Fixed. False
// at a second point.
bool scanFixed(const char*& at, const char* end, std::int64_t* value);

// Limits a number to the range of a type: 'int8', 'uin8', 'shor', 'ui16', 'long', 'ui32'. False for others.
bool limitToType(OSType type, std::int32_t* value);

// The last column of matrices: 16.16 as 2.30, limited to its range, and back.
Fract fixedToFract(Fixed value);
constexpr Fixed fractToFixed(Fract value) { return value >> 14; }
