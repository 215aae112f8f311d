/*
 * Draws, measures and shortens text in the theme's fonts. One switch turns a ThemeFont into name,
 * number, size and face; drawing and measuring set these on the current port for one scope and
 * then put its earlier text settings back. Line height is read from the metrics of the port's
 * current font, so the font has to be set first.
 */
#include <cstring>

#include "host/ferrow/text_edit/lines.h"
#include "host/ferrow/theme/look.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/text/units.h"

namespace {

struct Font {
  // A Pascal string: the first byte is the length, written in octal, so \13 stands for the 11
  // letters of Application.
  const char* name;
  std::int16_t number, size;
  std::uint8_t face;
};

Font fontOf(ThemeFont font) {
  switch (font) {
    // The built-in face is drawn for 12 points, and its figures cannot be told apart below that: the small
    // fonts are no smaller.
    case themeApplicationFont:
      return {"\13Application", applicationFont, 12, plainFace};
    case themeSmallEmphasizedSystemFont:
    case themeEmphasizedSystemFont:
      return {"\6System", systemFont, 12, boldFace};
    default:
      return {"\6System", systemFont, 12, plainFace};
  }
}

// Remembers the port that was current at the start, so the settings go back to that port even if
// another has become current since.
class PortFont {
 public:
  explicit PortFont(ThemeFont font) {
    GetPort(&port_);
    GetPortText(port_, &settings_);
    UseThemeFont(font);
  }
  ~PortFont() { SetPortText(port_, &settings_); }
  PortFont(const PortFont&) = delete;
  PortFont& operator=(const PortFont&) = delete;

 private:
  CGrafPtr port_;
  TextSettings settings_;
};

int lineHeight() {
  FontMetrics font;
  GetFontMetrics(&font);
  return font.ascent + font.descent + font.leading;
}

}  // namespace

void UseThemeFont(ThemeFont font) {
  // Returns before fontOf, whose default case would replace the port's own font with the plain
  // system font.
  if (font == themeCurrentPortFont) return;
  CGrafPtr port;
  GetPort(&port);
  const Font wanted = fontOf(font);
  const TextSettings settings{wanted.number, wanted.face, wanted.size, 1};
  SetPortText(port, &settings);
}

OSErr GetThemeFont(ThemeFont font, Str255 name, std::int16_t* size, std::uint8_t* style) {
  const Font found = fontOf(font);
  if (name) std::memcpy(name, found.name, static_cast<std::size_t>(found.name[0]) + 1);
  if (size) *size = found.size;
  if (style) *style = found.face;
  return 0;
}

void DrawThemeTextBox(MRStringRef text, ThemeFont font, const Rect* bounds) {
  withoutExceptions([&] {
    const PenAndColors port;
    const PortFont use(font);
    const std::u16string units = unitsOf(text);
    int top = bounds->top;
    for (const TextLine& each : breakLines(units, bounds->right - bounds->left)) {
      const LineInUse use(each);
      const int bottom = top + lineHeight();
      drawLine({cut(top), bounds->left, cut(bottom), bounds->right}, visiblePart(units, each),
               each.sideOfStart(), ink);
      top = bottom;
      // Tested after drawing, so the first line is drawn even in a box of no height, and the last
      // may end below the box.
      if (top >= bounds->bottom) break;
    }
  });
}

OSErr DrawThemeText(MRStringRef text, ThemeFont font, ThemeDrawState state) {
  return withoutExceptions([&] {
    const PortFont use(font);
    RGBColor before;
    GetForeColor(&before);
    RGBForeColor(&inkOf(state));
    const std::u16string units = unitsOf(text);
    DrawUnicodeText(units.data(), static_cast<std::int32_t>(units.size()));
    RGBForeColor(&before);
    return 0;
  });
}

OSErr GetThemeTextDimensions(MRStringRef text, ThemeFont font, ThemeDrawState, bool wrap, Point* bounds,
                             std::int16_t* baseline) {
  return withoutExceptions([&] {
    const PortFont use(font);
    const std::u16string units = unitsOf(text);
    // On entry bounds->h is the width to wrap at; it is read here, before the result overwrites
    // *bounds.
    const auto lines = breakLines(units, wrap ? bounds->h : 0);
    int width = 0;
    for (const TextLine& each : lines) width = std::max(width, widthOfLine(visiblePart(units, each)));
    *bounds = {cut(static_cast<int>(lines.size()) * lineHeight()), cut(width)};
    FontMetrics metrics;
    GetFontMetrics(&metrics);
    // Counted from the bottom of the text, hence negative: descent 3 and leading 1 give -4.
    if (baseline) *baseline = cut(-metrics.descent - metrics.leading);
    return 0;
  });
}

// Returns 1 when the text was shortened and rewritten in place, and 0 when it fits and is left
// alone.
std::int16_t TruncString(std::int16_t width, Str255 text, TruncationPlace place) {
  return withoutExceptionsOr<std::int16_t>(0, [&]() -> std::int16_t {
    const std::u16string whole = unitsOf(nameFromStored(charactersOf(text))),
                         shown = shortened(whole, width, place == truncateMiddle);
    if (shown == whole) return 0;
    const Owned<MRStringRef> name(
        MRStringCreateWithCharacters(nullptr, shown.data(), static_cast<MRIndex>(shown.size())));
    copyStoredName(name, text);
    return 1;
  });
}
