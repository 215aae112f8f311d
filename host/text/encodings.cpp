/*
 * Decodes bytes into UTF-16 units and encodes them back, with one pair of loops for UTF-8, UTF-16
 * in both byte orders and code pages. withEncoding picks a small reader and writer by the
 * encoding's number and hands it to an action, so that decode and encode are compiled for each
 * kind. Readers report trouble as special codes and writers as a count of 0; the loops turn both
 * into a Conversion that tells where they stopped. No state is kept between calls, so a cut
 * character is the caller's to hold.
 */
#include "host/text/encodings.h"

#include <algorithm>

#include "host/text/code_pages.h"

namespace {

// The next character of a text, or the reason why there is none.
struct Character {
  // Both lie above the last character, 0x10FFFF, and `unknown` is the smaller one, so a single
  // comparison with it finds either.
  static constexpr char32_t cut = 0xFFFFFFFF, unknown = 0xFFFFFFFE;
  char32_t code;
  std::size_t length;
};

constexpr bool isLowSurrogate(char32_t unit) { return unit >> 10 == 0xDC00 >> 10; }
constexpr bool isSurrogate(char32_t unit) { return unit >> 11 == 0xD800 >> 11; }

// Reads one character from units of any kind: `unitAt(i)` of `count`.
template <typename UnitAt>
Character fromUnits(std::size_t count, UnitAt unitAt) {
  // There must be at least one unit. A half without its partner is unknown with length 1, so that
  // the unit behind it is read on its own.
  const char32_t first = unitAt(0);
  if (!isSurrogate(first)) return {first, 1};
  if (isLowSurrogate(first)) return {Character::unknown, 1};
  if (count < 2) return {Character::cut, 1};
  const char32_t second = unitAt(1);
  if (!isLowSurrogate(second)) return {Character::unknown, 1};
  // Each half carries ten bits: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600.
  return {0x10000 + ((first & 0x3FF) << 10) + (second & 0x3FF), 2};
}

// Most text is ASCII, which is the same number in every unit: copies what there is of it at the beginning,
// eight characters at a time.
constexpr std::size_t asciiStep = 8;
template <typename From, typename To>
std::size_t copyASCII(const From* from, To* to, std::size_t count) {
  std::size_t done = 0;
  for (; count - done >= asciiStep; done += asciiStep) {
    // The bits of all eight together stay below 0x80 only if each one does. A group with anything
    // else in it, or a rest of fewer than eight, is left to the caller's slower way.
    From all = 0;
    for (std::size_t i = 0; i < asciiStep; ++i) all |= from[done + i];
    if (all >= 0x80) break;
    for (std::size_t i = 0; i < asciiStep; ++i) to[done + i] = static_cast<To>(from[done + i]);
  }
  return done;
}

constexpr std::size_t longest = 4;  // bytes of a character

struct Utf8 {
  static constexpr bool hasASCII = true;

  Character read(const std::uint8_t* text, std::size_t length) const {
    const std::uint8_t first = text[0];
    if (first < 0x80) return {first, 1};
    // No character begins with 80 to BF, which only continue one, with C0 or C1, which would be
    // longer forms of ASCII, or with F5 and above, which would pass 0x10FFFF.
    const std::size_t size = first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
    if (size == 0) return {Character::unknown, 1};
    // The shift comes before the mask: three bytes leave 0x0F of the first. E2 82 AC thus grows
    // from 2 to 0x82 to 0x20AC.
    char32_t code = first & 0x7F >> size;
    for (std::size_t i = 1; i < size; ++i) {
      if (i == length) return {Character::cut, i};
      const std::uint8_t next = text[i];
      // Longer forms than needed, surrogates and codes beyond the last one show in the second byte.
      const std::uint8_t low = i > 1 ? 0x80 : first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
      const std::uint8_t high = i > 1 ? 0xBF : first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
      // The offending byte is not part of the length, as it may begin the next character: in E2 41
      // only E2 is unknown, and the A survives.
      if (next < low || next > high) return {Character::unknown, i};
      code = code << 6 | (next & 0x3F);
    }
    return {code, size};
  }

