/*
 * Converts item names between the UTF-8 of Linux, UTF-16 and Halden Roman, by way of UTF-16.
 * Colons and slashes change places in both directions, since a slash cannot stand in a Linux name
 * and a colon separates names on the other side. A name that does not fit or cannot be converted
 * is cut and marked with the number of its path in hexadecimal, which numberInName() reads back.
 * linuxName() goes the other way and refuses what cannot be a name.
 */
#include "host/files/names.h"

#include <algorithm>
#include <charconv>

#include "host/files/items.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "host/text/encodings.h"

namespace {

void swapSeparators(std::u16string* name) {
  for (char16_t& unit : *name) {
    if (unit == u':') {
      unit = u'/';
    } else if (unit == u'/') {
      unit = u':';
    }
  }
}

// Text with U+FFFD for every piece that means nothing, and whether there was any.
std::u16string decode(TextEncoding from, std::string_view text, bool* complete = nullptr) {
  // Sized at one unit for each byte; a U+FFFD takes its room from the bytes that it stands for.
  std::u16string units(text.size(), 0);
  std::size_t produced = 0;
  if (complete) *complete = true;
  while (!text.empty()) {
    const Conversion step =
        decodeText(from, text.data(), text.size(), units.data() + produced, units.size() - produced);
    produced += step.produced;
    text.remove_prefix(step.used);
    if (step.end == Conversion::finished) break;
    if (complete) *complete = false;
    units[produced++] = u'\uFFFD';
    // An unknown piece is skipped by its own length. After any other stop, the one U+FFFD stands
    // for all the rest.
    text.remove_prefix(step.end == Conversion::unknown ? step.length : text.size());
  }
  units.resize(produced);
  return units;
}

std::string encode(TextEncoding to, std::u16string_view units, bool* complete = nullptr) {
  std::string text;
  if (complete) *complete = true;
  while (!units.empty()) {
    // Without an output the call only measures: it tells how many bytes are needed and how many
    // units they cover. The second call writes just those.
    const Conversion room = encodeText(to, units.data(), units.size(), nullptr, 0);
    const std::size_t start = text.size();
    text.resize(start + room.produced);
    encodeText(to, units.data(), room.used, text.data() + start, room.produced);
    units.remove_prefix(room.used);
    if (room.end == Conversion::finished) break;
    if (complete) *complete = false;
    text += '?';
    units.remove_prefix(room.end == Conversion::unknown ? room.length : units.size());
  }
  return text;
}

// Where the extension of a name begins; its end without one.
template <typename Text>
std::size_t extensionOf(const Text& name) {
  constexpr std::size_t longestExtension = 10;
  const std::size_t dot = name.rfind('.');
  // A dot at the start, as in ".profile", begins no extension. The limit of 10 counts the dot.
  return dot == Text::npos || dot == 0 || name.size() - dot > longestExtension ? name.size() : dot;
}

// Puts the number where the name is cut, so that the extension stays.
template <typename Text>
Text cutName(const Text& name, std::int32_t number, std::size_t room) {
  // A 32-bit number has at most 8 hexadecimal digits, and a sign.
  char digits[10];
  char* end = std::to_chars(digits, digits + sizeof digits, number, 16).ptr;
  Text mark(1, '#');
  mark.append(digits, end);
  const std::size_t dot = extensionOf(name);
  // A name of 70 characters ending in ".mov", with number 0x1f3 and room for 63, keeps 55
  // characters before "#1f3.mov". One that is short enough but could not be converted keeps
  // everything before its extension.
  return name.substr(0, std::min(dot, room - mark.size() - (name.size() - dot))) + mark + name.substr(dot);
}

OSErr checkLinuxName(const std::string& name) {
  // After the exchange of separators, a "/" here was a ":" in the caller's name.
  if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos ||
      name.find('\0') != std::string::npos)
    return bdNamErr;
  return name.size() > 255 ? errNameTooLong : noErr;
}

}  // namespace

void unicodeName(std::string_view name, const std::string& path, HFSUniStr255* out) {
  bool complete;
  std::u16string units = decode(encodingUTF8, name, &complete);
  swapSeparators(&units);
  if (!complete || units.size() > 255) units = cutName(units, numberOfPath(path), 255);
  out->length = static_cast<std::uint16_t>(units.size());
  std::copy(units.begin(), units.end(), out->unicode);
}

void romanName(std::string_view name, const std::string& path, Str63 out) {
  bool readable, complete;
  std::u16string units = decode(encodingUTF8, name, &readable);
  swapSeparators(&units);
  std::string roman = encode(encodingRoman, units, &complete);
  // Cut for any of three reasons: bytes that are not UTF-8, characters that Roman lacks, or more
  // than the 63 that a Str63 holds.
  if (!readable || !complete || roman.size() > 63) roman = cutName(roman, numberOfPath(path), 63);
  copyText(roman, out);
}

std::int32_t numberInName(std::string_view name) {
  const auto numberBefore = [name](std::size_t extension) {
    const std::size_t mark = name.substr(0, extension).rfind('#');
    if (mark == std::string_view::npos) return 0;
    std::int32_t number = 0;
    const char* end = name.data() + extension;
    const auto [stop, error] = std::from_chars(name.data() + mark + 1, end, number, 16);
    // The digits must reach right up to the extension: "Holida#1f3.mov" gives 499, "a#12x.mov"
    // gives 0. from_chars takes a minus sign, so negative numbers are turned into 0.
    return error == std::errc() && stop == end ? std::max(number, 0) : 0;
  };
  if (const std::int32_t number = numberBefore(extensionOf(name))) return number;
  // The extension may be longer here than it was where the name was cut.
  const std::size_t dot = name.rfind('.');
  return dot == std::string_view::npos ? 0 : numberBefore(dot);
}

OSErr linuxName(std::size_t length, const UniChar* name, std::string* out) {
  std::u16string units(name, length);
  swapSeparators(&units);
  *out = encode(encodingUTF8, units);
  return checkLinuxName(*out);
}

OSErr linuxName(std::string_view roman, std::string* out) {
  const std::u16string units = decode(encodingRoman, roman);
  return linuxName(units.size(), units.data(), out);
}
