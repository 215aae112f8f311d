/*
 * Reads and writes whole and decimal numbers as text, with a point as the decimal mark whatever
 * the user's locale says. The writers and StringToNum use Pascal strings, whose first byte is the
 * length, while scanDecimal takes plain characters with a length. Reading stops at the first
 * character that cannot continue the number; scanDecimal can tell where that was, StringToNum
 * cannot.
 */
#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/pascal_text.h"
#include "host/plain_locale.h"
#include "host/text.h"

namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }

}  // namespace

void NumToString(std::int32_t number, unsigned char* text) {
  // Enough for the longest, -2147483648, which has 11 characters.
  char digits[12];
  const char* const end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
  copyText(std::string_view(digits, end), text);
}

void StringToNum(ConstStr255Param text, std::int32_t* number) {
  const auto* at = reinterpret_cast<const char*>(text) + 1;
  const char* const end = at + text[0];
  const bool isNegative = at < end && *at == '-';
  if (at < end && (*at == '-' || *at == '+')) ++at;
  std::int64_t value = 0;
  // Limited at every digit, so a long row of them cannot overflow. 99999999999 ends as 2147483647,
  // and with a minus as -2147483648.
  for (; at < end && isDigit(*at); ++at) value = std::min<std::int64_t>(value * 10 + (*at - '0'), 1LL << 31);
  *number = static_cast<std::int32_t>(isNegative ? -value : std::min<std::int64_t>(value, INT32_MAX));
}

bool scanDecimal(const char* text, Size length, double* number, Size* used) {
  return withoutExceptions([&]() -> bool {
    const char *at = text, *const end = text + length;
    const auto skipDigits = [&] {
      const char* const first = at;
      while (at < end && isDigit(*at)) ++at;
      return at - first;
    };
    while (at < end && std::strchr(" \t\r\n", *at) && *at) ++at;
    const char* const begin = at;
    if (at < end && (*at == '-' || *at == '+')) ++at;
    auto digits = skipDigits();
    if (at < end && *at == '.') {
      ++at;
      digits += skipDigits();
    }
    *number = 0;
    if (used) *used = 0;
    // One digit on either side of the point is enough: ".5" and "5." are numbers, "." and "-" are
    // not.
    if (digits == 0) return false;
    if (at < end && (*at == 'e' || *at == 'E')) {
      const char* const mantissaEnd = at++;
      if (at < end && (*at == '-' || *at == '+')) ++at;
      // An "e" without digits behind it is not part of the number: "2em" gives 2 with one
      // character used.
      if (skipDigits() == 0) at = mantissaEnd;
    }
    *number = strtod_l(std::string(begin, at).c_str(), nullptr, PlainLocale::plain());
    if (used) *used = at - text;
    return true;
  });
}

void printDecimal(double number, int fractionDigits, unsigned char* text) {
  char buffer[255];
  char* const end = buffer + sizeof buffer;
  auto result =
      std::to_chars(buffer, end, number, std::chars_format::fixed, std::clamp(fractionDigits, 0, 100));
  // A large number such as 1e300 does not fit in 255 characters, the most a Pascal string holds,
  // and is written with an exponent.
  if (result.ec != std::errc()) result = std::to_chars(buffer, end, number, std::chars_format::scientific);
  // A zero has no sign, not even one that was rounded to it.
  const bool isZero = std::string_view(buffer, result.ptr).find_first_not_of("-0.") == std::string_view::npos;
  copyText(std::string_view(buffer + (isZero && *buffer == '-'), result.ptr), text);
}