  // Answers the number of bytes; 0: the encoding lacks the character.
  std::size_t write(char32_t code, std::uint8_t* out) const {
    if (code < 0x80) {
      out[0] = code;
      return 1;
    }
    if (code < 0x800) {
      out[0] = 0xC0 | code >> 6;
      out[1] = 0x80 | (code & 0x3F);
      return 2;
    }
    if (code < 0x10000) {
      out[0] = 0xE0 | code >> 12;
      out[1] = 0x80 | (code >> 6 & 0x3F);
      out[2] = 0x80 | (code & 0x3F);
      return 3;
    }
    out[0] = 0xF0 | code >> 18;
    out[1] = 0x80 | (code >> 12 & 0x3F);
    out[2] = 0x80 | (code >> 6 & 0x3F);
    out[3] = 0x80 | (code & 0x3F);
    return 4;
  }
};

struct Utf16 {
  // The quick copy takes one byte for one character, which does not hold here: A is the two bytes
  // 00 41 or 41 00.
  static constexpr bool hasASCII = false;
  bool isLittleEndian;

  Character read(const std::uint8_t* text, std::size_t length) const {
    if (length < 2) return {Character::cut, length};
    // An odd last byte is left out of the count, so a first half followed by a single byte is cut,
    // not malformed.
    Character character = fromUnits(length / 2, [&](std::size_t i) -> char32_t {
      const std::uint8_t *first = text + 2 * i, *second = first + 1;
      return isLittleEndian ? *second << 8 | *first : *first << 8 | *second;
    });
    character.length *= 2;
    return character;
  }

  std::size_t write(char32_t code, std::uint8_t* out) const {
    if (code < 0x10000) {
      // The flag serves as the index of the high byte: 1 in little-endian order, 0 otherwise.
      // U+20AC becomes AC 20 or 20 AC.
      out[isLittleEndian] = code >> 8;
      out[!isLittleEndian] = code;
      return 2;
    }
    write(0xD800 + ((code - 0x10000) >> 10), out);
    // The low ten bits need no subtraction, because 0x10000 has none of them set.
    write(0xDC00 + (code & 0x3FF), out + 2);
    return 4;
  }
};

struct Paged {
  static constexpr bool hasASCII = true;
  const CodePage& page;

  Character read(const std::uint8_t* text, std::size_t length) const {
    char32_t unit = page.singles[text[0]];
    // The table holds plain units below `lead`; from there on its values mean no character, or a
    // first byte that needs a second.
    if (unit < CodePage::lead) return {unit, 1};
    if (unit == CodePage::none) return {Character::unknown, 1};
    if (length < 2) return {Character::cut, 1};
    unit = page.pair(text[0], text[1]);
    if (unit != CodePage::none) return {unit, 2};
    return {Character::unknown, text[1] < 0x80u ? 1u : 2u};  // an ASCII character is never swallowed
  }

