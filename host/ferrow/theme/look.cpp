#include "host/ferrow/theme/look.h"

#include <string>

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

int widthOfLine(std::u16string_view text) {
  return UnicodeTextWidth(text.data(), static_cast<std::int32_t>(text.size()));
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

void drawLine(const Rect& rect, std::u16string_view text, int side, const RGBColor& color) {
  const int room = rect.right - rect.left;
  std::u16string line(text);
  if (widthOfLine(text) > room) {
    constexpr std::u16string_view dots = u"…";
    int width = widthOfLine(dots);
    std::size_t end = 0;
    while (end < text.size() && (width += widthOfLine(text.substr(end, 1))) <= room) ++end;
    line = std::u16string(text.substr(0, end)).append(dots);
  }
  RGBForeColor(&color);
  moveToLine(rect, widthOfLine(line), side);
  DrawUnicodeText(line.data(), static_cast<std::int32_t>(line.size()));
}
