/*
 * Reads numbers, Booleans, codes and colours from characters that are given by a start and a
 * length, so no closing zero is needed. readWhole does the digits for the Boolean, the code, the
 * colour and the 16-bit numbers, while fixed and floating numbers have scanners of their own.
 * Lists go through one loop, readList, which is handed the reader for a single number. The readers
 * are chained by `end`: where one stopped, the next goes on.
 */
#include "dataobjects/coercion/parsers.h"

#include <algorithm>
#include <charconv>

#include "dataobjects/text/parsers.h"
#include "dataobjects/text/scan.h"
#include "dataobjects/text/strings.h"
#include "host/cut.h"
#include "host/text.h"

namespace coercion {

// Stores a number and the place it came to even when it fails, so callers have to look at the
// answer first.
OSErr readWhole(std::int64_t* result, const char* text, std::uint32_t length, const char** end) {
  const char* at = text;
  *result = scanWhole(at, text + length).value();
  if (end) *end = at;
  // The last character taken must be a digit; a sign or blanks alone are no number. The first test
  // keeps at[-1] from reading in front of the text.
  return at != text && isDigit(at[-1]) ? noErr : unsupportedConversion;
}

OSErr CharBuff2Fixed(Fixed* result, const char* text, std::uint32_t length, const char** end) {
  *result = 0;
  const char* at = SkipCharBuffWhite(text, &length);
  const bool isNegative = length > 0 && *at == '-';
  // The length is lowered before the call so that it fits at + 1. Blanks behind the sign are
  // skipped too: "- 2.5" is -2.5.
  if (length > 0 && (*at == '-' || *at == '+')) at = SkipCharBuffWhite(at + 1, &--length);
  // A digit must follow at once or behind a point, so ".5" is a number and "." or "-" is not.
  const char* const digits = length > 0 && *at == '.' ? at + 1 : at;
  if (digits >= at + length || !isDigit(*digits)) return unsupportedConversion;
  std::int64_t value = 0;
  // The sign is applied in 64 bits and the limit comes last, because the two sides of Fixed
  // differ: -0x80000000 fits, 0x80000000 does not.
  if (!scanFixed(at, at + length, &value)) return unsupportedConversion;
  *result = static_cast<Fixed>(std::clamp<std::int64_t>(isNegative ? -value : value, INT32_MIN, INT32_MAX));
  if (end) *end = at;
  return noErr;
}

OSErr CharBuff2Float64(double* result, const char* text, std::uint32_t length, const char** end) {
  const char* at = SkipCharBuffWhite(text, &length);
  Size used = 0;
  double value = 0;
  if (scanDecimal(at, static_cast<Size>(length), &value, &used)) {
    at += used;
  } else {
    // No digits: only words are left.
    const char* const last = at + length;
    // from_chars knows a minus but no plus, so the plus is dropped here. Before a minus it stays,
    // or "+-inf" would pass as "-inf".
    if (last - at > 1 && *at == '+' && at[1] != '-') ++at;
    const auto [behind, error] = std::from_chars(at, last, value);
    if (error != std::errc()) return unsupportedConversion;
    at = behind;
  }
  *result = value;
  if (end) *end = at;
  return noErr;
}

OSErr CharBuff2Boolean(bool* result, const char* text, std::uint32_t length) {
  std::uint32_t rest = length;
  // The text library's parser tries the words. When it fails, `rest` tells how much is left, and
  // the number is read from there.
  if (::CharBuff2Boolean(result, text, &rest) == noErr) return noErr;
  const char *const last = text + length, *at = last - rest;
  std::int64_t number = 0;
  if (readWhole(&number, at, rest, &at) != noErr) return unsupportedConversion;
  // "12 " is true, "12 x" is refused.
  if (std::find_if_not(at, last, isBlank) != last) return unsupportedConversion;
  *result = number != 0;
  return noErr;
}

OSErr CharBuff2OSType(OSType* result, const char* text, std::uint32_t length, const char** end) {
  *result = 0;
  const char* at = SkipCharBuffWhite(text, &length);
  if (length > 0 && (isDigit(*at) || *at == '+' || *at == '-')) {
    // Limited from INT32_MIN to UINT32_MAX, so that "-1" and "4294967295" both give 0xFFFFFFFF.
    std::int64_t number = 0;
    const char* behind = at;
    const OSErr error = readWhole(&number, at, length, &behind);
    // "2vuy" is a code.
    if (std::all_of(behind, at + length, isBlank)) {
      *result = static_cast<OSType>(std::clamp<std::int64_t>(number, INT32_MIN, UINT32_MAX));
      if (end) *end = behind;
      return error;
    }
  }
  // With "2vuy" the digits end before the "v", so all four characters are taken: 0x32767579. An
  // empty text gives 0 without an error.
  for (std::uint32_t count = std::min(length, 4u); count > 0; --count) {
    *result = *result << 8 | static_cast<unsigned char>(*at++);
  }
  if (end) *end = at;
  return noErr;
}

// False when there is another number of digits than a colour can have.
static bool readHexColor(RGBColor* result, const char* digits, const char* last, const char** end) {
  const auto isHexDigit = [](char c) { return isDigit(c) || (upperCase(c) >= 'A' && upperCase(c) <= 'F'); };
  const char* const behind = std::find_if_not(digits, last, isHexDigit);
  const auto count = behind - digits;
  // One to four digits for each part: the six of "ff8000" are cut into "ff", "80" and "00".
  if (count != 3 && count != 6 && count != 9 && count != 12) return false;
  for (std::uint16_t* component : {&result->red, &result->green, &result->blue}) {
    *component = colorPart(digits, static_cast<std::uint32_t>(count / 3));
    digits += count / 3;
  }
  if (end) *end = behind;
  return true;
}

OSErr CharBuff2RGBColor(RGBColor* result, const char* text, std::uint32_t length, const char** end) {
  const char *at = text, *const last = text + length;
  // With a wrong number of digits nothing has been stored yet, and the text goes on to the other
  // forms.
  if (length > 1 && *text == '#' && readHexColor(result, text + 1, last, end)) return noErr;
  if (ColorNameToRGBColor(result, text, length, end) == noErr) return noErr;

  const bool hasPrefix = length >= 4 && kmstrncasecmp(text, "rgb(", 4) == 0;
  if (hasPrefix) at += 4;
  for (std::uint16_t* component : {&result->red, &result->green, &result->blue}) {
    std::int64_t number = 0;
    // The parts are stored as they are read, so a later failure leaves the colour partly changed.
    if (readWhole(&number, at, static_cast<std::uint32_t>(last - at), &at) != noErr)
      return unsupportedConversion;
    *component = static_cast<std::uint16_t>(std::clamp<std::int64_t>(number, 0, 65535));
    at = std::find_if_not(at, last, isBlank);
    // A comma is needed behind red and green. Behind blue the text may go on, and `end` shows the
    // caller where.
    if (component != &result->blue && (at == last || *at++ != ',')) return unsupportedConversion;
  }
  // The bracket must be closed only if "rgb(" opened it; blanks before it were skipped in the
  // loop.
  if (hasPrefix && (at == last || *at++ != ')')) return unsupportedConversion;
  if (end) *end = at;
  return noErr;
}

OSErr ColorNameToRGBColor(RGBColor* result, const char* text, std::uint32_t length, const char** end) {
  // Longer texts are not compared at all, so a name is found only if the text ends with it or
  // within it.
  if (length == 0 || length > 7) return paramErr;
  OSErr error = paramErr;
  for (const ColorName& color : colorNames) {
    const char* behind = nullptr;
    if (kmstrncasecmp(text, color.name, length, &behind) != 0) continue;
    *result = color.color;
    if (end) *end = behind;
    error = noErr;
  }
  return error;
}

// `usedUp` is the answer when the text ends where a number is expected.
template <typename Number, typename Read>
static OSErr readList(Number* numbers, int count, const char*& at, const char* end, OSErr usedUp, Read read) {
  for (int i = 0; i < count; ++i) {
    // A missing comma is unsupportedConversion, even at the end of the text. For three numbers
    // "1,2" fails here, while "1,2," passes and ends with `usedUp` on the next line.
    if (i > 0 && (at == end || *at++ != ',')) return unsupportedConversion;
    if (at == end) return usedUp;
    const OSErr error = read(&numbers[i], at, static_cast<std::uint32_t>(end - at), &at);
    if (error != noErr) return error;
    at = std::find_if_not(at, end, isBlank);
  }
  return noErr;
}

// `at` is a reference, so the caller can go on behind the list. The other two lists work on a
// copy.
OSErr readFixedList(Fixed* numbers, int count, const char*& at, const char* end) {
  return readList(numbers, count, at, end, bufferTooSmall, CharBuff2Fixed);
}

static OSErr ConvertCharBuffToFloat32(float* result, const char* text, std::uint32_t length,
                                      const char** end) {
  double value = 0;
  const OSErr error = CharBuff2Float64(&value, text, length, end);
  if (error == noErr) *result = static_cast<float>(value);
  return error;
}

OSErr readFloatList(float* numbers, int count, const char* at, const char* end) {
  return readList(numbers, count, at, end, bufferTooSmall, ConvertCharBuffToFloat32);
}

OSErr readShortList(std::int16_t* numbers, int count, const char* at, const char* end) {
  const auto readShort = [](std::int16_t* result, const char* text, std::uint32_t length,
                            const char** behind) {
    std::int64_t value = 0;
    const OSErr error = readWhole(&value, text, length, behind);
    *result = cut(value);
    return error;
  };
  // Here a text that ends too early gets the same error as one that is malformed.
  return readList(numbers, count, at, end, unsupportedConversion, readShort);
}

}  // namespace coercion
