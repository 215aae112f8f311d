/*
 * Converts integers and decimals to text and back, and works out fixed-point and 64-bit arithmetic
 * at the edges of its ranges. Most cases sit in tables of input and expected result, so a new rule
 * is usually one more row. Results that do not fit are held at the nearest limit in the 32-bit
 * functions, while 64-bit sums wrap around. Halves go up in the fixed-point functions and in
 * WideShift, but away from zero in WideDivide.
 */
#include <gtest/gtest.h>

#include <clocale>
#include <cmath>
#include <cstring>
#include <string>

#include "host/fixed.h"
#include "host/pascal_text.h"
#include "host/text.h"

TEST(Numbers, IntegersAsText) {
  // INT32_MIN is the case to watch: its magnitude does not fit in 32 bits, so it cannot be negated
  // first and printed afterwards.
  for (const std::int32_t number : {0, 42, -7, INT32_MAX, INT32_MIN}) {
    Str255 text;
    std::int32_t back;
    NumToString(number, text);
    EXPECT_EQ(stringOf(text), std::to_string(number));
    StringToNum(text, &back);
    EXPECT_EQ(back, number);
  }
  // Reading stops at the first character that is no digit, and a text without digits gives 0.
  // Twelve characters are written as "\xC" in a literal of its own, since the digits that follow
  // would otherwise be read as part of the hex escape.
  const struct {
    const char* text;
    std::int32_t number;
  } cases[] = {{"\4+12x", 12},
               {"\0", 0},
               {"\1-", 0},
               {"\xC"
                "999999999999",
                INT32_MAX},
               {"\xC"
                "-99999999999",
                INT32_MIN}};
  for (const auto& each : cases) {
    std::int32_t number;
    StringToNum(reinterpret_cast<const unsigned char*>(each.text), &number);
    EXPECT_EQ(number, each.number) << each.text + 1;
  }
}

TEST(Numbers, DecimalsAreReadAndPrintedTheSameInEveryLocale) {
  std::setlocale(LC_ALL, "de_DE.UTF-8");  // where it is installed, a decimal comma
  // Here used counts the characters read, leading blanks included: " \t-0.25e1x" gives 9 and stops
  // at the x. An exponent without digits is not taken, so "3e" uses only 1, and "0x10" is a plain
  // 0 followed by other text.
  const struct {
    const char* text;
    double number;
    Size used;
  } cases[] = {
      {"1.5", 1.5, 3},   {" \t-0.25e1x", -2.5, 9},
      {".5", 0.5, 2},    {"7.", 7, 2},
      {"3e", 3, 1},      {"3e+", 3, 1},
      {"1,5", 1, 1},     {"+4", 4, 2},
      {"0x10", 0, 1},    {"1e999", HUGE_VAL, 5},
      {"1.2.3", 1.2, 3},
  };
  for (const auto& each : cases) {
    double number;
    Size used;
    EXPECT_TRUE(scanDecimal(each.text, std::strlen(each.text), &number, &used)) << each.text;
    EXPECT_EQ(number, each.number) << each.text;
    EXPECT_EQ(used, each.used) << each.text;
  }
  // A failed scan still sets the number, to 0, and the pointer for the used length may be null.
  // Words that strtod would accept, inf and nan, are refused.
  for (const char* text : {"", " ", ".", "-", "e5", "abc", "inf", "nan"}) {
    double number = 1;
    EXPECT_FALSE(scanDecimal(text, std::strlen(text), &number, nullptr)) << text;
    EXPECT_EQ(number, 0) << text;
  }
  double number;
  Size used;
  // The length bounds the scan, not the terminating zero, so only "12" is seen.
  EXPECT_TRUE(scanDecimal("12345", 2, &number, &used));
  EXPECT_EQ(number, 12);

  Str255 text;
  printDecimal(1.5, 3, text);
  EXPECT_EQ(stringOf(text), "1.500");
  printDecimal(-2.999, 2, text);
  EXPECT_EQ(stringOf(text), "-3.00");
  // A minus is dropped when no digit other than 0 is left to print, both for -0.0 and for -0.004
  // at two places.
  printDecimal(-0.0, 0, text);
  EXPECT_EQ(stringOf(text), "0");
  printDecimal(-0.004, 2, text);
  EXPECT_EQ(stringOf(text), "0.00");
  // Written out, this number has 301 digits before the point, more than the 255 characters that a
  // Str255 holds, so the exponent form takes over.
  printDecimal(1e300, 2, text);
  EXPECT_EQ(stringOf(text), "1e+300");
}

