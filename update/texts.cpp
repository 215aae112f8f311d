/*
 * Compares, converts and encodes the short texts of the update service. Comparison and hexadecimal
 * work byte by byte and fold only A to Z, and the percent codings build on the same digits. Text
 * for dialogs goes through an MRString to UTF-16, with a second encoding to fall back on. Nothing
 * is kept between calls.
 */
#include "update/texts.h"
#include "host/handle_contents.h"

#include <algorithm>
#include <cstring>

#include "foundation/resource_file.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {
char lower(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter; }
bool isSame(char a, char b) { return lower(a) == lower(b); }
}  // namespace

bool equalsIgnoringCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), isSame);
}
// An offset equal to the size is allowed, one beyond it finds nothing. The search answers the end
// of the text both for no match and for an empty pattern placed there, so the pattern decides
// which it was.
std::size_t findIgnoringCase(std::string_view text, std::string_view pattern, std::size_t from) {
  if (from > text.size()) return text.npos;
  const auto* const found =
      std::search(text.begin() + from, text.end(), pattern.begin(), pattern.end(), isSame);
  return found == text.end() && !pattern.empty() ? text.npos : static_cast<std::size_t>(found - text.begin());
}

std::string hexadecimal(const void* bytes, std::size_t count) {
  std::string text;
  for (std::size_t i = 0; i < count; ++i) {
    // Unsigned, so that the shift gives 0 to 15 for bytes from 0x80 on as well: 0xA7 becomes a7.
    const auto byte = static_cast<const std::uint8_t*>(bytes)[i];
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}
std::string hexadecimal(std::uint32_t value) {
  // The highest byte has to come first in memory, so that 0x1F becomes 0000001f.
  const Big<std::uint32_t> bytes = value;
  return hexadecimal(&bytes, sizeof bytes);
}

int valueOfDigit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  const char letter = lower(digit);
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}
std::uint32_t numberFromHexadecimal(std::string_view digits) {
  std::uint32_t value = 0;
  for (const char digit : digits) {
    if (valueOfDigit(digit) < 0) return 0;
    // Each digit moves the others up by four bits: 1f gives 1 * 16 + 15 = 31. Beyond eight digits
    // the first ones are shifted out. No digits give 0.
    value = value << 4 | static_cast<std::uint32_t>(valueOfDigit(digit));
  }
  return value;
}

std::string percentDecoded(std::string_view text) {
  std::string decoded;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // An escape needs both digits within the text; otherwise the percent sign stays, as in 100%.
    // Decoded bytes are not looked at again, so %2541 becomes %41 and not A.
    const bool isEscape = text[i] == '%' && i + 2 < text.size() && valueOfDigit(text[i + 1]) >= 0 &&
                          valueOfDigit(text[i + 2]) >= 0;
    if (isEscape) {
      decoded += static_cast<char>(valueOfDigit(text[i + 1]) << 4 | valueOfDigit(text[i + 2]));
      i += 2;
    } else {
      decoded += text[i];
    }
  }
  return decoded;
}
std::string percentEncoded(std::string_view text) {
  std::string encoded;
  for (const char each : text) {
    const char letter = lower(each);
    // The test for zero is needed because strchr also finds the end of its string, which would let
    // a zero byte through unencoded.
    const bool isPlain = (letter >= 'a' && letter <= 'z') || (each >= '0' && each <= '9') ||
                         (each && std::strchr("/-_", each));
    encoded += isPlain ? std::string(1, each) : "%" + hexadecimal(&each, 1);
  }
  return encoded;
}

std::u16string unitsOf(std::string_view text, TextEncoding encoding) {
  const Owned<MRStringRef> string(
      MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encoding, false));
  std::u16string units(static_cast<std::size_t>(string ? MRStringGetLength(string) : 0), u'\0');
  if (string) MRStringGetCharacters(string, {0, static_cast<MRIndex>(units.size())}, units.data());
  return units;
}

Owned<MRStringRef> stringOf(std::u16string_view text) {
  return Owned(MRStringCreateWithCharacters(nullptr, text.data(), static_cast<MRIndex>(text.size())));
}

std::u16string textForDialog(std::string_view text) {
  std::u16string shown = unitsOf(text, encodingUTF8);
  // An empty result is the sign that the bytes were not UTF-8. An empty text comes here too and
  // stays empty.
  if (shown.empty()) shown = unitsOf(text, encodingRoman);
  std::u16string lines;
  lines.reserve(shown.size());
  char16_t before = 0;
  for (const char16_t character : shown) {
    if (character != '\n') {
      lines += character;
    } else if (before != '\r') {
      lines += u'\r';
    }
    // The character read is kept, not the one written. So a carriage return with a line feed gives
    // one line end, while two line feeds give two.
    before = character;
  }
  return lines;
}

OSErr makeTextHandle(std::string_view text, Handle* handle) {
  return QRMemPtrToHand(text.data(), handle, static_cast<Size>(text.size()));
}

std::string libraryText(OSType type, std::int16_t id) {
  // The handle is owned until the return, and the bytes are copied into the string before it goes.
  const OwnedHandle resource(KMGetDorvikResource_priv(type, id, 0, nullptr));
  return std::string(bytesIn(resource));
}
