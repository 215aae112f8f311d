/*
 * Converts between text and numbers, four-character codes and fixed-point values, and reads string
 * lists held in handles. The readers of counted texts stay within the given length, and some
 * report success through an optional bool, without which a result of 0 can also mean failure. The
 * writers empty a length-prefixed text first and then append to it piece by piece.
 */
#include <algorithm>

#include "host/fixed.h"
#include "host/memory.h"
#include "host/text.h"
#include "streaming/toolkit/texts.h"

namespace {

void tell(bool* isRight, bool value) {
  if (isRight) *isRight = value;
}

}  // namespace

std::uint32_t TokenToLong(const char* text, std::int32_t length, std::uint32_t flags, bool* isNumber) {
  tell(isNumber, false);
  const char* const end = text + std::max(length, 0);
  while (!(flags & tokenKeepsLeadingBlanks) && text < end && *text == ' ') ++text;
  if (text == end || !isDigit(*text)) return 0;
  std::uint64_t number = 0;
  for (; text < end && isDigit(*text); ++text) {
    // With 64 bits the check below sees an overflow before it can wrap: 4294967295 passes, while
    // 4294967296 gives 0 and leaves `isNumber` false.
    number = number * 10 + static_cast<std::uint64_t>(*text - '0');
    if (number > 0xFFFFFFFF) return 0;
  }
  // The value comes back even when the rest spoils the verdict: "12x" gives 12 and false.
  if (flags & tokenIsNumberOnly && isNumber) {
    while (!(flags & tokenKeepsTrailingBlanks) && text < end && *text == ' ') ++text;
    *isNumber = text == end;
  } else {
    tell(isNumber, true);
  }
  return static_cast<std::uint32_t>(number);
}

void LongStringToNum(const char* text, std::int32_t length, std::int32_t* number) {
  *number = 0;
  // The length must fit the one length byte of a Str255; otherwise the number stays 0.
  if (length <= 0 || length >= 256) return;
  Str255 digits;
  digits[0] = static_cast<unsigned char>(length);
  std::memcpy(digits + 1, text, static_cast<std::size_t>(length));
  StringToNum(digits, number);
}

OSType StringToOSType(const char* text, std::int32_t length, std::uint32_t flags, bool* isCode) {
  tell(isCode, length >= 1);
  char characters[4];
  std::memset(characters, flags & 1 ? 0 : ' ', sizeof characters);
  if (length > 0) std::memcpy(characters, text, static_cast<std::size_t>(std::min(length, 4)));
  Big<OSType> code;
  std::memcpy(&code, characters, sizeof code);
  return code;
}

Fixed StringToFixed(const char* text, std::int32_t length, bool* isNumber) {
  double number = 0;
  Size used = 0;
  const bool isThere = length > 0 && scanDecimal(text, length, &number, &used);
  tell(isNumber, isThere);
  return isThere ? X2Fix(number) : 0;
}

void KMSFixedToString(Fixed value, unsigned char* text) {
  // Negating as unsigned keeps the most negative value from overflowing.
  const std::uint32_t size =
      value < 0 ? 0u - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
  std::uint32_t whole = size >> 16;
  // A thousandth counts as 6553, a hundredth as exactly 65536.
  const std::uint32_t rest = (size & 0xFFFF) * 100 + 3277;
  std::uint32_t thousandths = rest / 65536 * 10 + rest % 65536 / 6553;
  if ((size & 0xFFFF) == 0) thousandths = 0;
  // Rounding can reach 1000: a fraction of 0xFFFF carries into the whole part.
  whole += thousandths / 1000;
  thousandths %= 1000;

  text[0] = 0;
  // What rounds to zero gets no sign. Below, a zero before the point is left out, so 0.5 becomes
  // ".5".
  if (value < 0 && (whole > 0 || thousandths > 0)) pcharcat(text, '-');
  if (whole > 0 || thousandths == 0) pnumcat(text, static_cast<std::int32_t>(whole));
  if (thousandths == 0) return;
  pcharcat(text, '.');
  // Ending at a rest of zero drops trailing zeros: 50 gives "05".
  for (std::uint32_t digit = 100; thousandths > 0; digit /= 10) {
    pcharcat(text, static_cast<char>('0' + thousandths / digit));
    thousandths %= digit;
  }
}

void PadNumToString(std::int32_t number, unsigned char* text, std::int32_t width) {
  Str255 digits;
  NumToString(number, digits);
  text[0] = 0;
  for (std::int32_t missing = std::min(width, 255) - digits[0]; missing > 0; --missing) pcharcat(text, '0');
  pstrcat(text, digits);
}

std::int16_t GetNumIndStringsFromHandle(Handle list) {
  if (!list || GetHandleSize(list) < 2) return 0;
  return *reinterpret_cast<const Big<std::int16_t>*>(*list);
}

void GetIndStringFromHandle(Handle list, std::int16_t index, unsigned char* text) {
  text[0] = 0;
  if (index < 1 || index > GetNumIndStringsFromHandle(list)) return;
  const auto* const end = reinterpret_cast<const unsigned char*>(*list) + GetHandleSize(list);
  const auto* one = reinterpret_cast<const unsigned char*>(*list) + 2;
  // The count may promise more texts than the handle holds, so the walk also stops at its end, and
  // a text that is cut off there is not copied.
  for (; one < end && index > 1; --index) one += std::size_t{one[0]} + 1;
  if (one < end && end - one > one[0]) pstrcpy(text, one);
}

Size Convert(Handle handle, std::uint8_t key) {
  constexpr std::uint8_t usualKey = 0xFF;
  const Size size = GetHandleSize(handle);
  std::for_each(*handle, *handle + size, [&](char& byte) {
    // A key of 0 would change nothing, so 0xFF stands in for it.
    byte = static_cast<char>(static_cast<std::uint8_t>(byte) ^ (key ? key : usualKey));
  });
  return size;
}