TEST(Fixed, RoundsToNearestWithHalvesUpAndStaysInRange) {
  constexpr Fixed one = 0x10000, high = INT32_MAX, low = INT32_MIN;
  EXPECT_EQ(FixMul(3 * one / 2, 5 * one / 2), 15 * one / 4);
  // The smallest Fixed times a half is half a unit, which goes up to 1; the same with a minus goes
  // up to 0.
  EXPECT_EQ(FixMul(1, one / 2), 1);
  EXPECT_EQ(FixMul(-1, one / 2), 0);
  EXPECT_EQ(FixMul(high, 2 * one), high);
  EXPECT_EQ(FixMul(low, 2 * one), low);
  EXPECT_EQ(FracMul(0x40000000, -5), -5);
  EXPECT_EQ(FixDiv(one, 3 * one), 0x5555);
  EXPECT_EQ(FixDiv(2 * one, 3 * one), 0xAAAB);
  EXPECT_EQ(FixDiv(-1, 2 * one), 0);
  EXPECT_EQ(FixDiv(1, -2 * one), 0);
  EXPECT_EQ(FixDiv(3, 2 * one), 2);
  // Division by zero gives the limit on the dividend's side, and a dividend of 0 counts as
  // positive.
  EXPECT_EQ(FixDiv(0, 0), high);
  EXPECT_EQ(FixDiv(-1, 0), low);
  EXPECT_EQ(FixDiv(low, low), one);
  EXPECT_EQ(FixDiv(high, 1), high);
  EXPECT_EQ(FracDiv(one, 2 * one), 0x20000000);
  EXPECT_EQ(FracDiv(low, -1), high);
  EXPECT_EQ(FixRatio(1, 3), 0x5555);
  EXPECT_EQ(FixRatio(-32768, 1), low);
  EXPECT_EQ(X2Fix(-1.5), -3 * one / 2);
  EXPECT_EQ(X2Fix(1e9), high);
  EXPECT_EQ(X2Fix(-1e9), low);
  EXPECT_EQ(X2Fix(NAN), 0);
  EXPECT_EQ(FixRound(3 * one / 2), 2);
  EXPECT_EQ(FixRound(-3 * one / 2), -1);
  // The nearest whole number would be 32768, one more than 16 signed bits hold.
  EXPECT_EQ(FixRound(high), 32767);
  EXPECT_EQ(FracCos(0), 0x40000000);
  EXPECT_EQ(FracSin(0), 0);
  // The angle has only 16 fraction bits while the result has 30, so the tolerance is 0x10000, or
  // 1/16384.
  EXPECT_NEAR(FracSin(X2Fix(M_PI / 6)), 0x20000000, 0x10000);
  for (double angle = -5000; angle < 5000; angle += 0.37) {
    const float single = std::sin(static_cast<float>(angle));
    EXPECT_NEAR(sineOf(static_cast<float>(angle)), single, 1e-6);
    EXPECT_NEAR(sineOf(angle) * sineOf(angle) + cosineOf(angle) * cosineOf(angle), 1, 1e-15);
  }
}

TEST(Fixed, Wide) {
  EXPECT_EQ(WideMultiply(INT32_MIN, INT32_MIN), wide{1} << 62);
  EXPECT_EQ(WideAdd(INT64_MAX, 1), INT64_MIN);
  EXPECT_EQ(WideSubtract(INT64_MIN, 1), INT64_MAX);
  // Positive bits shift right with rounding: 3 by 1 is 1.5 and gives 2, -3 gives -1. Negative bits
  // shift left and lose what leaves the top. Counts of 64 must be handled apart, because C++
  // leaves such a shift of a 64-bit value undefined.
  const struct {
    wide value;
    int bits;
    wide expected;
  } shifts[] = {{3, 1, 2}, {-3, 1, -1}, {INT64_MAX, 63, 1}, {-1, 64, 0}, {wide{1} << 62, -1, INT64_MIN},
                {5, 0, 5}, {1, -64, 0}};
  for (const auto& each : shifts) EXPECT_EQ(WideShift(each.value, each.bits), each.expected) << each.value;

  // Without a remainder pointer the quotient is rounded, with one it is cut towards zero, and the
  // remainder takes the dividend's sign. INT32_MIN as remainder marks a quotient that does not
  // fit. (3 << 31) - 1 by 3 lies just below 2^31: cut, it still fits with remainder 2, but rounded
  // it is held at INT32_MAX.
  const struct {
    wide dividend;
    std::int32_t divisor, rounded, cut, remainder;
  } divisions[] = {
      {11, 2, 6, 5, 1},
      {-11, 2, -6, -5, -1},
      {11, -2, -6, -5, 1},
      {7, 0, INT32_MAX, INT32_MAX, INT32_MIN},
      {-7, 0, INT32_MIN, INT32_MIN, INT32_MIN},
      {wide{3} << 31, 3, INT32_MAX, INT32_MAX, INT32_MIN},
      {(wide{3} << 31) - 1, 3, INT32_MAX, INT32_MAX, 2},
      {INT64_MIN, INT32_MIN, INT32_MAX, INT32_MAX, INT32_MIN},
      {5, INT32_MIN, 0, 0, 5},
  };
  for (const auto& each : divisions) {
    std::int32_t remainder;
    EXPECT_EQ(WideDivide(each.dividend, each.divisor), each.rounded) << each.dividend;
    EXPECT_EQ(WideDivide(each.dividend, each.divisor, &remainder), each.cut) << each.dividend;
    EXPECT_EQ(remainder, each.remainder) << each.dividend;
  }
}
