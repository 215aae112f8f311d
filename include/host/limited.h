// Sums of times that stop at the ends of 64 bits.
#pragma once

#include <cstdint>

inline std::int64_t limitedSum(std::int64_t a, std::int64_t b) {
  std::int64_t sum;
  // A sum overflows only when both have the same sign, so that of `b` tells which end was passed.
  return __builtin_add_overflow(a, b, &sum) ? (b < 0 ? INT64_MIN : INT64_MAX) : sum;
}

inline std::int64_t limitedDifference(std::int64_t a, std::int64_t b) {
  std::int64_t difference;
  // Here the signs differ, so a negative `b` means too large: 0 - INT64_MIN gives INT64_MAX.
  return __builtin_sub_overflow(a, b, &difference) ? (b < 0 ? INT64_MAX : INT64_MIN) : difference;
}

inline std::int64_t limitedProduct(std::int64_t a, std::int64_t b) {
  std::int64_t product;
  // A factor of 0 never overflows, so unlike signs mean too small.
  return __builtin_mul_overflow(a, b, &product) ? ((a < 0) != (b < 0) ? INT64_MIN : INT64_MAX) : product;
}
