/*
 * Keeps recent lines and glyph pictures, and makes those that are not there from the machine's
 * fonts or the built-in face. layOut places glyphs without regard to size; weightsOf then scales
 * these places and finds or draws a picture for each glyph near the limits. One lock guards both
 * stores and the font code below, which has shared state of its own. Results are shared pointers,
 * so they outlast their removal from a store while somebody holds them.
 */
#include "host/grevel/letters/letters.h"

#include <functional>

#include "host/grevel/fonts/fonts.h"
#include "host/grevel/letters/recent.h"
#include "host/grevel/text/face.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

// Only a view, so that looking up a line copies no text. The key that is kept owns its text and
// converts to this, by which one hash and one comparison serve both.
struct WantedLine {
  std::u16string_view text;
  LetterStyle style;
};
struct LineKey {
  std::u16string text;
  LetterStyle style;
  operator WantedLine() const { return {text, style}; }
};
constexpr bool operator==(const WantedLine& a, const WantedLine& b) {
  return a.style == b.style && a.text == b.text;
}
struct HashOfLine {
  using is_transparent = void;
  std::size_t operator()(const WantedLine& line) const {
    return std::hash<std::u16string_view>()(line.text) * 31 + line.style.font * 8 + line.style.face;
  }
};

struct GlyphKey {
  std::uint32_t number;
  std::int32_t font;
  LetterStyle style;
  LetterSize size;
  // The part of a pixel at which the glyph begins, 0 to 3 each way, so one glyph may have up to 16
  // pictures in a size.
  Point quarters;
  constexpr bool operator==(const GlyphKey&) const = default;
};
struct HashOfGlyph {
  std::size_t operator()(const GlyphKey& key) const {
    std::uint64_t hash = 0;
    for (const std::int64_t part :
         {std::int64_t{key.number}, std::int64_t{key.font} << 16 | key.style.font << 3 | key.style.face,
          std::int64_t{key.size.across} << 32 | key.size.down,
          std::int64_t{key.quarters.h} * 4 + key.quarters.v}) {
      // Folding the upper half down after each multiplication lets every part reach the low bits,
      // and makes the order of the parts count.
      hash = (hash ^ static_cast<std::uint64_t>(part)) * 0x9E3779B97F4A7C15u;
      hash ^= hash >> 32;
    }
    return hash;
  }
};

struct Letters {
  Mutex lock;  // also for the fonts, which are for one thread
  Recent<LineKey, std::shared_ptr<const LaidLine>, HashOfLine> lines GUARDED_BY(lock){16 << 20};
  Recent<GlyphKey, std::shared_ptr<const GlyphPicture>, HashOfGlyph> pictures GUARDED_BY(lock){8 << 20};
};
Letters& letters() {
  static Lasting<Letters> all;
  return *all;
}

std::shared_ptr<const GlyphPicture> draw(const PlacedGlyph& glyph, const GlyphKey& key, const Rect& limits) {
  return std::make_shared<GlyphPicture>(
      glyph.font == 0 ? drawInFace(static_cast<char16_t>(glyph.number), key.style, key.size, limits)
                      : drawGlyph(glyph, key.style, key.size, key.quarters, limits));
}

// Larger letters are drawn anew each time, and only what is seen of them.
constexpr int largestKept = 400 * 64;

}  // namespace

std::shared_ptr<const LaidLine> layOut(std::u16string_view text, LetterStyle style) {
  Letters& all = letters();
  const Lock guard(all.lock);
  if (const auto* found = all.lines.find(WantedLine{text, style})) return *found;
  const auto line = std::make_shared<LaidLine>();
  line->edges.reserve(text.size());
  line->widths.reserve(text.size() + 1);
  haveFonts() ? layOutInFonts(text, style, *line) : layOutInFace(text, style, *line);
  // Roughly the bytes for each unit: a glyph, its edges, 8 for its width and 2 for the unit
  // itself.
  constexpr std::size_t sizeOfUnit = sizeof(PlacedGlyph) + sizeof(LaidLine::Edges) + 10;
  all.lines.keep({std::u16string(text), style}, line, 200 + text.size() * sizeOfUnit);
  return line;
}

bool runsToLeft(std::u16string_view text) {
  const Lock guard(letters().lock);
  return haveFonts() && runsToLeftInFonts(text);
}

LineMetrics metricsOf(LetterStyle style) {
  const Lock guard(letters().lock);
  return haveFonts() ? metricsOfFont(style) : metricsOfFace;
}

FontMetrics pixelsOf(const LineMetrics& metrics, const LetterSize& size) {
  // At least one pixel each, so even a leading of 0 becomes 1.
  const auto pixels = [&](int length) { return cut(std::max(size.pixelsDown(length), 1)); };
  return {pixels(metrics.ascent), pixels(metrics.descent), pixels(metrics.leading)};
}

std::vector<PlacedPicture> weightsOf(const LaidLine& line, LetterStyle style, const LetterSize& size,
                                     Point at, const Rect& limits) {
  std::vector<PlacedPicture> pictures;
  Letters& all = letters();
  const Lock guard(all.lock);
  // No letter goes further to the left of its place, nor to its right, where some are whole sentences.
  const int reach = 2 * size.across / 64 + 2, widest = 20 * size.across / 64 + 2;
  // Length times size, divided by this, is quarters of a pixel. At 12 pixels, where across is 768,
  // a place of 1600 gives 1600 * 768 / 49152 = 25 quarters: 6 pixels and 1 quarter.
  constexpr int quarter = wholeSize * 16;
  for (const PlacedGlyph& glyph : line.glyphs) {
    const bool isBuiltIn = glyph.font == 0;
    // The built-in face goes to whole pixels across, so its quarter there is always 0.
    const std::int64_t acrossQuarters = isBuiltIn
                                            ? std::int64_t{4} * size.pixelsAcross(glyph.h)
                                            : floorQuotient(glyph.h * size.across + quarter / 2, quarter),
                       downQuarters = floorQuotient(std::int64_t{glyph.v} * size.down + quarter / 2, quarter);
    // Rounding down agrees with the "& 3" below also left of the start: -5 quarters are pixel -2
    // and quarter 3.
    const std::int64_t h = at.h + floorQuotient(acrossQuarters, 4), v = at.v + floorQuotient(downQuarters, 4);
    if (h + widest < limits.left || h - reach > limits.right) continue;
    const GlyphKey key{
        glyph.number,
        glyph.font,
        style,
        size,
        {static_cast<std::int16_t>(downQuarters & 3), static_cast<std::int16_t>(acrossQuarters & 3)}};
    std::shared_ptr<const GlyphPicture> picture;
    // Drawn only within the limits, as seen from the glyph's own place. Such a picture fits this
    // one spot and must not be kept.
    if (std::max(size.across, size.down) > largestKept) {
      picture =
          draw(glyph, key,
               {cut(limits.top - v), cut(limits.left - h), cut(limits.bottom - v), cut(limits.right - h)});
    } else if (const auto* found = all.pictures.find(key)) {
      picture = *found;
    } else {
      // Limits this wide leave the picture whole, so it can serve wherever the same key comes up
      // again.
      picture = draw(glyph, key, {-0x7FFF, -0x7FFF, 0x7FFF, 0x7FFF});
      all.pictures.keep(key, picture, 100 + picture->weights.size() + 4 * picture->colors.size());
    }
    // Blanks have no pixels, and are left out.
    if (picture->width > 0) {
      pictures.push_back({static_cast<int>(h) + picture->left, static_cast<int>(v) + picture->top, picture});
    }
  }
  return pictures;
}
