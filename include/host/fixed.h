// Fixed-point and 64-bit arithmetic. Results are exact, rounded to nearest with halves up and limited to the
// range. Division by zero gives the largest number, or the smallest for a negative dividend.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "host/types.h"

namespace host_detail {

constexpr std::int32_t limited(std::int64_t value) {
  constexpr std::int64_t low = std::numeric_limits<std::int32_t>::min();
  constexpr std::int64_t high = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(value < low ? low : value > high ? high : value);
}

constexpr std::int32_t multiplied(std::int32_t a, std::int32_t b, int fractionBits) {
  return limited((std::int64_t{a} * b + (std::int64_t{1} << (fractionBits - 1))) >> fractionBits);
}

constexpr std::int32_t divided(std::int64_t dividend, std::int64_t divisor) {
  if (divisor == 0) return dividend < 0 ? INT32_MIN : INT32_MAX;
  if (divisor < 0) {
    dividend = -dividend;
    divisor = -divisor;
  }
  const std::int64_t sum = 2 * dividend + divisor, step = 2 * divisor;
  return limited(sum / step - (sum % step < 0));
}

inline std::int32_t scaled(double value, double one) {
  const double nearest = std::floor(value * one + 0.5);
  if (std::isnan(nearest)) return 0;
  if (nearest <= INT32_MIN) return INT32_MIN;
  return nearest >= INT32_MAX ? INT32_MAX : static_cast<std::int32_t>(nearest);
}

// The sine of an angle plus so many right angles. It gives the same bits on all machines, and the emulator of
// the second one lacks an instruction that the C library's sine needs.
constexpr double sine(double radians, int rightAngles) {
  const double turns = radians * 0.63661977236758134308;
  const std::int64_t nearest = static_cast<std::int64_t>(turns < 0 ? turns - 0.5 : turns + 0.5);
  const double whole = static_cast<double>(nearest);
  const double rest = radians - whole * 1.57079632673412561417 - whole * 6.07710050650619224932e-11;
  const std::int64_t quarter = nearest + rightAngles;
  const bool isCosine = quarter & 1;
  double term = isCosine ? 1 : rest, sum = term;
  for (int n = isCosine ? 1 : 2; n < 20; n += 2) {
    term *= -rest * rest / (n * (n + 1));
    sum += term;
  }
  return quarter & 2 ? -sum : sum;
}

}  // namespace host_detail

// Of an angle in radians, which may have some thousand turns.
constexpr double sineOf(double radians) { return host_detail::sine(radians, 0); }
constexpr double cosineOf(double radians) { return host_detail::sine(radians, 1); }

// --- Fixed (16.16) and Fract (2.30)

inline constexpr Fixed fixedOne = 0x10000;  // also normal speed, and all of something that is being done

constexpr Fixed FixMul(Fixed a, Fixed b) { return host_detail::multiplied(a, b, 16); }
constexpr Fract FracMul(Fract a, Fract b) { return host_detail::multiplied(a, b, 30); }
constexpr Fixed FixDiv(Fixed a, Fixed b) { return host_detail::divided(std::int64_t{a} * 0x10000, b); }
constexpr Fract FracDiv(Fract a, Fract b) { return host_detail::divided(std::int64_t{a} * 0x40000000, b); }
constexpr Fixed FixRatio(std::int16_t a, std::int16_t b) {
  return host_detail::divided(std::int64_t{a} * 0x10000, b);
}
inline Fixed X2Fix(double value) { return host_detail::scaled(value, 0x10000); }  // 0 for no number

constexpr std::int16_t FixRound(Fixed value) {
  const std::int32_t nearest = static_cast<std::int32_t>((std::int64_t{value} + 0x8000) >> 16);
  return static_cast<std::int16_t>(nearest > 0x7FFF ? 0x7FFF : nearest);
}

// Sine and cosine of an angle in radians.
inline Fract FracSin(Fixed angle) { return host_detail::scaled(sineOf(angle / 65536.0), 0x40000000); }
inline Fract FracCos(Fixed angle) { return host_detail::scaled(cosineOf(angle / 65536.0), 0x40000000); }

// --- wide

constexpr wide WideMultiply(std::int32_t a, std::int32_t b) { return std::int64_t{a} * b; }

// Both modulo 2^64.
constexpr wide WideAdd(wide a, wide b) {
  return static_cast<wide>(static_cast<std::uint64_t>(a) + static_cast<std::uint64_t>(b));
}
constexpr wide WideSubtract(wide a, wide b) {
  return static_cast<wide>(static_cast<std::uint64_t>(a) - static_cast<std::uint64_t>(b));
}

// To the right and rounded for a positive number of bits, else to the left, where bits are lost.
constexpr wide WideShift(wide value, int bits) {
  if (bits == 0) return value;
  if (bits >= 64 || bits <= -64) return 0;
  if (bits < 0) return static_cast<wide>(static_cast<std::uint64_t>(value) << -bits);
  return (value >> bits) + (value >> (bits - 1) & 1);
}

// Without a remainder the quotient is rounded, halves away from zero; with one it is cut toward zero, and the
// remainder has the dividend's sign. A quotient that does not fit is limited and its remainder 0x80000000.
constexpr std::int32_t WideDivide(wide dividend, std::int32_t divisor, std::int32_t* remainder = nullptr) {
  const bool negative = (dividend < 0) != (divisor < 0);
  const auto d = static_cast<std::uint64_t>(divisor < 0 ? 0 - std::int64_t{divisor} : std::int64_t{divisor});
  std::uint64_t n =
      dividend < 0 ? 0 - static_cast<std::uint64_t>(dividend) : static_cast<std::uint64_t>(dividend);
  if (!remainder) n += d / 2;
  if (n >= d << 31) {
    if (remainder) *remainder = INT32_MIN;
    return negative ? INT32_MIN : INT32_MAX;
  }
  const std::int32_t quotient = static_cast<std::int32_t>(n / d);
  if (remainder) {
    const std::int32_t rest = static_cast<std::int32_t>(n % d);
    *remainder = dividend < 0 ? -rest : rest;
  }
  return negative ? -quotient : quotient;
}
