#include "host/grevel/text/face.h"

#include <algorithm>

#include "host/grevel/text/glyphs.h"

namespace {

constexpr int drawnSize = 12;  // the text size at which the letters look as they are drawn
constexpr int ascent = 9, descent = 3, leading = 1;

template <typename Character>
int advanceOf(Character c, const TextScale& scale) {
  const int width = glyphOf(c).width;
  return width ? std::max(scale.across(width + (scale.face & boldFace ? 1 : 0)), 1) : 0;
}

}  // namespace

TextScale::TextScale(const TextSettings& settings, Point numerator, Point denominator) : face(settings.face) {
  const int size = settings.size > 0 ? settings.size : drawnSize;
  const auto ratio = [&](std::int16_t n, std::int16_t d) -> Ratio {
    if (n <= 0 || d <= 0) return {size, drawnSize};
    return {std::int64_t{size} * n, std::int64_t{drawnSize} * d};
  };
  across_ = ratio(numerator.h, denominator.h);
  down_ = ratio(numerator.v, denominator.v);
}

int TextScale::scaled(int distance, const Ratio& ratio) {
  const std::int64_t n = distance * ratio.numerator;
  const std::int64_t down =
      n >= 0 ? n / ratio.denominator : -((ratio.denominator - 1 - n) / ratio.denominator);
  return static_cast<int>(std::clamp<std::int64_t>(down, -0x10000, 0x10000));
}

template <typename Character>
int widthOfText(const Character* text, int count, const TextScale& scale) {
  std::int64_t width = 0;
  for (int i = 0; i < count; ++i) width += advanceOf(text[i], scale);
  return static_cast<int>(std::min<std::int64_t>(width, 0x7FFF));
}

template int widthOfText(const unsigned char*, int, const TextScale&);
template int widthOfText(const char16_t*, int, const TextScale&);

FontMetrics metricsOfText(const TextScale& scale) {
  const auto distance = [&](int d) {
    return static_cast<std::int16_t>(std::min(std::max(scale.down(d), 1), 0x7FFF));
  };
  return {distance(ascent), distance(descent), distance(leading)};
}

template <typename Character>
void makeText(const Character* text, int count, const TextScale& scale, Point at, const Rect& limits,
              SpanList& out) {
  const auto topOf = [&](int row) { return scale.down(row - glyphRowsAboveBaseline); };
  const int unit = std::max(scale.across(1), 1);
  const int underline = scale.face & underlineFace ? topOf(glyphRowsAboveBaseline + 1) : 0x20000;
  const int top = std::max(topOf(0), limits.top - at.v),
            bottom = std::min(topOf(glyphRows) + 1, limits.bottom - at.v);

  SpanBuilder builder(out);
  int row = 0;
  for (int v = top; v < bottom; ++v) {
    // Small letters lose no row and no column: what falls together is joined.
    while (row < glyphRows && std::max(topOf(row + 1), topOf(row) + 1) <= v) ++row;
    int end = row;
    while (end < glyphRows && topOf(end) <= v) ++end;

    builder.rows(at.v + v, at.v + v + 1);
    const int slant = scale.face & italicFace ? -v / 4 : 0;
    int h = at.h;
    if (v >= underline && v < underline + std::max(scale.down(1), 1)) {
      builder.add(h, h + widthOfText(text, count, scale));
      continue;
    }
    for (int i = 0; i < count && h < 0x8000; ++i) {
      const Glyph& glyph = glyphOf(text[i]);
      unsigned bits = 0;
      for (int r = row; r < end; ++r) bits |= glyph.rows[r];
      for (int column = 0; bits; ++column, bits = bits << 1 & 0xFF) {
        if (!(bits & 0x80)) continue;
        const int left = scale.across(column);
        const int right = std::max(scale.across(column + 1), left + 1) + (scale.face & boldFace ? unit : 0);
        builder.add(h + slant + left, h + slant + right);
      }
      h += advanceOf(text[i], scale);
    }
  }
  builder.finish();
}
template void makeText(const unsigned char*, int, const TextScale&, Point, const Rect&, SpanList&);
template void makeText(const char16_t*, int, const TextScale&, Point, const Rect&, SpanList&);
