/*
 * Mixes letters into pixels by how much of each pixel they cover, or lays their own colours over
 * them. fillWeights joins the letters' bounds, clips them through Drawing and calls fill for each
 * surface, then again with enlarged letters where there are fine pixels. Surfaces of 32 bits are
 * mixed in place; for other depths a row is read as full colours, mixed, and written back where it
 * changed. shapeOf turns the same pictures into plain spans.
 */
#include <optional>
#include <vector>

#include "host/cut.h"
#include "host/grevel/fine_pixels.h"
#include "host/grevel/regions/clip.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes/fill.h"

namespace {

// `weight` goes from 0 to 256.
constexpr Pixel mixed(Pixel below, Pixel above, unsigned weight) {
  constexpr Pixel everySecond = 0x00FF00FF;
  const unsigned rest = 256 - weight;
  // Two channels are mixed at once, 16 bits apart: a sum is at most 255 * 256 = 65280, so none
  // spills into its neighbour. The channels of `high` are moved down 8 bits beforehand, so their
  // products already lie in the right place.
  const Pixel low = (below & everySecond) * rest + (above & everySecond) * weight;
  const Pixel high = (below >> 8 & everySecond) * rest + (above >> 8 & everySecond) * weight;
  return (low >> 8 & everySecond) | (high & ~everySecond);
}

// Stretches 0 to 255 over 0 to 256, so that full cover leaves nothing of the pixel below: 127
// stays 127, 128 becomes 129 and 255 becomes 256.
constexpr unsigned wholeWeight(unsigned byte) { return byte + (byte >> 7); }

// A part of one row of a letter.
void mixRow(const GlyphPicture& letter, std::size_t first, int count, Pixel ink, Pixel* pixels) {
  if (!letter.colors.empty()) {
    for (int i = 0; i < count; ++i) {
      const Pixel above = letter.colors[first + i];
      // The colour is added whole, so it has to be multiplied by its alpha already. With alpha
      // 0xFF nothing of the pixel below is left; with 0x80 it keeps 127 parts of 256.
      if (above) pixels[i] = above + mixed(pixels[i], 0, wholeWeight(alphaOf(above)));
    }
    return;
  }
  const std::uint8_t* weights = &letter.weights[first];
  for (int i = 0; i < count; ++i) {
    if (weights[i] == 0xFF) {
      pixels[i] = ink;
    } else if (weights[i]) {
      pixels[i] = mixed(pixels[i], ink, wholeWeight(weights[i]));
    }
  }
}

Rect boundsOf(const PlacedPicture& letter) {
  return {cut(letter.v), cut(letter.h), cut(letter.v + letter.picture->height),
          cut(letter.h + letter.picture->width)};
}

// Calls back with each part of a row of the letter that lies in the shape.
template <typename See>
void forEachRow(const PlacedPicture& letter, const SpanList& shape, const Rect& limits, See see) {
  Rect bounds = boundsOf(letter);
  if (!SectRect(&bounds, &limits, &bounds)) return;
  for (const Band& band : shape) {
    // Bands run from top to bottom, so none further down can touch the letter.
    if (band.top >= bounds.bottom) return;
    const int bottom = std::min<int>(band.bottom, bounds.bottom);
    for (int v = std::max<int>(band.top, bounds.top); v < bottom; ++v) {
      for (const Span span : band.spans) {
        const int left = std::max(span.left, bounds.left), right = std::min(span.right, bounds.right);
        if (left >= right) continue;
        // For a letter 8 pixels wide at v 20 and h 10, the pixel at v 22 and h 13 has the index 2
        // * 8 + 3 = 19.
        const std::size_t row = std::size_t{1} * (v - letter.v) * letter.picture->width;
        see(v, left, right - left, row + (left - letter.h));
      }
    }
  }
}

void fill(const Surface& surface, Pixel ink, std::span<const PlacedPicture> letters, const SpanList& shape) {
  const Palette palette(surface);
  std::optional<ColorMatcher> matcher;
  if (surface.depth <= 8) matcher.emplace(surface.colors);
  std::vector<Pixel> row;
  for (const PlacedPicture& letter : letters) {
    forEachRow(letter, shape, surface.bounds, [&](int v, int h, int count, std::size_t first) {
      if (surface.depth == 32) {
        auto* pixels = reinterpret_cast<Pixel*>(surface.row(v)) + (h - surface.bounds.left);
        return mixRow(*letter.picture, first, count, ink, pixels);
      }
      row.resize(static_cast<std::size_t>(count));
      readPixels(surface, palette, v, h, count, row.data());
      const std::vector<Pixel> before = row;
      mixRow(*letter.picture, first, count, ink, row.data());
      // What stays as it is keeps its number: several may have the same colour.
      for (int i = 0; i < count; ++i) {
        if (row[i] != before[i]) writePixels(surface, matcher ? &*matcher : nullptr, v, h + i, 1, &row[i]);
      }
    });
  }
}

}  // namespace

SpanList shapeOf(std::span<const PlacedPicture> letters) {
  SpanList shape, one;
  for (const PlacedPicture& letter : letters) {
    const GlyphPicture& picture = *letter.picture;
    SpanBuilder builder(one);
    for (int v = 0; v < picture.height; ++v) {
      builder.rows(letter.v + v, letter.v + v + 1);
      for (int h = 0; h < picture.width; ++h) {
        const std::size_t place = std::size_t{1} * v * picture.width + h;
        const int weight = picture.colors.empty() ? picture.weights[place] : alphaOf(picture.colors[place]);
        if (weight >= 0x80) builder.add(letter.h + h, letter.h + h + 1);
      }
    }
    builder.finish();
    combine(shape, one, SetOperation::unite, shape);
  }
  return shape;
}

void fillWeights(GrevelPort& port, std::span<const PlacedPicture> letters,
                 const std::function<std::vector<PlacedPicture>(int scale)>& enlarge) {
  if (letters.empty()) return;
  Rect bounds = boundsOf(letters.front());
  for (const PlacedPicture& letter : letters) {
    const Rect each = boundsOf(letter);
    UnionRect(&bounds, &each, &bounds);
  }
  const Drawing drawing(port, SpanList(bounds));
  if (!drawing) return;
  const FinePixels fine(*port.pixMap, drawing.pixels);
  const Pixel ink = pixelOf(port.foreground);
  forEachSurface(*port.pixMap, drawing.pixels.bounds(),
                 [&](const Surface& surface) { fill(surface, ink, letters, drawing.pixels); });
  // Enlarged letters are asked for only when there are fine pixels. The vector is a temporary that
  // lives until fill returns.
  if (fine) fill(fine.surface(), ink, enlarge(fine.scale()), fine.area);
}
