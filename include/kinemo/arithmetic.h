// Exact arithmetic on 64-bit and fixed-point numbers. Where a result does not fit it is limited, and division
// by zero has an answer; stored times and the geometry of images depend on how each call rounds.
// Every address must be there.
#pragma once

#include "host/types.h"

extern "C" {

// --- 64 bits, modulo 2^64

void CompAdd(const wide* source, wide* destination);  // destination += source
void CompSub(const wide* source, wide* destination);  // destination -= source
void CompNeg(wide* value);
std::int32_t CompCompare(const wide* a, const wide* b);  // -1, 0 or 1
void CompMul(std::int32_t a, std::int32_t b, wide* product);
// To the right for a positive shift, with halves rounded up; else to the left. -64 to 64 bits.
void CompShift(wide* value, std::int32_t shift);
// Of the value as an unsigned number, to the nearest.
std::uint32_t CompSquareRoot(const wide* value);

// --- Division to 32 bits. With a remainder the quotient is cut toward zero and the remainder has the sign of
// the dividend; without one it is rounded, halves away from zero. A quotient that does not fit is limited and
// its remainder 0x80000000.

std::int32_t CompDiv(const wide* dividend, std::int32_t divisor, std::int32_t* remainder);
std::int32_t FixMulDiv(std::int32_t a, std::int32_t b, std::int32_t divisor);  // a * b / divisor
std::int32_t UnsignedFixMulDiv(std::int32_t a, std::int32_t b,
                               std::int32_t divisor);  // the same, also signed

// --- value = value * multiplier / divisor, with nothing lost in between. The first form rounds halves away
// from zero, the second cuts toward zero and answers how much remained, without a sign.

void CompMulDiv(wide* value, std::int32_t multiplier, std::int32_t divisor);
void CompMulDivTrunc(wide* value, std::int32_t multiplier, std::int32_t divisor, std::uint32_t* remainder);

// destination = source * factor, halves rounded up.
void CompFixMul(const wide* source, Fixed factor, wide* destination);

// --- Functions of fixed-point numbers

Fixed FixLog2(Fixed x);  // 0x80000000 for 0 and below
Fixed FixExp2(Fixed x);  // 0x7FFFFFFF when too large
Fixed FixPow(Fixed base, Fixed exponent);
// The sine is answered.
Fract FracSinCos(Fixed degrees, Fract* cosine);

}  // extern "C"