  std::size_t write(char32_t code, std::uint8_t* out) const {
    // The table covers single units only, so a character beyond them counts as lacking.
    const std::uint16_t bytes = code < 0x10000 ? page.byUnit[code] : 0;
    if (bytes > 0xFF) {
      out[0] = bytes >> 8;
      out[1] = bytes;
      return 2;
    }
    out[0] = bytes;
    // A 0 in the table means that the character is lacking, except for U+0000 itself, which is one
    // byte of 0.
    return bytes || code == 0;
  }
};

template <typename Encoding>
Conversion decode(const Encoding& encoding, const std::uint8_t* text, std::size_t length, char16_t* units,
                  std::size_t room) {
  std::size_t used = 0, produced = 0, nextStep = 0;
  while (used < length) {
    // After each attempt the quick copy waits for eight more bytes, so that text with little ASCII
    // does not pay for a failed test at every character. When only measuring there is nowhere to
    // copy to.
    if (Encoding::hasASCII && units && used >= nextStep) {
      const std::size_t copied =
          copyASCII(text + used, units + produced, std::min(length - used, room - produced));
      used += copied;
      produced += copied;
      nextStep = used + asciiStep;
      if (used == length) break;
    }
    const Character next = encoding.read(text + used, length - used);
    if (next.code >= Character::unknown) {
      return {next.code == Character::cut ? Conversion::cut : Conversion::unknown, used, produced,
              next.length};
    }
    const std::size_t count = next.code < 0x10000 ? 1 : 2;
    if (units) {
      // Room is checked for the whole character first, so a pair is never split and `used` stays
      // in front of it.
      if (room - produced < count) return {Conversion::full, used, produced, next.length};
      if (count == 1) {
        units[produced] = next.code;
      } else {
        units[produced] = 0xD800 + ((next.code - 0x10000) >> 10);
        units[produced + 1] = 0xDC00 + (next.code & 0x3FF);
      }
    }
    used += next.length;
    produced += count;
  }
  return {Conversion::finished, used, produced, 0};
}

template <typename Encoding>
Conversion encode(const Encoding& encoding, const char16_t* units, std::size_t length, std::uint8_t* out,
                  std::size_t room) {
  std::size_t used = 0, produced = 0;
  while (used < length) {
    const Character next =
        fromUnits(length - used, [&](std::size_t i) -> char32_t { return units[used + i]; });
    if (next.code == Character::cut) return {Conversion::cut, used, produced, next.length};
    std::uint8_t bytes[longest];
    // With four bytes left, any character fits and is written in place. Closer to the end it goes
    // to `bytes` first and is copied only if its real size fits; measuring takes this way too,
    // without the copy.
    const bool fits = out && room - produced >= longest;
    const std::size_t count =
        next.code == Character::unknown ? 0 : encoding.write(next.code, fits ? out + produced : bytes);
    if (count == 0) return {Conversion::unknown, used, produced, next.length};
    if (out && !fits) {
      if (room - produced < count) return {Conversion::full, used, produced, next.length};
      std::copy_n(bytes, count, out + produced);
    }
    used += next.length;
    produced += count;
  }
  return {Conversion::finished, used, produced, 0};
}

// Calls the action with the encoding's reader and writer. False: it is not known.
template <typename Action>
bool withEncoding(TextEncoding number, Action action) {
  if ((number & 0xFF00) == 0x0100) {
    // Bits 26 to 29 choose the form: 0x08000100 gives 2, which is UTF-8.
    switch (number >> 26 & 15) {
      case 0:
      case 4:
        action(Utf16{false});
        return true;
      case 5:
        action(Utf16{true});
        return true;
      case 2:
        action(Utf8{});
        return true;
      default:
        return false;
    }
  }
  const CodePage* page = findCodePage(number);
  if (page) action(Paged{*page});
  return page;
}

}  // namespace

bool isKnownEncoding(TextEncoding encoding) {
  return withEncoding(encoding, [](const auto&) {});
}

Conversion decodeText(TextEncoding from, const void* text, std::size_t length, char16_t* units,
                      std::size_t room) {
  // This stands if the encoding is not known, since the action is then not called.
  Conversion result{Conversion::unknown, 0, 0, 1};
  withEncoding(from, [&](const auto& encoding) {
    result = decode(encoding, static_cast<const std::uint8_t*>(text), length, units, room);
  });
  return result;
}

Conversion encodeText(TextEncoding to, const char16_t* units, std::size_t length, void* text,
                      std::size_t room) {
  Conversion result{Conversion::unknown, 0, 0, 1};
  withEncoding(to, [&](const auto& encoding) {
    result = encode(encoding, units, length, static_cast<std::uint8_t*>(text), room);
  });
  return result;
}
