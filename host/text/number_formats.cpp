/*
 * Writes numbers after a pattern such as "#,##0.00", converts between double and the 80-bit
 * extended format, and replaces text within a handle. GetSystemNumberParts fills a table of marks
 * from the user's locale, StringToFormatRec reads a pattern with such a table and reduces it to
 * counts of digits, and ExtendedToString prints by those counts. Printing goes through a double,
 * so digits beyond its precision are lost.
 */
#include <langinfo.h>
#include <locale.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "host/text_tools.h"

namespace {

// Tokens are numbered from 1, the table from 0.
char tokenOf(const NumberParts& parts, NumberToken token) {
  return static_cast<char>(parts.tokens[token - 1] & 0xFF);
}

void setToken(NumberParts& parts, NumberToken token, char character) {
  // Without the step through unsigned char, a character from 0x80 up could be extended by its sign
  // and fill the high byte as well.
  parts.tokens[token - 1] = static_cast<std::uint16_t>(static_cast<unsigned char>(character));
}

// How the user writes numbers. `other` stands for a mark that is no single byte.
char userMark(nl_item item, char usual, char other) {
  // The locale is read from the environment at the first call and kept, so later changes are not
  // seen. An empty mark gives `usual`, one of several bytes `other`.
  static const locale_t locale = newlocale(LC_NUMERIC_MASK, "", nullptr);
  const char* const mark = locale ? nl_langinfo_l(item, locale) : "";
  return !mark[0] ? usual : mark[1] ? other : mark[0];
}

}  // namespace

std::int16_t ReplaceText(Handle text, Handle replacement, ConstStr255Param key) {
  return withoutExceptions([&]() -> std::int16_t {
    if (!text || !*text || !replacement || !*replacement || !key || key[0] == 0) return paramErr;
    const std::string what = stringOf(key);
    const std::string with(bytesIn(replacement));
    std::string all(bytesIn(text));
    std::int16_t count = 0;
    for (std::size_t place = all.find(what); place != std::string::npos; place = all.find(what, place)) {
      all.replace(place, what.size(), with);
      // The search goes on behind what was put in, so replacing "a" with "aa" comes to an end.
      place += with.size();
      ++count;
    }
    if (count == 0) return 0;
    // All work is done on a copy; the handle is written once, and not at all if nothing was found.
    const OSErr error = QRMemPtrToXHand(all.data(), text, static_cast<Size>(all.size()));
    return error == noErr ? count : error;
  });
}

bool GetSystemNumberParts(NumberParts* parts) {
  *parts = {};
  parts->version = 1;
  setToken(*parts, leftQuoteToken, '\'');
  setToken(*parts, rightQuoteToken, '\'');
  setToken(*parts, digitToken, '#');
  setToken(*parts, zeroDigitToken, '0');
  setToken(*parts, thousandsToken, userMark(THOUSEP, ',', ' '));
  setToken(*parts, decimalPointToken, userMark(RADIXCHAR, '.', '.'));
  return true;
}

OSErr StringToFormatRec(ConstStr255Param text, const NumberParts* parts, NumberFormat* format) {
  if (!text || !parts || !format) return paramErr;
  *format = {};
  bool isFraction = false;
  for (int i = 1; i <= text[0]; ++i) {
    const char character = static_cast<char>(text[i]);
    const bool isZero = character == tokenOf(*parts, zeroDigitToken);
    // A second decimal point, or a thousands mark behind the first, matches neither of these two
    // branches and is refused unless it also stands for a digit.
    if (character == tokenOf(*parts, decimalPointToken) && !isFraction) {
      isFraction = true;
    } else if (character == tokenOf(*parts, thousandsToken) && !isFraction) {
      format->hasThousands = true;
    } else if (isZero || character == tokenOf(*parts, digitToken)) {
      if (isFraction) ++format->mostFraction;
      // "#,##0.0#" gives thousands, one whole digit at least, and one to two digits of fraction. A
      // zero in the fraction also demands the places before it.
      if (isZero) isFraction ? format->leastFraction = format->mostFraction : ++format->leastWhole;
    } else {
      return paramErr;
    }
  }
  // Set last: a pattern that was refused keeps length 0, which ExtendedToString does not accept.
  format->length = text[0];
  return format->length ? OSErr{noErr} : OSErr{paramErr};
}

