/*
 * Moves pixels between two surfaces in one of two ways. Copies without change of size, depth or
 * colours move the stored bits; the others go through a converter, which reads a scaled row,
 * dithers it, mixes it with what is there and writes it. Before that, copyRows cuts the area down
 * to the pixels for which target, source and matte all have something. When source and target
 * share memory and the chosen way cannot cope with that, the source's rows are first copied aside.
 */
#include "host/grevel/copying/copy_rows.h"

#include <cstring>
#include <functional>
#include <optional>

#include "host/grevel/colors/dither.h"
#include "host/grevel/copying/scaled_rows.h"
#include "host/grevel/transfer.h"

namespace {

bool haveSameColors(const Surface& a, const Surface& b) {
  // Deeper pixels carry their colours themselves. Up to 8 bits whole entries are compared, so
  // tables that differ only in their value fields count as different too, which merely leads to
  // the slower way.
  return a.depth > 8 || (a.colors.size() == b.colors.size() &&
                         std::memcmp(a.colors.data(), b.colors.data(), a.colors.size_bytes()) == 0);
}

// Whether the bits can be copied as they are.
bool isPlain(const PixelCopy& copy, const Surface& target) {
  const Rect &from = copy.from, &to = copy.to;
  // Dithering need not be excluded: with equal size, depth and colours there is no error to
  // spread.
  return copy.mode != blendMode && copy.mode != transparentMode && !copy.matte &&
         from.right - from.left == to.right - to.left && from.bottom - from.top == to.bottom - to.top &&
         copy.source.depth == target.depth && haveSameColors(copy.source, target);
}

// Copies bits from any place in a byte to any other. The two do not overlap.
void copyBits(std::uint8_t* to, std::int64_t toBit, const std::uint8_t* from, std::int64_t fromBit,
              std::int64_t count) {
  to += toBit / 8;
  from += fromBit / 8;
  int toShift = toBit % 8, fromShift = fromBit % 8;
  while (count > 0) {
    // When both places have the same shift, this is reached as soon as the first partial byte is
    // done, and the bulk goes in one piece.
    if (toShift == 0 && fromShift == 0 && count >= 8) {
      std::memcpy(to, from, static_cast<std::size_t>(count / 8));
      to += count / 8;
      from += count / 8;
      count %= 8;
      continue;
    }
    // A turn fills at most the rest of one destination byte. With toShift 3 and 20 bits to go it
    // takes 5, and the mask becomes 0xF8 >> 3 = 0x1F, so the upper three bits stay as they were.
    const int bits = static_cast<int>(std::min<std::int64_t>(8 - toShift, count));
    int value = from[0] << fromShift & 0xFF;
    // The next byte is read only if the bits run over into it. Otherwise the last turn could read
    // beyond the end of the row.
    if (fromShift + bits > 8) value |= from[1] >> (8 - fromShift);
    const int mask = (0xFF00 >> bits & 0xFF) >> toShift;
    *to = static_cast<std::uint8_t>((*to & ~mask) | (value >> toShift & mask));
    count -= bits;
    from += (fromShift + bits) / 8;
    fromShift = (fromShift + bits) % 8;
    to += (toShift + bits) / 8;
    toShift = (toShift + bits) % 8;
  }
}

// Calls row(v, spans) for the rows of the area, upwards if so wanted.
template <typename Row>
void forEachRow(const SpanList& area, bool upwards, Row row) {
  if (!upwards) {
    for (const Band& band : area) {
      for (int v = band.top; v < band.bottom; ++v) row(v, band.spans);
    }
    return;
  }
  // The bands are walked forwards only, so they are collected first and then taken from the end.
  std::vector<Band> bands;
  const SpanList::Iterator first(area);
  if (area.isRect()) {
    bands.push_back(*first);
  } else {
    for (const Band& band : area) bands.push_back(band);
  }
  for (auto band = bands.rbegin(); band != bands.rend(); ++band) {
    for (int v = band->bottom - 1; v >= band->top; --v) row(v, band->spans);
  }
}

// Needs surfaces for which isPlain holds. If they overlap, the depth must be 8 or more and the
// rows equally long, as copyRows makes sure.
void copyPlain(const PixelCopy& copy, const Surface& target, const SpanList& area, bool overlaps) {
  const Surface& source = copy.source;
  // Leads from a destination coordinate to a column counted from the source's left edge. With
  // from.left 30, to.left 10 and bounds.left 5 it is 15, so coordinate 10 is column 25. The rows
  // need no such step, because row() takes coordinates.
  const int dh = copy.from.left - copy.to.left - source.bounds.left;
  const int dv = copy.from.top - copy.to.top;
  const std::int64_t depth = target.depth;
  // Within the same pixels what is read later must be written later.
  const std::uint8_t* first = source.row(area.bounds().top + dv) + (area.bounds().left + dh) * depth / 8;
  const std::uint8_t* replaced =
      target.row(area.bounds().top) + (area.bounds().left - target.bounds.left) * depth / 8;
  // A source that begins lower in memory is copied from its end, as memmove would do it. std::less
  // gives an order even for pointers into different blocks, where a plain comparison promises
  // none.
  const bool backwards = overlaps && std::less<const std::uint8_t*>()(first, replaced);
  forEachRow(area, backwards, [&](int v, std::span<const Span> spans) {
    std::uint8_t* to = target.row(v);
    const std::uint8_t* from = source.row(v + dv);
    for (std::size_t i = 0; i < spans.size(); ++i) {
      // Going backwards, the spans of a row are reversed too, since the left one could overwrite
      // what the right one has yet to read. Within a span memmove takes care of it.
      const Span span = spans[backwards ? spans.size() - 1 - i : i];
      const std::int64_t toBit = (span.left - target.bounds.left) * depth, fromBit = (span.left + dh) * depth;
      const std::int64_t count = (span.right - span.left) * depth;
      if (depth < 8) {
        copyBits(to, toBit, from, fromBit, count);
      } else {
        std::memmove(to + toBit / 8, from + fromBit / 8, static_cast<std::size_t>(count / 8));
      }
    }
  });
}

// GCC makes vectors of such loops only when it is asked to.
#if defined(__GNUC__) && !defined(__clang__)
#define VECTOR_LOOP __attribute__((optimize("O3")))
#else
#define VECTOR_LOOP
#endif

// How much of each byte of a row counts, 0 to 256.
using Shares = std::vector<std::uint16_t>;

VECTOR_LOOP void mix(Pixel* line, const Pixel* old, const std::uint16_t* __restrict shares, int count) {
  auto* __restrict const to = reinterpret_cast<std::uint8_t*>(line);
  const auto* __restrict const under = reinterpret_cast<const std::uint8_t*>(old);
  for (int i = 0; i < 4 * count; ++i) {
    // A share of 256 keeps the new byte exactly and 0 the old one. New 200 over old 100 with share
    // 64 gives (12800 + 19200 + 128) >> 8 = 125.
    to[i] = static_cast<std::uint8_t>((to[i] * shares[i] + under[i] * (256 - shares[i]) + 128) >> 8);
  }
}

// Black counts all, white nothing.
VECTOR_LOOP void readShares(const Pixel* __restrict matte, int count, std::uint16_t* __restrict shares) {
  for (int i = 0; i < count; ++i) {
    const int white = brightnessOf(redOf(matte[i]), greenOf(matte[i]), blueOf(matte[i]));
    // The last term closes the gap between 255 levels and 256 shares: white 255 gives 256 - 255 -
    // 1 = 0, black gives 256, and 128 gives 127.
    const auto share = static_cast<std::uint16_t>(256 - white - (white >> 7));
    for (int k = 0; k < 4; ++k) shares[4 * i + k] = share;
  }
}

Shares sharesOf(const RGBColor& color, std::size_t count) {
  const auto share = [](std::uint16_t component) {
    // Rounds 0 to 0xFFFF to 0 to 256, so that a full component replaces the old level completely;
    // 0x8000 becomes 128.
    return static_cast<std::uint16_t>((component * 256 + 0x7FFF) / 0xFFFF);
  };
  const std::uint16_t red = share(color.red), green = share(color.green), blue = share(color.blue);
  Shares shares;
  shares.reserve(4 * count);
  while (shares.size() < 4 * count) {
    // Four shares for the four bytes of a pixel in memory. The one before red is no colour and
    // takes the largest of the three.
    shares.insert(shares.end(), {std::max({red, green, blue}), red, green, blue});
  }
  return shares;
}

bool isAligned(const Surface& surface) {
  // A low bit set in the address or in the row length shows up in the combination, so one test
  // covers the start of every row.
  return (reinterpret_cast<std::uintptr_t>(surface.base) | static_cast<std::uintptr_t>(surface.rowBytes)) %
             alignof(Pixel) ==
         0;
}

// How the background colour looks among the source's pixels.
Pixel transparentPixel(const PixelCopy& copy) {
  const Pixel background = pixelOf(copy.background);
  // Pixels of depth 16 have lost their lower bits. The background must lose them as well, or it
  // would rarely equal any of them.
  return copy.source.depth == 16 ? from15Bits(to15Bits(background)) : background;
}

// Copies rows whose pixels change on their way: they are scaled, mixed, or stored in another way.
class RowConverter {
 public:
  RowConverter(const PixelCopy& copy, const Surface& target, const SpanList& area)
      : copy_(copy),
        target_(target),
        wanted_(area.bounds()),
        rows_(copy.source, copy.from, copy.to, wanted_, copy.mode == ditherMode),
        palette_(target),
        line_(static_cast<std::size_t>(wanted_.right - wanted_.left)),
        matte_(copy.matte ? line_.size() : 0),
        old_(copy.matte || copy.mode == blendMode ? line_.size() : 0),
        blend_(sharesOf(copy.operation, copy.mode == blendMode ? line_.size() : 0)),
        shares_(4 * matte_.size()),
        isDirect_(target.depth == 32 && area.isRect() && old_.empty() && copy.mode != transparentMode &&
                  isAligned(target)) {
    if (copy.matte) {
      const Matte& matte = *copy.matte;
      matteRows_.emplace(matte.surface, matte.rect, copy.to, wanted_, copy.mode == ditherMode);
    }
    if (target.depth <= 8) matcher_.emplace(target.colors);
    // Averaging makes colours between those of the source, so its rows count as 32 bits deep. A
    // source of depth 8 that is averaged is therefore dithered even for a target of depth 16.
    const int sourceDepth = rows_.averages() ? 32 : copy.source.depth;
    if (copy.mode == ditherMode && target.depth < sourceDepth)
      dither_.emplace(target, matcher(), wanted_.right - wanted_.left);
  }
  RowConverter(const RowConverter&) = delete;
  RowConverter& operator=(const RowConverter&) = delete;

