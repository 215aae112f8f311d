// Text to values, as the conversion of values reads them. The text library's parsers (dataobjects/text) have
// other rules.
//
// Each answers 0 or unsupportedConversion. `end`, which may be NULL, receives the place behind what was read.
// Only blanks and tabs count as blanks.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/values.h"

// Blanks, a sign and digits, of which some must be there; without digits the number is 0.
OSErr parseWhole(std::int64_t* result, const char* text, std::uint32_t length, const char** end);

// Limited to the range of Fixed. 0 for a text that begins with something else.
OSErr parseFixed(Fixed* result, const char* text, std::uint32_t length, const char** end);

// Also "inf" and "nan".
OSErr parseDouble(double* result, const char* text, std::uint32_t length, const char** end);

// "true", as much of "false" as there is, or a number.
OSErr parseBoolean(bool* result, const char* text, std::uint32_t length);

// A number, or up to four characters: "ab" is 0x00006162.
OSErr parseCode(OSType* result, const char* text, std::uint32_t length, const char** end);

// "#ff8000" (components up to 255), a name, "65535, 0, 0" or "rgb(65535, 0, 0)".
OSErr parseColor(RGBColor* result, const char* text, std::uint32_t length, const char** end);
// A name or the beginning of one; of several the last counts. paramErr when there is none.
OSErr parseColorName(RGBColor* result, const char* text, std::uint32_t length, const char** end);

// Numbers with commas between them, from `at` on. bufferTooSmall when the text ends where a fixed or a float
// number is expected.
OSErr parseFixedList(Fixed* numbers, int count, const char*& at, const char* end);
OSErr parseFloatList(float* numbers, int count, const char* at, const char* end);
// Limited to 16 bits.
OSErr parseShortList(std::int16_t* numbers, int count, const char* at, const char* end);