Extended80 ExtendedFromDouble(double number) {
  const auto bits = std::bit_cast<std::uint64_t>(number);
  const auto sign = static_cast<std::uint16_t>(bits >> 63 << 15);
  const int exponent = bits >> 52 & 0x7FF;
  // The shift brings the 52 bits below bit 63. The lowest bit of the exponent lands in bit 63 and
  // is cleared, since the extended format has its leading one there.
  const std::uint64_t fraction = bits << 11 & ~(std::uint64_t{1} << 63);
  constexpr std::uint64_t first = std::uint64_t{1} << 63;
  Extended80 result{};
  if (exponent == 0x7FF) {
    result = {static_cast<std::uint16_t>(sign | 0x7FFF), first | fraction};
  } else if (exponent != 0) {
    // The exponents differ in their bias: 1.0 goes from 1023 to 16383, with the mantissa 1 << 63.
    result = {static_cast<std::uint16_t>(sign | (exponent - 1023 + 16383)), first | fraction};
  } else if (fraction == 0) {
    result.exponent = sign;
  } else {
    // Numbers this small have no leading one in a double, but do here: the fraction moves up until
    // its top bit is set, and the exponent falls by as much. The smallest, 2^-1074, moves by 52
    // and gets 15309.
    const int shift = std::countl_zero(fraction);
    result = {static_cast<std::uint16_t>(sign | (1 - 1023 + 16383 - shift)), fraction << shift};
  }
  return result;
}

double DoubleFromExtended(const Extended80& number) {
  const int exponent = number.exponent & 0x7FFF;
  // The mantissa is taken as a whole number, hence 63 more off the exponent: 2^63 with 16383 is 1.
  const double size = std::ldexp(static_cast<double>(std::uint64_t{number.mantissa}), exponent - 16383 - 63);
  return number.exponent & 0x8000 ? -size : size;
}

OSErr ExtendedToString(const Extended80* number, const NumberFormat* format, const NumberParts* parts,
                       Str255 text) {
  return withoutExceptions([&]() -> OSErr {
    if (!number || !format || !parts || format->length == 0) return paramErr;
    const double value = DoubleFromExtended(*number);
    Str255 printed;
    printDecimal(std::fabs(value), format->mostFraction, printed);
    std::string digits(reinterpret_cast<char*>(printed + 1), printed[0]);
    std::string fraction;
    if (const std::size_t point = digits.find('.'); point != std::string::npos) {
      fraction = digits.substr(point + 1);
      digits.resize(point);
    }
    while (fraction.size() > format->leastFraction && fraction.back() == '0') fraction.pop_back();
    // With ".##", 0.5 becomes ".5", but 0 stays "0", as no fraction is left to show.
    if (digits == "0" && format->leastWhole == 0 && !fraction.empty()) digits.clear();
    if (digits.size() < format->leastWhole) digits.insert(0, format->leastWhole - digits.size(), '0');
    if (format->hasThousands) {
      // Marks go in from the right, so the places still to come do not move: 1234567 becomes
      // 1234,567 and then 1,234,567.
      for (std::size_t place = digits.size(); place > 3;) {
        place -= 3;
        digits.insert(place, 1, tokenOf(*parts, thousandsToken));
      }
    }
    // A number that was rounded to zero gets no minus: -0.004 with "0.00" is "0.00".
    const bool isZero = (digits + fraction).find_first_of("123456789") == std::string::npos;
    std::string all = (value < 0 && !isZero ? "-" : "") + digits;
    if (!fraction.empty()) all += tokenOf(*parts, decimalPointToken) + fraction;
    copyText(all, text);
    return noErr;
  });
}