  void copyRow(int v, std::span<const Span> spans) {
    // The area is a rectangle then, so its only span is the whole row and `spans` need not be
    // looked at.
    if (isDirect_) {
      rows_.read(v, reinterpret_cast<Pixel*>(target_.row(v)) + (wanted_.left - target_.bounds.left));
      return;
    }
    rows_.read(v, line_.data());
    // Works on the whole row, also between the spans, because the errors are handed on from pixel
    // to pixel.
    if (dither_) dither_->apply(line_.data());
    if (matteRows_) matteRows_->read(v, matte_.data());
    for (const auto [left, right] : spans)
      copy_.mode == transparentMode ? copyVisible(v, left, right) : copySpan(v, left, right);
  }

 private:
  ColorMatcher* matcher() { return matcher_ ? &*matcher_ : nullptr; }

  void mixWithOld(int v, int left, int count) {
    if (old_.empty()) return;
    const int first = left - wanted_.left;
    // Read before anything is written to this span. Both mixes below use these old pixels, so with
    // a matte and blending together the blended colour is what the matte weighs.
    readPixels(target_, palette_, v, left, count, &old_[first]);
    if (copy_.mode == blendMode) mix(&line_[first], &old_[first], &blend_[4 * first], count);
    if (!copy_.matte) return;
    readShares(&matte_[first], count, &shares_[4 * first]);
    mix(&line_[first], &old_[first], &shares_[4 * first], count);
  }

