// Text to colours.

#include "dataobjects/text/parsers.h"

// Searched from the top, and the first match wins. It is initialized at compile time, so start-up
// code in other files can already use it.
constinit const ColorName colorNames[16] = {
    {"black", {0, 0, 0}},
    {"silver", {0xC000, 0xC000, 0xC000}},
    {"gray", {0x8000, 0x8000, 0x8000}},
    {"white", {0xFFFF, 0xFFFF, 0xFFFF}},
    {"maroon", {0x8000, 0, 0}},
    {"red", {0xFFFF, 0, 0}},
    {"purple", {0x8000, 0, 0x8000}},
    {"fuchsia", {0xFFFF, 0, 0xFFFF}},
    {"green", {0, 0x8000, 0}},
    {"lime", {0, 0xFFFF, 0}},
    {"olive", {0x8000, 0x8000, 0}},
    {"yellow", {0xFFFF, 0xFFFF, 0}},
    {"navy", {0, 0, 0x8000}},
    {"blue", {0, 0, 0xFFFF}},
    {"teal", {0, 0x8000, 0x8000}},
    {"aqua", {0, 0xFFFF, 0xFFFF}},
};

// `out` is written only on a match, so a caller can go on to try another form of colour.
static bool readName(RGBColor* out, const char* text, std::uint32_t length, const char** end) {
  if (length == 0) return false;
  for (const ColorName& color : colorNames) {
    if (kmstrncasecmp(text, color.name, length, end) != 0) continue;
    *out = color.color;
    return true;
  }
  return false;
}

// Each component gets a third of the characters, and one or two left over are not read. "FF8000"
// gives two to each: red "FF", green "80", blue "00".
static void readDigits(RGBColor* out, const char* text, std::uint32_t length) {
  const std::uint32_t count = length / 3;
  for (std::uint16_t* component : {&out->red, &out->green, &out->blue}) {
    *component = colorPart(text, count);
    text += count;
  }
}

// Everything behind the blanks counts as digits. `end` goes behind those used: with 8 characters
// that is behind the 6th.
bool HexColorNum2RGB(RGBColor* out, const char* text, std::uint32_t length, const char** end) {
  const char* const at = SkipCharBuffWhite(text, &length);
  if (length < 3) return false;
  readDigits(out, at, length);
  if (end) *end = at + length / 3 * 3;
  return true;
}

bool HTMLColorNameToRGB(const char* text, RGBColor* out) {
  return readName(out, text, mmstrlen(text), nullptr);
}

// True tells of a name only. On false `out` has been written too, from the text taken as digits.
bool HTMLColorNum2RGB(const char* text, RGBColor* out) {
  text = SkipWhite(text);
  if (HTMLColorNameToRGB(text, out)) return true;
  readDigits(out, text, mmstrlen(text));
  return false;
}

bool CharBuff2RGBColor(RGBColor* out, const char* text, std::uint32_t length, const char** end) {
  const char* const at = SkipCharBuffWhite(text, &length);
  if (length > 0 && *at == '#') return length > 2 && HexColorNum2RGB(out, at + 1, length - 1, end);
  // Three numbers go straight into the three 16-bit components. An empty text answers true here
  // and leaves `out` as it was.
  return readName(out, at, length, end) || CharBuff2IntArray(out, at, length, end, 'ui16', ',');
}
