// What the samples of a text media are.
#pragma once

#include "host/types.h"

struct BigColor {
  Big<std::uint16_t> red, green, blue;
  constexpr BigColor() = default;
  constexpr BigColor(const RGBColor& c) : red(c.red), green(c.green), blue(c.blue) {}
  constexpr operator RGBColor() const { return {red, green, blue}; }
};

enum TextAlignment : std::int32_t { alignTextLeft = 0, alignTextCenter = 1, alignTextRight = -1 };

// As it lies in sample descriptions. The name of the font may follow, length byte first. A sample is the
// length of its text in two bytes, then the text in the encoding of the media's language, then perhaps a
// mark.
struct TextDescription {
  Big<std::int32_t> size;  // of all, in bytes
  Big<OSType> type;        // 'text'
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
  Big<std::uint32_t> displayFlags;  // kept for other programs: texts are drawn the same with any
  Big<std::int32_t> alignment;
  BigColor background;  // over pictures MediaSetGraphicsMode can leave it out, with transparentMode
  BigRect box;          // in track coordinates; empty for all of the track
  // How the text looks.
  Big<std::uint32_t> firstCharacter;
  Big<std::int16_t> lineHeight, ascent;  // 0: the font's own
  Big<std::int16_t> font;
  std::uint8_t face, reserved2;
  Big<std::int16_t> fontSize;
  BigColor color;
};
static_assert(sizeof(TextDescription) == 58 && alignof(TextDescription) == 1);
using TextDescriptionHandle = TextDescription**;

// The characters that a sample has marked, from the first to the one behind the last.
struct TextMarkAtom {
  Big<std::uint32_t> size;  // of the atom
  Big<OSType> type;         // 'hlit'
  Big<std::uint32_t> first, end;
  BigColor color;
};
static_assert(sizeof(TextMarkAtom) == 22 && alignof(TextMarkAtom) == 1);
