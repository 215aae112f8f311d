// The library's own formatted printing.
//
//   %d %i %u %x %X  a 32-bit number; "h" takes its low 16 bits, with their sign; "l" and "L" say nothing
//   %c %s %P        a character, a text before a zero, a text behind a length byte
//   %O              a four-character code
//   %F              a Fixed: "1.0", "0.2500"
//   %f              a double: ".5", "3.1"
//
// Between "%" and the letter may stand flags ("+", a blank, "#", "0"), a width, and a precision behind a
// point;
// "*" takes either from the arguments. There is no "-", a width counts only with the flag "0", and a
// precision of p gives whole numbers at least p - 1 digits. %f has p digits behind the point, one without p,
// and at least width - p before it. What is no conversion is printed as it stands, without what was between.
#pragma once

#include <cstdarg>

#include "host/errors.h"
#include "host/types.h"

// Gets the text in pieces of up to 80 bytes. The last byte of the last one is a closing zero.
using DataOutFcn = OSErr (*)(const void* data, std::int32_t count, void* refCon);

// These answer the number of characters, the closing zero not counted.
std::int32_t vstrprintf(DataOutFcn output, void* refCon, const char* format, va_list arguments);
std::int32_t strprintf(DataOutFcn output, void* refCon, const char* format, ...);
// Into memory that has room for all of it.
std::int32_t myvsprintf(char* to, const char* format, va_list arguments);
std::int32_t mysprintf(char* to, const char* format, ...);
// Writes at most `capacity` bytes and answers how many characters it stored. The closing zero is missing when
// they fill the buffer.
std::int32_t charbuffprintf(char* to, std::int32_t capacity, const char* format, ...);
// Cuts the text so that the closing zero fits.
std::int32_t cstringprintf(char* to, std::int32_t capacity, const char* format, ...);
// At most 255 characters behind a length byte.
std::int32_t pstringprintf(unsigned char* to, const char* format, ...);
// Appends to a handle, without the closing zero. Answers an error when the handle cannot grow.
std::int32_t texthandleprintf(Handle text, const char* format, ...);

// What stands between "%" and the letter. 0: not given.
struct FormatSpec {
  std::uint16_t precision, width;
  std::uint8_t zeroPad;    // 2 for "0"
  std::uint8_t sign;       // 1 for "+", 2 for a blank
  std::uint8_t alternate;  // 1 for "#"
  std::uint8_t length;     // 2 for "h", 3 for "l" and "L"
};

// Writes a number as %F does and answers its length. `spec` may be NULL; its width is used up.
std::int32_t ConvertFixedToCString(Fixed value, char* to, FormatSpec* spec);
std::int32_t Fixed2CString(char* to, Fixed value);
