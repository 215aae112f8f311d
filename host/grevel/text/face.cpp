#include "host/grevel/text/face.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "host/grevel/text/glyphs.h"

namespace {

using grevel::glyphBlocks;
using grevel::glyphRows;
using grevel::glyphRowsAboveBaseline;

constexpr int drawnSize = 12;  // the text size at which the letters look as they are drawn
constexpr int ascent = 9, descent = 3, leading = 1;
constexpr int blankWidth = 4;

struct Glyph {
  int width = 0;
  std::array<std::uint8_t, glyphRows> rows{};  // the first column in the highest bit
};

// By byte. What is no letter of Halden Roman is a box.
using Face = std::array<Glyph, 256>;

// Reads the letters of some blocks one after the other.
template <typename Blocks, typename See>
constexpr void readBlocks(const Blocks& blocks, See see) {
  for (const auto& block : blocks) {
    std::array<Glyph, 20> glyphs{};
    std::size_t count = 0;
    for (int row = 0; row < glyphRows; ++row) {
      count = 0;
      int column = 0;
      for (const char c : std::string_view(block[row])) {
        if (c == ' ') {
          ++count;
          column = 0;
          continue;
        }
        if (c == '#') glyphs[count].rows[row] |= 0x80 >> column;
        glyphs[count].width = ++column + 1;
      }
    }
    for (std::size_t i = 0; i <= count; ++i) see(glyphs[i]);
  }
}

// A letter with a mark above it. Capitals get lower by two rows.
constexpr Glyph withMark(const Glyph& letter, bool isCapital, grevel::Mark mark) {
  Glyph made = letter;
  if (mark == grevel::cedilla) {
    made.rows[8] |= 0x20;
    made.rows[9] |= 0x40;
    return made;
  }
  if (isCapital) {
    constexpr int kept[] = {0, 2, 3, 4, 6, 7};
    for (int i = 0; i < 6; ++i) made.rows[2 + i] = letter.rows[kept[i]];
  }
  const int shift = letter.width <= 4 ? -1 : 0;  // narrow letters have it further left
  for (int row = 0; row < 2; ++row) {
    made.rows[row] = 0;
    int column = shift;
    for (const char c : std::string_view(grevel::markRows[mark][row])) {
      if (c == '#' && column >= 0) made.rows[row] |= 0x80 >> column;
      ++column;
    }
  }
  made.width = std::max(letter.width, letter.width <= 2 ? 4 : 0);
  return made;
}

constexpr Face readFace() {
  Face face{};
  std::size_t next = '!';
  readBlocks(glyphBlocks, [&](const Glyph& glyph) { face[next++] = glyph; });
  if (next != 0x80) throw "the face has a letter too many or too few";
  const Glyph box = face[0x7F];
  face.fill(box);
  face[' '].width = face[0xA0].width = blankWidth;
  face[' '].rows = face[0xA0].rows = {};
  next = '!';
  readBlocks(glyphBlocks, [&](const Glyph& glyph) { face[next++] = glyph; });
  next = 0;
  readBlocks(grevel::symbolBlocks, [&](const Glyph& glyph) { face[grevel::symbolCodes[next++]] = glyph; });
  if (next != std::size(grevel::symbolCodes)) throw "a symbol has no code";
  for (const grevel::MarkedLetter& each : grevel::markedLetters) {
    const auto letter = static_cast<unsigned char>(each.letter);
    face[each.code] = withMark(face[letter], letter < 'a', each.mark);
  }
  return face;
}
constexpr Face face = readFace();

const Glyph& glyphOf(unsigned char c) { return face[c]; }

int advanceOf(unsigned char c, const TextScale& scale) {
  return std::max(scale.across(glyphOf(c).width + (scale.face & boldFace ? 1 : 0)), 1);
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

int widthOfText(const unsigned char* text, int count, const TextScale& scale) {
  std::int64_t width = 0;
  for (int i = 0; i < count; ++i) width += advanceOf(text[i], scale);
  return static_cast<int>(std::min<std::int64_t>(width, 0x7FFF));
}

FontMetrics metricsOfText(const TextScale& scale) {
  const auto distance = [&](int d) {
    return static_cast<std::int16_t>(std::min(std::max(scale.down(d), 1), 0x7FFF));
  };
  return {distance(ascent), distance(descent), distance(leading)};
}

void makeText(const unsigned char* text, int count, const TextScale& scale, Point at, const Rect& limits,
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
