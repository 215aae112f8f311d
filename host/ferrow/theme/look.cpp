/*
 * Holds the small steps of drawing that the elements share, all in the current port and its font.
 * They leave the foreground colour and the pen changed, so a caller that needs them back keeps a
 * PenAndColors around the calls. For text, drawLine has shortened cut it to the width, moveToLine
 * put the pen on the baseline, and then draws it.
 */
#include "host/ferrow/theme/look.h"

#include "host/grevel/letters/letters.h"
#include "host/grevel/port.h"
#include "host/text/marks.h"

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
  // The sides leave out the corner pixels: across 0 to 10 the upper line runs from 1 to 8.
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
  // With 100 pixels of room and a text of 40 the line starts 0, 30 or 60 pixels in.
  const int free = rect.right - rect.left - width;
  const int left = rect.left + (side < 0 ? 0 : side > 0 ? free : free / 2);
  const int top = rect.top + (rect.bottom - rect.top - font.ascent - font.descent) / 2;
  MoveTo(cut(left), cut(top + font.ascent));
}

std::u16string shortened(std::u16string_view text, int room, bool inTheMiddle) {
  const TextSettings& font = currentPort()->text;
  const LetterSize size(font);
  const auto line = layOut(text, LetterStyle(font));
  if (size.pixelsAcross(line->width()) <= room) return std::u16string(text);
  constexpr std::u16string_view dots = u"…";
  // What the dots leave for the text, in the units of the layout. If that is negative, the loop
  // ends at once and only the dots remain.
  const std::int64_t free = size.lengthAcross(room) - layOut(dots, LetterStyle(font))->width();
  std::size_t front = 0, back = text.size();  // what lies between goes
  for (;;) {
    std::size_t nextFront = front, nextBack = back;
    // The end gets its turn when the front is longer: with 2 units kept in front and 1 behind, the
    // next comes from behind.
    if (inTheMiddle && front > text.size() - back) {
      do --nextBack;
      while (nextBack > front && belongsToLetterBefore(text, nextBack));
    } else {
      // Goes on over units that belong to the letter before, so that no letter is cut apart.
      do ++nextFront;
      while (nextFront < back && belongsToLetterBefore(text, nextFront));
    }
    // The widths add up from the start of the text, so this is the front plus what is kept behind.
    if (nextFront > nextBack || line->widths[nextFront] + line->width() - line->widths[nextBack] > free)
      break;
    front = nextFront;
    back = nextBack;
  }
  return std::u16string(text.substr(0, front)).append(dots).append(text.substr(back));
}

void drawLine(const Rect& rect, std::u16string_view text, int side, const RGBColor& color) {
  const std::u16string line = shortened(text, rect.right - rect.left);
  RGBForeColor(&color);
  moveToLine(rect, widthOfLine(line), side);
  DrawUnicodeText(line.data(), static_cast<std::int32_t>(line.size()));
}
