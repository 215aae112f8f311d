/*
 * Checks integer and fixed-point arithmetic at the places where results are easily wrong: halves,
 * negative values, division by zero and overflow. The larger tests run tables in which one input
 * has both a rounded and a cut result, since the functions differ in just that. Expected values
 * are written out, so a change of rounding shows at once.
 */
#include "foundation/arithmetic.h"

#include <gtest/gtest.h>

namespace {
// Stands in the remainder before each call, so a function that does not write it fails the
// comparison.
constexpr std::int32_t noRemainder = 0x12345678;
wide shifted(wide value, int shift) {
  CompShift(&value, shift);
  return value;
}
}  // namespace

TEST(Arithmetic, DivisionToThirtyTwoBits) {
  // Without a place for the remainder the quotient is rounded, halves away from zero; with one it
  // is cut: 11 / 2 gives 6, or 5 with 1 left. 3 * 2^31 / 3 is 2^31, one too large, so it gives the
  // limit and INT32_MIN as remainder.
  const struct {
    wide dividend;
    std::int32_t divisor, rounded, cut, remainder;
  } cases[] = {
      {11, 2, 6, 5, 1},
      {-11, 2, -6, -5, -1},
      {7, 0, INT32_MAX, INT32_MAX, INT32_MIN},
      {-7, 0, INT32_MIN, INT32_MIN, INT32_MIN},
      {3LL << 31, 3, INT32_MAX, INT32_MAX, INT32_MIN},
      {(3LL << 31) - 1, 3, INT32_MAX, INT32_MAX, 2},
      {-6, -4, 2, 1, -2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.dividend);
    std::int32_t remainder = noRemainder;
    EXPECT_EQ(CompDiv(&c.dividend, c.divisor, nullptr), c.rounded);
    EXPECT_EQ(CompDiv(&c.dividend, c.divisor, &remainder), c.cut);
    EXPECT_EQ(remainder, c.remainder);
  }
  EXPECT_EQ(FixMulDiv(0x10000, 3, 2), 0x18000);
  EXPECT_EQ(FixMulDiv(0, 5, 0), INT32_MAX);
  EXPECT_EQ(FixMulDiv(-1, 5, 0), INT32_MIN);
  // This one wraps instead of stopping at a limit: 0xFFFFFFFF * 5 keeps the low bits 0xFFFFFFFB,
  // which is -5.
  EXPECT_EQ(UnsignedFixMulDiv(-1, 5, 1), -5);
}

TEST(Arithmetic, MultiplyThenDivideLosesNothingBetween) {
  const wide large = (1LL << 33) - 1;
  // The remainder belongs to the magnitude: -30 / 4 is cut to -7 and leaves 2, not -2. INT64_MIN *
  // 600 / 600 comes back whole only if the product has more than 64 bits.
  const struct {
    wide value;
    std::int32_t multiplier, divisor;
    wide rounded, cut;
    std::uint32_t remainder;
  } cases[] = {
      {10, 3, 4, 8, 7, 2},
      {-10, 3, 4, -8, -7, 2},
      {5, 1, 0, INT64_MAX, 0x7FFFFFFF7FFFFFFF, 0x80000000},
      {1LL << 62, 4, 1, 0x7FFFFFFF80000000, 0x7FFFFFFF80000000, 0x80000000},
      {-(1LL << 62), 4, 1, -0x7FFFFFFF80000000, -0x7FFFFFFF80000000, 0x80000000},
      {large, 3, 2, 3LL * (1LL << 32) - 1, 3LL * (1LL << 32) - 2, 1},
      {77, -9, 9, -77, -77, 0},
      {INT64_MIN, 600, 600, INT64_MIN, INT64_MIN, 0},
      {1, INT32_MIN, 3, -715827883, -715827882, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    wide rounded = c.value, cut = c.value;
    std::uint32_t remainder = noRemainder;
    CompMulDiv(&rounded, c.multiplier, c.divisor);
    CompMulDivTrunc(&cut, c.multiplier, c.divisor, &remainder);
    EXPECT_EQ(rounded, c.rounded);
    EXPECT_EQ(cut, c.cut);
    EXPECT_EQ(remainder, c.remainder);
  }
}

TEST(Arithmetic, RoundingOfShiftsRootsAndFixedProducts) {
  EXPECT_EQ(shifted(3, 1), 2);
  // Halves go up, not away from zero: -1.5 becomes -1. A negative shift goes left and may run into
  // the sign bit.
  EXPECT_EQ(shifted(-3, 1), -1);
  EXPECT_EQ(shifted(-1, 64), 0);
  EXPECT_EQ(shifted(1LL << 62, -1), INT64_MIN);
  for (const auto& [value, root] : {std::pair<wide, std::uint32_t>{2, 1}, {3, 2}, {-1, 0xFFFFFFFF}, {0, 0}}) {
    EXPECT_EQ(CompSquareRoot(&value), root) << value;
  }
  for (const auto& [value, product] : {std::pair<wide, wide>{3, 2}, {-3, -1}, {1LL << 40, 1LL << 39}}) {
    wide result = 0;
    CompFixMul(&value, 0x8000, &result);
    EXPECT_EQ(result, product) << value;
  }
}

TEST(Arithmetic, FunctionsOfFixedPointNumbers) {
  constexpr Fixed one = 0x10000;
  EXPECT_EQ(FixLog2(one), 0);
  EXPECT_EQ(FixLog2(one / 2), -one);
  EXPECT_EQ(FixLog2(3 * one), 0x195C0);
  EXPECT_EQ(FixLog2(0), INT32_MIN);
  // 2^0.5 * 65536 is 92681.9 and is cut to 92681. 2^15 is just above the largest Fixed, and 2^-16
  // is its smallest step.
  EXPECT_EQ(FixExp2(one / 2), 0x16A09);
  EXPECT_EQ(FixExp2(15 * one), INT32_MAX);
  EXPECT_EQ(FixExp2(-16 * one), 1);
  EXPECT_EQ(FixExp2(-17 * one), 0);
  EXPECT_EQ(FixPow(4 * one, 2 * one), 16 * one);
  // The two start out different, so they can be equal later only if the calls write them.
  Fract cosine = 0, sameCosine = 1;
  EXPECT_EQ(FracSinCos(-90 * one, &cosine), FracSinCos(270 * one, &sameCosine));
  EXPECT_EQ(cosine, sameCosine);
  EXPECT_EQ(FracSinCos(360 * one, &cosine), 0);
  EXPECT_EQ(cosine, 0x40000000);
  EXPECT_EQ(rFixAdd(INT32_MIN, INT32_MIN), INT32_MIN);
  EXPECT_EQ(FirstBit(0), -1);
  EXPECT_EQ(FirstBit(0x80000000), 31);
}

TEST(Arithmetic, SumsOfProducts) {
  const std::int32_t a[] = {1, 9, 2, 9, 3}, b[] = {10, 20, 30};
  wide sum = 0;
  EXPECT_EQ(*VectorMultiply(3, a, 2, b, 1, &sum), 140);
  // A negative count alternates the signs and starts from zero again: 10 - 40 + 90. The step of 2
  // skips the nines in a.
  EXPECT_EQ(*VectorMultiply(-3, a, 2, b, 1, &sum), 60);
}