  void copySpan(int v, int left, int right) {
    mixWithOld(v, left, right - left);
    writePixels(target_, matcher(), v, left, right - left, &line_[left - wanted_.left]);
  }

  // Leaves out the pixels of the background's colour. They are told before others are mixed with them.
  void copyVisible(int v, int left, int right) {
    // The bits of `opaque` are set first, so that what the source holds there cannot make a
    // background pixel look different.
    const auto isVisible = [&](int h) { return (line_[h - wanted_.left] | opaque) != transparent_; };
    // Each turn copies one visible run, and the step at its end skips the hidden pixel that ended
    // it. If 3, 4 and 6 are visible from 3 to 7, the runs are 3 to 5 and 6 to 7.
    for (int h = left; h < right; ++h) {
      const int begin = h;
      while (h < right && isVisible(h)) ++h;
      if (h > begin) copySpan(v, begin, h);
    }
  }

  const PixelCopy& copy_;
  const Surface& target_;
  // The order of the members counts, as they are made in it: wanted_ comes before the rows and
  // line_, line_ before the buffers sized by it, and old_ before isDirect_, which asks whether it
  // is empty.
  const Rect wanted_;
  ScaledRows rows_;
  std::optional<ScaledRows> matteRows_;
  std::optional<ColorMatcher> matcher_;
  std::optional<Dither> dither_;
  const Palette palette_;
  const Pixel transparent_ = transparentPixel(copy_);
  std::vector<Pixel> line_, matte_, old_;  // of the source, of the matte, and what is replaced
  const Shares blend_;
  Shares shares_;
  const bool isDirect_;  // whole rows that need no second look go straight into the target
};

void copyConverted(const PixelCopy& copy, const Surface& target, const SpanList& area) {
  RowConverter converter(copy, target, area);
  // Downwards, as the ditherer hands its errors to the row below.
  forEachRow(area, false, [&](int v, std::span<const Span> spans) { converter.copyRow(v, spans); });
}

bool overlap(const Surface& source, const Rect& from, const Surface& target, const Rect& to) {
  const std::less<const std::uint8_t*> before;
  // Compares whole rows, so rectangles side by side in the same rows count as overlapping. That
  // costs time but never spoils pixels.
  return before(source.row(from.top), target.row(to.bottom)) &&
         before(target.row(to.top), source.row(from.bottom));
}

}  // namespace

