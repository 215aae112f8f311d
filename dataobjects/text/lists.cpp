// Text to several numbers: points, rectangles, matrices, colours.
#include <cstring>

#include "dataobjects/text/chars.h"
#include "dataobjects/text/parsers.h"
#include "dataobjects/text/scan.h"

// Every type not named here counts as 4 bytes.
static std::size_t sizeOfType(OSType type) {
  return type == 'int8' || type == 'uin8' ? 1 : type == 'shor' || type == 'ui16' ? 2 : 4;
}

// Reads up to three numbers and packs them one behind the other in the size of their type, so
// `out` needs room for three. A shorter list is accepted only if it ends with a separator:
// "10,20," gives true and leaves the third place alone, "10,20" gives false. A blank text gives
// true and writes nothing.
bool CharBuff2IntArray(void* out, const char* text, std::uint32_t length, const char** end, OSType type,
                       char separator) {
  // Has to be worked out before the blanks are skipped, which changes `length`.
  const char* const last = text + length;
  const char* at = SkipCharBuffWhite(text, &length);
  if (end) *end = at;
  if (at == last) return true;
  auto* place = static_cast<std::uint8_t*>(out);
  for (int i = 0; i < 3; ++i) {
    std::int32_t value = 0;
    if (!CharBuff2Num(&value, at, static_cast<std::uint32_t>(last - at), &at, type)) return false;
    switch (sizeOfType(type)) {
      case 1:
        *place = static_cast<std::uint8_t>(value);
        break;
      case 2: {
        const auto half = static_cast<std::uint16_t>(value);
        std::memcpy(place, &half, sizeof half);
        break;
      }
      default:
        std::memcpy(place, &value, sizeof value);
    }
    place += sizeOfType(type);
    // Moves only behind a number that was read, so after a failure `end` still shows how far the
    // list was good.
    if (end) *end = at;
    if (i == 2) break;
    while (at < last && isBlank(*at)) ++at;
    if (at == last || *at++ != separator) return false;
    if (at == last) break;
  }
  return true;
}

// `out` has to have room for three numbers, one to a line.
bool CharBuff2FindOffset(std::int32_t* out, const char* text, std::uint32_t length, const char** end) {
  return CharBuff2IntArray(out, text, length, end, 'long', '\r');
}
// The forms below turn their text into Chars on the way in, and a handle stays locked until the
// call is over. Nothing here holds it afterwards, so an `end` into its block is good only while
// the block stays in place.
static bool toFindOffset(std::int32_t* out, const Chars& from, const char** end) {
  return CharBuff2FindOffset(out, from.text, from.length, end);
}
bool CString2FindOffset(std::int32_t* out, const char* text, const char** end) {
  return toFindOffset(out, text, end);
}
bool PString2FindOffset(std::int32_t* out, ConstStr255Param text, const char** end) {
  return toFindOffset(out, text, end);
}
bool TextHandle2FindOffset(std::int32_t* out, Handle text, const char** end) {
  return toFindOffset(out, text, end);
}

// `count` brings the room in `out` and takes back how many numbers were read. The comma may be
// missing, so "1 2" is two numbers. `end` stops before a comma that follows the last number, which
// CString2Rect relies on.
void CString2Int16Array(const char* text, std::int16_t* out, std::int32_t* count, const char** end,
                        OSType type) {
  const std::int32_t room = *count;
  const char* behind = text;
  for (*count = 0; *count < room; ++*count) {
    std::int32_t value = 0;
    if (!CString2Num(&value, text, &text, type)) break;
    out[*count] = static_cast<std::int16_t>(value);
    behind = text = SkipWhite(text);
    if (*text == ',') ++text;
  }
  if (end) *end = behind;
}

// Unlike in CString2Int16Array the separator has to be there. A separator with no number behind it
// is not passed by `end`. The try at that number has then written to the place behind the last one
// counted.
void CString2FixedArray(const char* text, Fixed* out, std::int32_t* count, char separator, const char** end) {
  const std::int32_t room = *count;
  const char* behind = text;
  for (*count = 0; *count < room; ++*count) {
    if (*count > 0 && *text++ != separator) break;
    if (!CString2Fixed(&out[*count], text, &text)) break;
    behind = text = SkipWhite(text);
  }
  if (end) *end = behind;
}

// The text has the horizontal number first, the record the vertical one: "10,20" is h 10, v 20.
bool CString2Pt(Point* out, const char* text, const char** end) {
  std::int16_t numbers[2];
  std::int32_t count = 2;
  CString2Int16Array(text, numbers, &count, end, 'shor');
  if (count < 2) return false;
  *out = {numbers[1], numbers[0]};
  return true;
}

// The order is left, top, right, bottom. The comma between the two points is required, as the
// first CString2Pt stops in front of it. On failure neither `out` nor `end` is changed.
bool CString2Rect(Rect* out, const char* text, const char** end) {
  Point topLeft, bottomRight;
  const char* at = text;
  if (!CString2Pt(&topLeft, at, &at) || *at != ',' || !CString2Pt(&bottomRight, at + 1, &at)) return false;
  *out = {topLeft.v, topLeft.h, bottomRight.v, bottomRight.h};
  if (end) *end = at;
  return true;
}

bool CString2RGB(const char* text, RGBColor* out, const char** end) {
  std::int16_t numbers[3];
  std::int32_t count = 3;
  CString2Int16Array(text, numbers, &count, end, 'shor');
  if (count < 3) return false;
  // The three numbers have the layout of the record: red, green, blue, 16 bits each.
  std::memcpy(out, numbers, sizeof *out);
  return true;
}

bool String2RGBColor(const char* text, RGBColor* out) {
  return HTMLColorNameToRGB(text, out) || CString2RGB(text, out, nullptr);
}

bool CString2FixedPoint(FixedPoint* out, const char* text, const char** end) {
  Fixed numbers[2];
  std::int32_t count = 2;
  CString2FixedArray(text, numbers, &count, ',', end);
  if (count < 2) return false;
  *out = {numbers[0], numbers[1]};
  return true;
}

// Nine numbers, three to a row with commas between them; a return may follow each row. The rows
// are gathered here first, so a text that breaks off leaves `out` as it was.
bool CString2Matrix(MatrixRecord* out, const char* text, const char** end) {
  Fixed rows[3][3];
  for (auto& row : rows) {
    std::int32_t count = 3;
    CString2FixedArray(text, row, &count, ',', &text);
    if (count < 3) return false;
    if (*text == '\r') ++text;
    // The last column of a matrix holds Fract numbers, with 30 bits behind the point, and the
    // others hold Fixed ones with 16.
    row[2] = fixedToFract(row[2]);
  }
  std::memcpy(out, rows, sizeof *out);
  if (end) *end = text;
  return true;
}

// 255 characters and the closing zero fit the copy. These forms offer no `end`, since it would
// point into that copy.
bool PString2Pt(Point* out, ConstStr255Param text) {
  char copy[256];
  return CString2Pt(out, myp2cstrcpy(copy, text), nullptr);
}
bool PString2Rect(Rect* out, ConstStr255Param text) {
  char copy[256];
  return CString2Rect(out, myp2cstrcpy(copy, text), nullptr);
}
bool PString2FixedPoint(FixedPoint* out, ConstStr255Param text) {
  char copy[256];
  return CString2FixedPoint(out, myp2cstrcpy(copy, text), nullptr);
}
bool PString2Matrix(MatrixRecord* out, ConstStr255Param text) {
  char copy[256];
  return CString2Matrix(out, myp2cstrcpy(copy, text), nullptr);
}
