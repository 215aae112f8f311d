// Text, drawn in the machine's fonts, which are found for the letters of every script. On machines without
// fonts, or with the variable HALDEN_FONTS=built-in, one built-in face has the letters of the European languages.
// Text in bytes is in Halden Roman.
#pragma once

#include <cstdint>

#include "host/grevel/ports.h"
#include "host/grevel/regions.h"
#include "host/types.h"

enum : std::int16_t {
  systemFont = 0,
  applicationFont = 1,
  legendFont = 3,
};

enum : std::uint8_t {  // faces, which add up
  plainFace = 0,
  boldFace = 1,
  italicFace = 2,
  underlineFace = 4,
};

// Size 0 is 12. In mode 0 the text brings its background, in every other mode only the letters are drawn. A
// new port has the system font, plain, size 0 and mode 1.
struct TextSettings {
  std::int16_t font;
  std::uint8_t face;
  std::int16_t size;
  std::int16_t mode;
  constexpr bool operator==(const TextSettings&) const = default;
};

void GetPortText(CGrafPtr port, TextSettings* settings);
void SetPortText(CGrafPtr port, const TextSettings* settings);

struct FontMetrics {
  std::int16_t ascent, descent, leading;
  constexpr bool operator==(const FontMetrics&) const = default;
};

// Draws `count` bytes of the text from byte `first` on, in the current port, with the baseline at the pen,
// which moves to the end of the text.
void DrawText(const void* text, std::int16_t first, std::int16_t count);

// How far the pen would move. Together the parts of a text can be a pixel wider or narrower than the whole.
std::int16_t TextWidth(const void* text, std::int16_t first, std::int16_t count);

// The same for UTF-16.
void DrawUnicodeText(const UniChar* text, std::int32_t count);
// With letters that are larger or smaller than the port's text size by a ratio, down and across.
void DrawScaledUnicodeText(const UniChar* text, std::int32_t count, Point numerator, Point denominator);
std::int16_t UnicodeTextWidth(const UniChar* text, std::int32_t count);

// Parts of one line of UTF-16 in the current port's font, also where some of it runs to the left. Places are
// pixels from the line's left end, offsets count from the beginning of the text.

// Where the caret before a character stands.
std::int32_t UnicodeTextPlace(const UniChar* text, std::int32_t count, std::int32_t offset);
// The offset whose caret is nearest to a place.
std::int32_t UnicodeTextOffset(const UniChar* text, std::int32_t count, std::int32_t place);
// Where a line of this width ends that begins at an offset: behind its last whole word and the blanks that follow
// it, or within a word that is too long for any line.
std::int32_t UnicodeLineEnd(const UniChar* text, std::int32_t count, std::int32_t first, std::int16_t width);
// What the characters from one offset to another take of the line, whose rectangle tells where it begins and
// its height. Every address must be there.
void GetUnicodeTextRegion(const UniChar* text, std::int32_t count, std::int32_t first, std::int32_t end,
                          const Rect* line, RgnHandle region);

// Of the current port's font.
void GetFontMetrics(FontMetrics* metrics);

// The number of a font: "System", "Application" or "Legend". 0 when the name is unknown.
std::int16_t GetFNum(ConstStr255Param name);
