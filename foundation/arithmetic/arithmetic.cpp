#include "foundation/arithmetic.h"

#include <bit>
#include <cstdlib>

#include "host/fixed.h"

namespace {

wide negated(wide value) { return WideSubtract(0, value); }

// A product of up to 96 bits.
struct Product {
  std::uint64_t high;  // its upper 64 bits
  std::uint32_t low;
};

Product multiply(std::uint64_t a, std::uint32_t b) {
  const std::uint64_t low = (a & 0xFFFFFFFF) * b;
  return {(a >> 32) * b + (low >> 32), static_cast<std::uint32_t>(low)};
}

constexpr std::uint32_t overflowRemainder = 0x80000000;

// |value * multiplier / divisor| with its remainder. False when it needs more than 63 bits.
bool divideProduct(wide value, std::int32_t multiplier, std::int32_t divisor, std::uint64_t* quotient,
                   std::uint32_t* remainder) {
  const std::uint64_t d = magnitude(divisor);
  const Product product = multiply(magnitude(value), static_cast<std::uint32_t>(magnitude(multiplier)));
  const std::uint64_t high = product.high / d;
  if (high >> 31) return false;
  const std::uint64_t rest = (product.high % d) << 32 | product.low;
  *quotient = high << 32 | rest / d;
  *remainder = static_cast<std::uint32_t>(rest % d);
  return true;
}

bool productIsNegative(wide value, std::int32_t multiplier, std::int32_t divisor) {
  return (value < 0) != ((multiplier < 0) != (divisor < 0));
}

constexpr wide largestQuotient = 0x7FFFFFFF80000000;

// Sixteenths of an octave: 65536 * log2(1 + i / 16) and 65536 * 2^(i / 16), cut off.
constexpr std::int32_t DLOG2TABLE[17] = {0,      0x1663, 0x2B80, 0x3F78, 0x5269, 0x646E,
                                         0x759D, 0x8608, 0x95C0, 0xA4D3, 0xB350, 0xC140,
                                         0xCEAE, 0xDBA4, 0xE829, 0xF446, 0x10000};
constexpr std::int32_t DEXP2TABLE[17] = {0x10000, 0x10B55, 0x1172B, 0x12387, 0x1306F, 0x13DEA,
                                         0x14BFD, 0x15AB0, 0x16A09, 0x17A11, 0x18ACE, 0x19C49,
                                         0x1AE89, 0x1C199, 0x1D581, 0x1EA4A, 0x20000};

// Between two entries; `fraction` has 16 bits.
std::int32_t interpolate(const std::int32_t* table, std::uint32_t fraction) {
  const std::uint32_t i = fraction >> 12 & 0xF;
  const auto part = static_cast<std::int32_t>(fraction & 0xFFF);
  return table[i] + part * (table[i + 1] - table[i]) / 4096;
}

}  // namespace

void CompAdd(const wide* source, wide* destination) { *destination = WideAdd(*destination, *source); }
void CompSub(const wide* source, wide* destination) { *destination = WideSubtract(*destination, *source); }
void CompNeg(wide* value) { *value = negated(*value); }
std::int32_t CompCompare(const wide* a, const wide* b) { return *a < *b ? -1 : *a > *b; }
void CompMul(std::int32_t a, std::int32_t b, wide* product) { *product = WideMultiply(a, b); }
void CompShift(wide* value, std::int32_t shift) { *value = WideShift(*value, shift); }

std::uint32_t CompSquareRoot(const wide* value) {
  const auto number = static_cast<std::uint64_t>(*value);
  std::uint64_t root = 0, rest = number;
  for (std::uint64_t bit = std::uint64_t{1} << 62; bit; bit >>= 2) {
    if (rest >= root + bit) {
      rest -= root + bit;
      root = (root >> 1) + bit;
    } else {
      root >>= 1;
    }
  }
  return static_cast<std::uint32_t>(rest > root && root != 0xFFFFFFFF ? root + 1 : root);
}

std::int32_t CompDiv(const wide* dividend, std::int32_t divisor, std::int32_t* remainder) {
  return WideDivide(*dividend, divisor, remainder);
}
std::int32_t FixMulDiv(std::int32_t a, std::int32_t b, std::int32_t divisor) {
  return WideDivide(WideMultiply(a, b), divisor);
}
std::int32_t UnsignedFixMulDiv(std::int32_t a, std::int32_t b, std::int32_t divisor) {
  return FixMulDiv(a, b, divisor);
}
std::int32_t UnsignedFixMulDivTrunc(std::int32_t a, std::int32_t b, std::int32_t divisor,
                                    std::int32_t* remainder) {
  return WideDivide(WideMultiply(a, b), divisor, remainder);
}

