/*
 * Lays out and draws text with the small letters of glyphs.h, which are drawn for text size 12 and
 * stretched to other sizes. layOutInFace works in fractions of the text size, so its result does
 * not depend on pixels. drawInFace turns one letter into pixels around its origin on the baseline,
 * cut to the limits it is given.
 */
#include "host/grevel/text/face.h"

#include "host/grevel/text/glyphs.h"

namespace {

constexpr int rowsOfSize = 12;  // the text size at which the letters look as they are drawn
constexpr std::int64_t unit = wholeSize / rowsOfSize;

// The pixel in which a row or column of the drawing begins.
int edgeOf(int place, int size) {
  // Sizes count 64ths of a pixel: at 18 pixels, which is 1152, place 3 begins at 3456 / 768 = 4.5,
  // so in pixel 4.
  return static_cast<int>(floorQuotient(std::int64_t{place} * size, 64 * rowsOfSize));
}

}  // namespace

void layOutInFace(std::u16string_view text, LetterStyle style, LaidLine& line) {
  std::int64_t h = 0;
  for (const char16_t letter : text) {
    const int width = glyphOf(letter).width;
    // Letters of no width stay without the bold unit too. They get no glyph but still an edge and
    // a width, so that both lists keep one entry for each UTF-16 unit.
    const std::int64_t end = h + (width ? width + (style.face & boldFace ? 1 : 0) : 0) * unit;
    if (width) line.glyphs.push_back({letter, 0, h, 0});
    line.edges.push_back({h, end});
    line.widths.push_back(end);
    h = end;
  }
}

GlyphPicture drawInFace(char16_t letter, LetterStyle style, const LetterSize& size, const Rect& limits) {
  const Glyph& glyph = glyphOf(letter);
  const auto rowAt = [&](int row) { return edgeOf(row - glyphRowsAboveBaseline, size.down); };
  const int bold = style.face & boldFace ? std::max(edgeOf(1, size.across), 1) : 0;
  const auto slantAt = [&](int v) { return style.face & italicFace ? -v / 4 : 0; };

  GlyphPicture picture;
  picture.top = std::max<int>(rowAt(0), limits.top);
  // A last row that is pushed to one full pixel can end one below its edge.
  const int bottom = std::min<int>(rowAt(glyphRows) + 1, limits.bottom);
  picture.left = std::max<int>(slantAt(bottom), limits.left);
  const int right = std::min<int>(edgeOf(8, size.across) + 8 + bold + slantAt(picture.top), limits.right);
  if (picture.top >= bottom || picture.left >= right) return {};
  picture.height = bottom - picture.top;
  picture.width = right - picture.left;
  picture.weights.resize(std::size_t{1} * picture.width * picture.height);

  int row = 0;
  for (int v = picture.top; v < bottom; ++v) {
    // Small letters lose no row and no column: what falls together is joined.
    while (row < glyphRows && std::max(rowAt(row + 1), rowAt(row) + 1) <= v) ++row;
    unsigned bits = 0;
    // At half size rows 0 and 1 both begin at -4, so that line shows the bits of both.
    for (int r = row; r < glyphRows && (r == row || rowAt(r) <= v); ++r) bits |= glyph.rows[r];
    std::uint8_t* const weights = &picture.weights[std::size_t{1} * (v - picture.top) * picture.width];
    const int begin = slantAt(v) - picture.left;
    for (int column = 0; bits; ++column, bits = bits << 1 & 0xFF) {
      if (!(bits & 0x80)) continue;
      const int left = edgeOf(column, size.across);
      const int end = std::max(edgeOf(column + 1, size.across), left + 1) + bold;
      for (int h = std::max(begin + left, 0); h < std::min(begin + end, picture.width); ++h)
        weights[h] = 0xFF;
    }
  }
  return picture;
}
