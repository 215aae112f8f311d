/*
 * Reads numbers from a bounded range of characters without leaving 64 bits, moving the caller's
 * position behind what was read, and fits values to the range of a narrower type.
 */
#include "dataobjects/text/scan.h"

#include <algorithm>

#include "dataobjects/text/strings.h"

ScannedNumber scanWhole(const char*& at, const char* end) {
  while (at < end && isBlank(*at)) ++at;
  ScannedNumber number = {0, at < end && *at == '-'};
  if (at < end && (*at == '-' || *at == '+')) ++at;
  for (; at < end && isDigit(*at); ++at) {
    const int digit = *at - '0';
    // The test comes before the multiplication, which could overflow; once at the largest value
    // the number stays there.
    number.magnitude =
        number.magnitude > (INT64_MAX - digit) / 10 ? INT64_MAX : number.magnitude * 10 + digit;
  }
  return number;
}

bool scanFixed(const char*& at, const char* end, std::int64_t* value) {
  std::int64_t whole = 0;
  // The cap leaves room for the next digit and the shift by 16.
  for (; at < end && isDigit(*at); ++at) whole = std::min<std::int64_t>(whole * 10 + (*at - '0'), 1LL << 40);
  *value = whole << 16;
  if (at == end || *at != '.') return true;
  // 13 digits are all that the product below has room for, and more than 16 bits can show.
  std::int64_t fraction = 0, unit = 1;
  for (++at; at < end && isDigit(*at); ++at) {
    // Further digits are stepped over but not counted. ".25" has fraction 25 and unit 100, hence
    // 25 * 65536 / 100 = 16384.
    if (unit == 10'000'000'000'000) continue;
    fraction = fraction * 10 + (*at - '0');
    unit *= 10;
  }
  *value += (fraction << 16) / unit;
  return at == end || *at != '.';
}

bool limitToType(OSType type, std::int32_t* value) {
  switch (type) {
    case 'int8':
      *value = std::clamp(*value, -128, 127);
      return true;
    case 'uin8':
      *value = std::clamp(*value, 0, 255);
      return true;
    case 'shor':
      *value = std::clamp(*value, -32768, 32767);
      return true;
    case 'ui16':
      *value = std::clamp(*value, 0, 65535);
      return true;
    case 'long':
    case 'ui32':
      return true;
  }
  return false;
}

Fract fixedToFract(Fixed value) {
  // 2.0 would become 2^31 and overflow, while -2.0 fits exactly, hence the unequal comparisons.
  return value < -0x20000 ? INT32_MIN : value >= 0x20000 ? INT32_MAX : value * 0x4000;
}