void CompMulDiv(wide* value, std::int32_t multiplier, std::int32_t divisor) {
  if (divisor == 0) {
    *value = INT64_MAX;
  } else if (multiplier == divisor) {
    return;
  } else if (multiplier == negated(divisor)) {
    *value = negated(*value);
  } else {
    const bool isNegative = productIsNegative(*value, multiplier, divisor);
    std::uint64_t quotient = 0;
    std::uint32_t remainder = 0;
    if (divideProduct(*value, multiplier, divisor, &quotient, &remainder)) {
      const std::uint64_t d = magnitude(divisor);
      if (remainder >= d - d / 2) ++quotient;
      *value = static_cast<wide>(quotient);
    } else {
      *value = largestQuotient;
    }
    if (isNegative) *value = negated(*value);
  }
}

void CompMulDivTrunc(wide* value, std::int32_t multiplier, std::int32_t divisor, std::uint32_t* remainder) {
  *remainder = 0;
  if (divisor == 0) {
    *value = 0x7FFFFFFF7FFFFFFF;
    *remainder = overflowRemainder;
  } else if (multiplier == divisor) {
    return;
  } else if (multiplier == negated(divisor)) {
    *value = negated(*value);
  } else {
    const bool isNegative = productIsNegative(*value, multiplier, divisor);
    std::uint64_t quotient = 0;
    if (!divideProduct(*value, multiplier, divisor, &quotient, remainder)) {
      quotient = largestQuotient;
      *remainder = overflowRemainder;
    }
    *value = isNegative ? negated(static_cast<wide>(quotient)) : static_cast<wide>(quotient);
  }
}

void CompFixMul(const wide* source, Fixed factor, wide* destination) {
  const wide value = *source;
  if (factor == fixedOne || factor == 0) {
    *destination = factor ? value : 0;
    return;
  }
  // Cut down for a negative product as well: its magnitude is rounded with halves toward zero.
  const bool isNegative = (value < 0) != (factor < 0);
  Product product = multiply(magnitude(value), static_cast<std::uint32_t>(magnitude(factor)));
  const std::uint32_t half = isNegative ? 0x7FFF : 0x8000;
  const std::uint64_t low = std::uint64_t{product.low} + half;
  product.high += low >> 32;
  const std::uint64_t result = product.high << 16 | (low & 0xFFFFFFFF) >> 16;
  *destination = isNegative ? negated(static_cast<wide>(result)) : static_cast<wide>(result);
}

Fixed FixLog2(Fixed x) {
  if (x <= 0) return INT32_MIN;
  std::int32_t exponent = 0;
  for (; x > 0x1FFFF; x >>= 1) exponent += 0x10000;
  for (; x <= 0xFFFF; x <<= 1) exponent -= 0x10000;
  return exponent + interpolate(DLOG2TABLE, static_cast<std::uint32_t>(x) & 0xFFFF);
}

Fixed FixExp2(Fixed x) {
  const std::int32_t whole = x >> 16;
  if (whole >= 15) return INT32_MAX;
  if (whole < -16) return 0;
  const Fixed power = whole < 0 ? 0x10000 >> -whole : 0x10000 << whole;
  return FixMul(power, interpolate(DEXP2TABLE, static_cast<std::uint32_t>(x) & 0xFFFF));
}

Fixed FixPow(Fixed base, Fixed exponent) { return FixExp2(FixMul(FixLog2(base), exponent)); }

Fract FracSinCos(Fixed degrees, Fract* cosine) {
  constexpr Fixed circle = 360 << 16;
  if (degrees < 0 || degrees >= circle) {
    degrees %= circle;
    if (degrees < 0) degrees += circle;
  }
  // What is turned by quarters stays upright.
  constexpr Fixed quarter = circle / 4;
  constexpr Fract one = 1 << 30, sines[] = {0, one, 0, -one, 0};
  if (degrees % quarter == 0) {
    *cosine = sines[degrees / quarter + 1];
    return sines[degrees / quarter];
  }
  // 51472 / 8192 stands for a circle in radians.
  const Fixed radians = FixMulDiv(degrees, 51472, 360 * 8192);
  *cosine = FracCos(radians);
  return FracSin(radians);
}

Fixed rFixAdd(Fixed a, Fixed b) { return host_detail::limited(std::int64_t{a} + b); }
std::int16_t FirstBit(std::uint32_t x) { return static_cast<std::int16_t>(31 - std::countl_zero(x)); }

wide* VectorMultiply(std::int32_t count, const std::int32_t* a, std::int32_t strideA, const std::int32_t* b,
                     std::int32_t strideB, wide* result) {
  const bool alternates = count < 0;
  *result = 0;
  for (std::int64_t i = 0, terms = std::abs(std::int64_t{count}); i < terms; ++i) {
    const wide term = WideMultiply(a[i * strideA], b[i * strideB]);
    *result = alternates && i % 2 ? WideSubtract(*result, term) : WideAdd(*result, term);
  }
  return result;
}
