// Text: one built-in face, scaled to any size, stands for every font. It has the letters of all European
// languages; text in bytes is in Halden Roman. What the face lacks is a box.
#pragma once

#include <cstdint>

#include "host/grevel/ports.h"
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

// How far the pen would move: the sum of the characters, wherever the text is cut.
std::int16_t TextWidth(const void* text, std::int16_t first, std::int16_t count);

// The same for UTF-16.
void DrawUnicodeText(const UniChar* text, std::int32_t count);
std::int16_t UnicodeTextWidth(const UniChar* text, std::int32_t count);

// Of the current port's font.
void GetFontMetrics(FontMetrics* metrics);

// The number of a font: "System", "Application" or "Legend". 0 when the name is unknown.
std::int16_t GetFNum(ConstStr255Param name);
