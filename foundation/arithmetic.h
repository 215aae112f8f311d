// Arithmetic that only the library itself uses.
#pragma once

#include "kinemo/arithmetic.h"

inline std::int32_t low32(wide value) { return static_cast<std::int32_t>(value); }
inline std::uint64_t magnitude(wide value) {
  return value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
}

// a * b / divisor, cut or rounded as CompDiv does it. The operands are signed.
std::int32_t UnsignedFixMulDivTrunc(std::int32_t a, std::int32_t b, std::int32_t divisor,
                                    std::int32_t* remainder);

Fixed rFixAdd(Fixed a, Fixed b);  // limited

// The place of the highest bit that is set, or -1.
std::int16_t FirstBit(std::uint32_t x);

// The sum of a[i * strideA] * b[i * strideB]; with a negative count every second term is subtracted.
wide* VectorMultiply(std::int32_t count, const std::int32_t* a, std::int32_t strideA, const std::int32_t* b,
                     std::int32_t strideB, wide* result);
