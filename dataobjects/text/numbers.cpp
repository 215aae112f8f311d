// Text to numbers.
#include <algorithm>

#include "dataobjects/text/chars.h"
#include "dataobjects/text/parsers.h"
#include "dataobjects/text/scan.h"
#include "host/text.h"

// Numbers beyond 32 bits stop at the limit: "3000000000" gives 2147483647. The answer alone does
// not show whether there was a number; for that CharBuff2Num compares `end` with the start.
std::int32_t CharBuff2Long(const char* text, std::uint32_t length, const char** end) {
  const char* at = text;
  const ScannedNumber number = scanWhole(at, text + length);
  if (end) *end = at;
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(number.value(), INT32_MIN, INT32_MAX));
}

std::int32_t mystrtol(const char* text, const char** end) { return CharBuff2Long(text, mmstrlen(text), end); }

// `out` and `end` are written on failure as well. True needs both a value that limitToType accepts
// and at least one character used.
bool CharBuff2Num(std::int32_t* out, const char* text, std::uint32_t length, const char** end, OSType type) {
  const char* at = text;
  *out = CharBuff2Long(text, length, &at);
  if (end) *end = at;
  return limitToType(type, out) && at != text;
}

// Takes one sign, with blanks allowed before and behind it. `out` is 0 if nothing follows.
bool CharBuff2Fixed(Fixed* out, const char* text, std::uint32_t length, const char** end) {
  *out = 0;
  const char* at = SkipCharBuffWhite(text, &length);
  const bool isNegative = length > 0 && *at == '-';
  // The length is lowered before the call, so that it counts only what lies behind the sign.
  if (length > 0 && (*at == '-' || *at == '+')) at = SkipCharBuffWhite(at + 1, &--length);
  if (length == 0) return false;

  // Zeros are left out only when nothing but zeros follows the point: "5.000" is read as "5.",
  // while "5.50" and "100" are read whole. Looking for `at` first keeps last[-1] inside the text
  // when it is all zeros.
  const char* last = at + length;
  while (last > at && last[-1] == '0') --last;
  if (last == at || last[-1] != '.') last = at + length;

  const char* const begin = at;
  // Kept in 64 bits until the sign is on, so that -32768 can be reached and larger numbers stop at
  // the limits of a Fixed.
  std::int64_t value = 0;
  const bool isNumber = scanFixed(at, last, &value);
  if (end) *end = at;
  *out = static_cast<Fixed>(std::clamp<std::int64_t>(isNegative ? -value : value, INT32_MIN, INT32_MAX));
  return isNumber && at != begin;
}

// Each minus turns the sign round, so "--2" is 2. When no number is found, `end` is left alone.
bool CharBuff2Double(double* out, const char* text, std::uint32_t length, const char** end) {
  const char* at = SkipCharBuffWhite(text, &length);
  bool isNegative = false;
  while (length > 0 && *at == '-') {
    isNegative = !isNegative;
    at = SkipCharBuffWhite(at + 1, &--length);
  }
  Size used = 0;
  if (!scanDecimal(at, static_cast<Size>(length), out, &used)) return false;
  if (end) *end = at + used;
  if (isNegative) *out = -*out;
  return true;
}

// `out` is written even on failure, and the 0 that `number` starts with makes that a defined
// value.
bool CString2Float32(float* out, const char* text, const char** end) {
  double number = 0;
  const bool isNumber = CString2Double(&number, text, end);
  *out = static_cast<float>(number);
  return isNumber;
}

// The three forms below differ only in how Chars finds their characters and length. No copy is
// made, so `end` points into the caller's own text; for an empty handle it points to an empty
// constant instead.
static bool toNum(std::int32_t* out, const Chars& from, const char** end, OSType type) {
  return CharBuff2Num(out, from.text, from.length, end, type);
}
bool CString2Num(std::int32_t* out, const char* text, const char** end, OSType type) {
  return toNum(out, text, end, type);
}
bool PString2Num(std::int32_t* out, ConstStr255Param text, const char** end, OSType type) {
  return toNum(out, text, end, type);
}
bool TextHandle2Num(std::int32_t* out, Handle text, const char** end, OSType type) {
  return toNum(out, text, end, type);
}

// As with toNum, the Chars made for the call keeps a handle locked while its text is read.
static bool toFixed(Fixed* out, const Chars& from, const char** end) {
  return CharBuff2Fixed(out, from.text, from.length, end);
}
bool CString2Fixed(Fixed* out, const char* text, const char** end) { return toFixed(out, text, end); }
bool PString2Fixed(Fixed* out, ConstStr255Param text, const char** end) { return toFixed(out, text, end); }
bool TextHandle2Fixed(Fixed* out, Handle text, const char** end) { return toFixed(out, text, end); }

static bool toDouble(double* out, const Chars& from, const char** end) {
  return CharBuff2Double(out, from.text, from.length, end);
}
bool CString2Double(double* out, const char* text, const char** end) { return toDouble(out, text, end); }
bool PString2Double(double* out, ConstStr255Param text, const char** end) { return toDouble(out, text, end); }
bool TextHandle2Double(double* out, Handle text, const char** end) { return toDouble(out, text, end); }
