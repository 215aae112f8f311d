/*
 * Scans, compares, searches and hashes text held as zero-terminated strings, length-prefixed
 * strings or counted buffers. StringLookup rests on kmstrncasecmp and takes over its loose idea of
 * equality, StringOffset turns a byte position into a character position through CountChars, and
 * pstrequal hands its own length to pstrnequal. Nothing here allocates memory or keeps state
 * between calls.
 */
#include "dataobjects/text/strings.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "host/text.h"

const char* SkipWhite(const char* text) {
  while (isBlank(*text)) ++text;
  return text;
}

const char* SkipCharBuffWhite(const char* text, std::uint32_t* length) {
  // The length is tested before the character, so an empty buffer is not read.
  for (; *length > 0 && isBlank(*text); --*length) ++text;
  return text;
}

const char* SkipToWhite(const char* text) {
  while (*text && !isBlank(*text)) ++text;
  return text;
}

std::uint32_t mmstrlen(const char* text) { return static_cast<std::uint32_t>(std::strlen(text)); }

std::int16_t char2Num(char digit) {
  if (isDigit(digit)) return static_cast<std::int16_t>(digit - '0');
  const char letter = upperCase(digit);
  return letter >= 'A' && letter <= 'F' ? static_cast<std::int16_t>(letter - 'A' + 10) : 0;
}

std::uint16_t colorPart(const char* digits, std::uint32_t count) {
  std::uint32_t value = 0, highest = 0;
  for (std::uint32_t i = 0; i < std::min(count, 4u); ++i) {
    value = value * 16 + static_cast<std::uint32_t>(char2Num(digits[i]));
    highest = highest * 16 + 15;
  }
  // Scaling by the highest value of the same width fills the 16-bit range: "F" gives 15 * 65535 /
  // 15 = 65535 and "80" gives 128 * 65535 / 255 = 32896. No digits give 0, without a division by
  // zero.
  return static_cast<std::uint16_t>(highest ? std::uint64_t{value} * 65535 / highest : 0);
}

std::int32_t kmstrncasecmp(const char* a, const char* b, std::uint32_t limit, const char** end) {
  // Without this an empty text would equal everything, since the loop below would not run. On this
  // path end is left unwritten.
  if ((*a == 0) != (*b == 0)) return *a - *b;
  std::int32_t difference = 0;
  for (; limit > 0 && *a && *b; --limit, ++a, ++b) {
    difference = upperCase(*a) - upperCase(*b);
    if (difference != 0) break;
  }
  if (end) *end = a;
  return difference;
}

std::int32_t kmstrcasecmp(const char* a, const char* b, const char** end) {
  for (; upperCase(*a) == upperCase(*b); ++a, ++b) {
    if (*a) continue;
    if (end) *end = a;
    return 0;
  }
  return upperCase(*a) - upperCase(*b);
}

std::int32_t mystrncmp(const char* a, const char* b, std::uint32_t limit) {
  for (; limit > 0; --limit, ++a, ++b) {
    if (*a != *b) return *a - *b;
    if (!*a) break;
  }
  return 0;
}

bool pstrequal(ConstStr255Param a, ConstStr255Param b) { return pstrnequal(a, b, a[0]); }

bool pstrnequal(ConstStr255Param a, ConstStr255Param b, std::uint32_t count) {
  return a[0] == b[0] && std::memcmp(a + 1, b + 1, count) == 0;
}

std::int32_t pstrcasecmp(ConstStr255Param a, ConstStr255Param b) {
  for (int i = 1; i <= std::min(a[0], b[0]); ++i) {
    const std::int32_t difference = upperCase(static_cast<char>(a[i])) - upperCase(static_cast<char>(b[i]));
    if (difference != 0) return difference;
  }
  return a[0] - b[0];
}

bool StringLookup(std::int32_t* index, const char* key, std::uint32_t keyLength, const char* const* keywords,
                  const char** end) {
  for (*index = 0; keywords[*index]; ++*index) {
    // The first match wins, so a keyword that begins another one must stand behind it in the
    // table. A key that is cut short matches too: "pl" finds "play".
    if (kmstrncasecmp(key, keywords[*index], keyLength, end) == 0) return true;
  }
  *index = -1;
  return false;
}

bool IDLookup(std::int32_t* index, std::uint32_t value, const std::uint32_t* values, std::int32_t count) {
  for (*index = 0; *index < count; ++*index) {
    if (values[*index] == value) return true;
  }
  *index = -1;
  return false;
}

std::uint32_t StringOffset(std::int16_t script, const char* pattern, const char* text,
                           std::uint32_t patternLength, std::uint32_t textLength) {
  if (patternLength == 0) return 0;
  const auto equal = [](char a, char b) { return upperCase(a) == upperCase(b); };
  const char* const end = text + textLength;
  const char* const found = std::search(text, end, pattern, pattern + patternLength, equal);
  return found == end ? 0 : CountChars(script, text, found) + 1;
}

std::uint32_t CountChars(std::int16_t script, const char* start, const char* end) {
  if (script == 0) return static_cast<std::uint32_t>(end - start);
  constexpr std::int16_t firstOfTwoBytes = -1;
  std::uint32_t count = 0;
  for (const char* at = start; at < end; ++count) {
    // A last character whose second byte is cut off leads past the end, which stops the loop; it
    // still counts as one.
    at += CharacterByteType(start, at - start, script) == firstOfTwoBytes ? 2 : 1;
  }
  return count;
}

std::uint32_t HashString(const void* bytes, std::uint32_t length) {
  std::uint32_t hash = length + 1;
  for (const auto* at = static_cast<const std::uint8_t*>(bytes); length > 0; --length) {
    // Clearing bit 0x20 makes "a" and "A" the same: both give rotl(2, 5) ^ 0x41 = 1. It merges
    // other pairs too, such as "[" and "{", so equal hashes do not prove equal texts.
    hash = std::rotl(hash, 5) ^ (*at++ & ~0x20u);
  }
  return hash;
}
