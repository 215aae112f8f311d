#include "host/ferrow/theme/look.h"

#include <algorithm>

#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/text.h"

void fill(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}
void frame(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  FrameRect(&rect);
}
void line(int v1, int h1, int v2, int h2, const RGBColor& color) {
  RGBForeColor(&color);
  MoveTo(cut(h1), cut(v1));
  LineTo(cut(h2), cut(v2));
}

void box(const Rect& rect, const RGBColor& inside, const RGBColor& border) {
  fill(inset(rect, 1), inside);
  line(rect.top, rect.left + 1, rect.top, rect.right - 2, border);
  line(rect.bottom - 1, rect.left + 1, rect.bottom - 1, rect.right - 2, border);
  line(rect.top + 1, rect.left, rect.bottom - 2, rect.left, border);
  line(rect.top + 1, rect.right - 1, rect.bottom - 2, rect.right - 1, border);
}

int widthOfLine(std::string_view text) {
  return TextWidth(text.data(), 0, cut(static_cast<int>(text.size())));
}

// Where a line that wide begins.
static void moveToLine(const Rect& rect, int width, int side) {
  FontMetrics font;
  GetFontMetrics(&font);
  const int free = rect.right - rect.left - width;
  const int left = rect.left + (side < 0 ? 0 : side > 0 ? free : free / 2);
  const int top = rect.top + (rect.bottom - rect.top - font.ascent - font.descent) / 2;
  MoveTo(cut(left), cut(top + font.ascent));
}

void drawLine(const Rect& rect, std::string_view text, int side, const RGBColor& color) {
  Str255 line;
  copyText(text, line);
  TruncString(cut(rect.right - rect.left), line, truncateEnd);
  RGBForeColor(&color);
  moveToLine(rect, TextWidth(line + 1, 0, line[0]), side);
  DrawText(line + 1, 0, line[0]);
}

void drawLine(const Rect& rect, std::u16string_view text, int side, const RGBColor& color) {
  std::u16string line(text);
  const auto width = [&] { return UnicodeTextWidth(line.data(), static_cast<std::int32_t>(line.size())); };
  while (width() > rect.right - rect.left && !text.empty()) {
    text.remove_suffix(1);
    line = std::u16string(text) + u'…';
  }
  RGBForeColor(&color);
  moveToLine(rect, width(), side);
  DrawUnicodeText(line.data(), static_cast<std::int32_t>(line.size()));
}

std::string romanText(MRStringRef text) {
  if (!text) return {};
  std::string roman(static_cast<std::size_t>(MRStringGetLength(text)) + 1, '\0');
  if (!MRStringGetCString(text, roman.data(), static_cast<MRIndex>(roman.size()), encodingRoman)) {
    // Characters that Halden Roman lacks become question marks.
    MRIndex used = 0;
    const MRIndex length = MRStringGetLength(text);
    MRStringGetBytes(text, {0, length}, encodingRoman, '?', false,
                     reinterpret_cast<std::uint8_t*>(roman.data()), length, &used);
    roman.resize(static_cast<std::size_t>(used));
    return roman;
  }
  roman.resize(roman.find('\0'));
  return roman;
}
