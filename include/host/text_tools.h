// Texts with replacements, and numbers as the user's country writes them.
#pragma once

#include "host/types.h"

// Replaces the key wherever it stands in a text. Answers how often, or an error below 0; then the text is as
// it was.
std::int16_t ReplaceText(Handle text, Handle replacement, ConstStr255Param key);

// --- Number formats

// The characters that numbers are written with, in the layout of the international resource: token k is the
// low byte at 2 * k + 1.
enum NumberToken : std::int16_t {
  leftQuoteToken = 1,
  rightQuoteToken = 2,
  digitToken = 5,      // a digit, nothing where there is none
  zeroDigitToken = 6,  // a digit, 0 where there is none
  thousandsToken = 10,
  decimalPointToken = 14,
};
struct NumberParts {
  Big<std::int16_t> version;
  Big<std::uint16_t> tokens[31];
  std::uint8_t others[108];
};
static_assert(sizeof(NumberParts) == 172);
// The system's own, a copy. False: there is none.
bool GetSystemNumberParts(NumberParts* parts);

// A format that was read from text made of those characters.
struct NumberFormat {
  std::uint8_t length;  // 0: no format
  std::uint8_t leastWhole, leastFraction, mostFraction;
  bool hasThousands;
  std::uint8_t others[3];
};
// paramErr for a text that is no format.
OSErr StringToFormatRec(ConstStr255Param text, const NumberParts* parts, NumberFormat* format);

// A number of 80 bits: sign and exponent, and a mantissa with its first bit.
struct Extended80 {
  Big<std::uint16_t> exponent;
  Big<std::uint64_t> mantissa;
};
static_assert(sizeof(Extended80) == 10);
Extended80 ExtendedFromDouble(double number);
double DoubleFromExtended(const Extended80& number);

// Rounds to the digits that the format has.
OSErr ExtendedToString(const Extended80* number, const NumberFormat* format, const NumberParts* parts,
                       Str255 text);
