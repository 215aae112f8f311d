// Text to values, as the conversion of values reads them. The text library's parsers (dataobjects/text) have
// partly the same names, and other rules.
//
// Each answers 0 or unsupportedConversion. `end`, which may be NULL, receives the place behind what was read.
// Only blanks and tabs count as blanks.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/values.h"

namespace coercion {

// Blanks, a sign and digits.
[[nodiscard]] OSErr readWhole(std::int64_t* result, const char* text, std::uint32_t length, const char** end);

// Limited to the range of Fixed.
[[nodiscard]] OSErr CharBuff2Fixed(Fixed* result, const char* text, std::uint32_t length, const char** end);

// Also "inf" and "nan".
[[nodiscard]] OSErr CharBuff2Float64(double* result, const char* text, std::uint32_t length,
                                     const char** end);

// "true", as much of "false" as there is, or a number.
[[nodiscard]] OSErr CharBuff2Boolean(bool* result, const char* text, std::uint32_t length);

// A number with nothing but blanks behind it, or up to four characters: "ab" is 0x00006162.
[[nodiscard]] OSErr CharBuff2OSType(OSType* result, const char* text, std::uint32_t length, const char** end);

// "#ff8000", a name, "65535, 0, 0" or "rgb(65535, 0, 0)".
[[nodiscard]] OSErr CharBuff2RGBColor(RGBColor* result, const char* text, std::uint32_t length,
                                      const char** end);
// A name or the beginning of one; of several the last counts. paramErr when there is none.
[[nodiscard]] OSErr ColorNameToRGBColor(RGBColor* result, const char* text, std::uint32_t length,
                                        const char** end);

// Numbers with commas between them, from `at` on. bufferTooSmall when the text ends where a fixed or a float
// number is expected.
[[nodiscard]] OSErr readFixedList(Fixed* numbers, int count, const char*& at, const char* end);
[[nodiscard]] OSErr readFloatList(float* numbers, int count, const char* at, const char* end);
// Limited to 16 bits.
[[nodiscard]] OSErr readShortList(std::int16_t* numbers, int count, const char* at, const char* end);

}  // namespace coercion
