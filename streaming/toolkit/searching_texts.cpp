/*
 * Compares, searches and folds texts by two different rules. EqualChars asks the host's
 * IdenticalText, and the tests for equal C texts, beginnings, endings and patterns rest on it;
 * LowerCaseChar folds just A to Z and serves the searches for single characters and the plain
 * conversions. Changing either one therefore changes the routines built on it. Apart from the
 * conversions, which write to the caller's buffer, results are values or pointers into the text
 * that was passed in.
 */
#include <algorithm>

#include "host/text.h"
#include "streaming/toolkit/texts.h"

namespace {

// A text that begins with a zero byte counts as empty whatever its length. The length is tested
// first, so an empty text is not read.
bool isEmpty(const char* text, std::int32_t length) { return length <= 0 || !*text; }

}  // namespace

std::int32_t MyStrCmp(const char* a, const char* b) {
  Str255 first, second;
  CopyCToPStr(a, first);
  CopyCToPStr(b, second);
  return RelString(first, second, true, true);
}

std::int32_t MyStrnCmp(const char* a, const char* b, std::int32_t most) {
  const auto length = [&](const char* text) {
    // Each length is cut at `most` separately: "ab" and "abc" are compared in full for 3, but as
    // "ab" and "ab" for 2. No zero byte is needed within the first `most` characters.
    return static_cast<Size>(strnlen(text, static_cast<std::size_t>(std::max(most, 0))));
  };
  return IdenticalText(a, b, length(a), length(b));
}

bool EqualCString(const char* a, const char* b) { return EqualChars(a, b, mystrlen(a), mystrlen(b)); }

bool EqualChars(const void* a, const void* b, std::int32_t lengthA, std::int32_t lengthB) {
  return IdenticalText(a, b, lengthA, lengthB) == 0;
}

bool StartsWith(const char* text, std::int32_t length, const char* prefix, std::int32_t prefixLength) {
  // An empty prefix matches nothing, and a longer one is refused before the comparison could read
  // past the text.
  if (isEmpty(text, length) || isEmpty(prefix, prefixLength) || length < prefixLength) return false;
  return EqualChars(text, prefix, prefixLength, prefixLength);
}

bool EndsWith(const char* text, std::int32_t length, const char* suffix, std::int32_t suffixLength) {
  if (isEmpty(text, length) || isEmpty(suffix, suffixLength) || length < suffixLength) return false;
  // For "movie.mov" and ".mov" this compares 4 characters from offset 5.
  return EqualChars(text + length - suffixLength, suffix, suffixLength, suffixLength);
}

const char* ScanTo(const char* text, char character, std::int32_t length) {
  const char wanted = LowerCaseChar(character);
  const char* const end = text + std::max(length, 0);
  const char* const found = std::find_if(text, end, [&](char one) { return LowerCaseChar(one) == wanted; });
  return found == end ? nullptr : found;
}

const char* ScanToString(const char* text, std::int32_t length, const char* pattern,
                         std::int32_t patternLength) {
  if (isEmpty(text, length) || isEmpty(pattern, patternLength)) return nullptr;
  const char* const end = text + length;
  // The pattern has to fit into what is left, so the comparison stays inside the text.
  for (; end - text >= patternLength; ++text) {
    if (LowerCaseChar(*text) == LowerCaseChar(*pattern) &&
        EqualChars(text, pattern, patternLength, patternLength)) {
      return text;
    }
  }
  return nullptr;
}

const char* GetNextLine(const char* start, const char* end, std::uint32_t flags, const char** lineEnd) {
  while (start < end && (isLineEnd(*start) || (flags & 1 && *start == ' '))) ++start;
  // Here `lineEnd` is left untouched, so callers must look at the result first.
  if (start >= end) return nullptr;
  // A zero byte ends a line too, and a call that starts on one gets null. Passing `lineEnd` back
  // as the next start walks through the lines.
  const char* const behind = std::find_if(start, end, [](char one) { return !one || isLineEnd(one); });
  *lineEnd = behind;
  return behind == start ? nullptr : start;
}

char LowerCaseChar(char character) {
  return character >= 'A' && character <= 'Z' ? static_cast<char>(character - 'A' + 'a') : character;
}

bool IsAlphaChar(char character) {
  const char letter = LowerCaseChar(character);
  return letter >= 'a' && letter <= 'z';
}

std::int32_t HexCharToValue(char character) {
  const char digit = LowerCaseChar(character);
  if (digit >= '0' && digit <= '9') return digit - '0';
  // Other characters give 0 just as '0' does, so callers that care must check beforehand.
  return digit >= 'a' && digit <= 'f' ? digit - 'a' + 10 : 0;
}

void BytesToHexChars(const void* bytes, std::int32_t length, char* text) {
  constexpr char digits[] = "0123456789ABCDEF";
  // Unsigned bytes keep both indexes within 0 to 15. The target needs two characters for each
  // byte: 0x3F becomes "3F".
  const auto* byte = static_cast<const std::uint8_t*>(bytes);
  for (; length > 0; --length, ++byte) {
    *text++ = digits[*byte >> 4];
    *text++ = digits[*byte & 15];
  }
}

void KMSUppercaseText(char* text, std::int32_t most) {
  for (; most > 0 && *text; --most, ++text) *text = upperCase(*text);
}

void KMSLowercaseText(char* text, std::int32_t most) {
  for (; most > 0 && *text; --most, ++text) *text = LowerCaseChar(*text);
}

bool KMSStringUtil_IsEqualChars(const char* a, std::int32_t lengthA, const char* b, std::int32_t lengthB,
                                std::uint32_t flags) {
  // This must come first, because std::equal reads as much of `b` as `a` is long.
  if (lengthA != lengthB) return false;
  return std::equal(a, a + std::max(lengthA, 0), b, [&](char one, char other) {
    return flags & 1 ? one == other : LowerCaseChar(one) == LowerCaseChar(other);
  });
}

void KMSStringUtil_Lowercase(char* text, std::int32_t length) {
  // Source and target may be the same, since each character is read before it is written. Unlike
  // KMSLowercaseText, this does not stop at a zero byte.
  KMSStringUtil_ConvertToLowercase(text, length, text);
}

void KMSStringUtil_ConvertToLowercase(const char* text, std::int32_t length, char* out) {
  std::transform(text, text + std::max(length, 0), out, LowerCaseChar);
}
