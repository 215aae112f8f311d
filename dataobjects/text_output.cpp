/*
 * Formats developer text into a fixed buffer for a procedure or standard output, and turns numbers
 * and codes into strings.
 */
#include "dataobjects/text_output.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "host/plain_locale.h"

void TextOutput::print(const char* format, ...) const {
  const PlainLocale plain;
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  // vsnprintf answers the length of the uncut text: 600 becomes 511 here, and a negative error
  // returns below.
  const int length = std::min<int>(std::vsnprintf(text, sizeof text, format, arguments), sizeof text - 1);
  va_end(arguments);
  if (length <= 0) return;
  if (procedure_) {
    procedure_(text, length);
  } else {
    std::printf("%.*s", length, text);
  }
}

std::string number(double value, std::chars_format format) {
  // The longest fixed result has 317 characters: a sign, 309 digits, a point and 6 decimals.
  char text[400];
  return {text, std::to_chars(text, text + sizeof text, value, format, 6).ptr};
}

std::string fourCharacters(OSType code) {
  const Big<OSType> bytes = code;
  return {reinterpret_cast<const char*>(&bytes), 4};
}