void copyRows(const PixelCopy& copy, const Surface& target, const SpanList& area) {
  const Surface& source = copy.source;
  SpanList reached;
  combine(area, SpanList(target.bounds), SetOperation::intersect, reached);
  combine(reached, SpanList(ScaledRows::reachable(source.bounds, copy.from, copy.to)),
          SetOperation::intersect, reached);
  if (copy.matte) {
    const Matte& matte = *copy.matte;
    const SpanList covered(ScaledRows::reachable(matte.surface.bounds, matte.rect, copy.to));
    combine(reached, covered, SetOperation::intersect, reached);
  }
  // From here on there is at least one pixel, which the scaled rows and the size of the side copy
  // rely on.
  if (reached.empty()) return;

  const bool plain = isPlain(copy, target);
  Rect used;
  SectRect(&source.bounds, &copy.from, &used);
  const bool overlaps = overlap(source, used, target, reached.bounds());
  // Whole bytes and equally long rows can be copied in place, because the right order alone then
  // keeps unread pixels intact.
  if (plain && (!overlaps || (target.depth >= 8 && source.rowBytes == target.rowBytes))) {
    return copyPlain(copy, target, reached, overlaps);
  }
  if (!overlaps) return copyConverted(copy, target, reached);

  // The rows of the source are copied aside.
  const std::size_t size = static_cast<std::size_t>(source.rowBytes) * (used.bottom - used.top - 1) +
                           (static_cast<std::size_t>(source.width()) * source.depth + 7) / 8;
  // The last row counts only up to its last pixel, since the padding after it need not exist. Ten
  // rows of 64 bytes with 50 pixels of depth 8 take 9 * 64 + 50 = 626 bytes.
  std::vector<std::uint8_t> aside(source.row(used.top), source.row(used.top) + size);
  Surface still = source;
  still.base = aside.data();
  // The first byte aside belongs to row used.top, so the bounds must begin there for row() to find
  // it. The columns are unchanged.
  still.bounds.top = used.top;
  still.bounds.bottom = used.bottom;
  const PixelCopy fromAside{still,          copy.from,       copy.to,   copy.mode,
                            copy.operation, copy.background, copy.matte};
  plain ? copyPlain(fromAside, target, reached, false) : copyConverted(fromAside, target, reached);
}
