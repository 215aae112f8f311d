/*
 * Gives a part of a window's or of the main screen's pixels as numbers of the machine, row by row
 * into the caller's memory. copyShownPixels takes them one for one, through a palette where the
 * depth is not 32. copyFinePixels works in the display's smaller pixels: it splits each row into
 * runs of points, takes the fine pixels where the own ones still equal `drawn`, and has Enlarging
 * blend the rest from the own ones. Both answer false, with nothing written, unless the part lies
 * wholly within the surface. `rowLength` counts numbers, not bytes.
 */
#include <algorithm>
#include <vector>

#include "host/fast_loop.h"
#include "host/grevel/fine_pixels.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/grevel/surface.h"
#include "host/grevel/window_pixels.h"

namespace {

// This goes over every frame that is shown. From bytes alpha, red, green and blue to numbers of the machine.
FAST_LOOP void toNumbers(const Pixel* row, int count, std::uint32_t* out) {
  // On a little-endian machine the bytes FF 10 20 30 are read as 0x302010FF, and the swap makes
  // 0xFF102030 of them.
  for (int i = 0; i < count; ++i) out[i] = bigEndian ? row[i] : __builtin_bswap32(row[i]);
}

// `weight` of 256 is the other's.
constexpr std::uint32_t mixed(std::uint32_t one, std::uint32_t other, std::uint32_t weight) {
  // Two channels are reckoned at once: each has 8 free bits above it, and 255 * 256 = 0xFF00 still
  // fits. This needs a `weight` of at most 256, else `rest` wraps.
  constexpr std::uint32_t everySecond = 0x00FF00FF;
  const std::uint32_t rest = 256 - weight;
  const std::uint32_t low = ((one & everySecond) * rest + (other & everySecond) * weight) >> 8 & everySecond;
  // These two are shifted down before the product, which brings them back to their own place; only
  // the fractions below need masking.
  const std::uint32_t high =
      ((one >> 8 & everySecond) * rest + (other >> 8 & everySecond) * weight) & ~everySecond;
  return low | high;
}
FAST_LOOP void mixRows(const std::uint32_t* __restrict one, const std::uint32_t* __restrict other, int count,
                       std::uint32_t weight, std::uint32_t* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = mixed(one[i], other[i], weight);
}
// Each point becomes `scale` pixels; `points` has one more on either side.
template <int scale>
FAST_LOOP void enlargeRow(const std::uint32_t* __restrict points, int count, std::uint32_t* __restrict out) {
  for (int i = 0; i < count; ++i) {
    for (int k = 0; k < scale; ++k) {
      // With a scale of 2 the pixels lie at -1 and 1 and take 64 of 256 from the left and the
      // right neighbour; with 3 they lie at -2, 0 and 2 and take 85, 0 and 85.
      const int fromMiddle = 2 * k + 1 - scale;  // in halves of a pixel
      const auto weight =
          static_cast<std::uint32_t>(256 * (fromMiddle < 0 ? -fromMiddle : fromMiddle) / (2 * scale));
      out[scale * i + k] = mixed(points[i + 1], points[fromMiddle < 0 ? i : i + 2], weight);
    }
  }
}

// A window's own pixels as a display of smaller ones shows them.
class Enlarging {
 public:
  Enlarging(const Surface& own, const Rect& all, int scale, int left, int right)
      : own_(own), all_(all), scale_(scale), left_(left), count_(right - left) {
    for (auto* row : {&one_, &other_, &mixed_}) row->resize(static_cast<std::size_t>(count_) + 2);
    enlarged_.resize(static_cast<std::size_t>(count_) * static_cast<std::size_t>(scale));
  }

  // One row of pixels, from the left side of the first point on.
  const std::uint32_t* row(int v) {
    // The same blend downwards: with a scale of 2 row 5 is the lower half of point 2, so it takes
    // 64 of 256 from point 3.
    const int fromMiddle = 2 * (v % scale_) + 1 - scale_, point = v / scale_;
    read(point, one_);
    read(point + (fromMiddle < 0 ? -1 : 1), other_);
    mixRows(one_.data(), other_.data(), count_ + 2,
            static_cast<std::uint32_t>(256 * std::abs(fromMiddle) / (2 * scale_)), mixed_.data());
    // `enlarged_` has room for `scale_` pixels a point, so a further scale needs its own case
    // here.
    const auto enlarge = scale_ == 2 ? enlargeRow<2> : scale_ == 3 ? enlargeRow<3> : enlargeRow<4>;
    enlarge(mixed_.data(), count_, enlarged_.data());
    return enlarged_.data();
  }

 private:
  // Beyond the edge its last pixel counts.
  void read(int v, std::vector<std::uint32_t>& out) const {
    // The pointer is moved back by the left bound, so that it can be indexed with coordinates.
    const auto* const row =
        reinterpret_cast<const Pixel*>(own_.row(std::clamp<int>(v, all_.top, all_.bottom - 1))) -
        own_.bounds.left;
    toNumbers(row + left_, count_, out.data() + 1);
    toNumbers(row + std::max<int>(left_ - 1, all_.left), 1, out.data());
    toNumbers(row + std::min<int>(left_ + count_, all_.right - 1), 1, &out.back());
  }

  const Surface& own_;
  const Rect all_;
  const int scale_, left_, count_;
  std::vector<std::uint32_t> one_, other_, mixed_, enlarged_;
};

}  // namespace

bool copyFinePixels(const char* pixels, const Rect& part, const Rect& all, std::uint32_t* out,
                    std::size_t rowLength) {
  const ScreenUse use;
  const int scale = pixelsPerPoint();
  const bool isWindow = areWindowPixels(pixels);
  const Surface own = isWindow ? windowSurface(pixels) : Surface((**mainScreen()).pixMap);
  Rect seen, inside;
  const Rect known = scaled(own.bounds, scale);
  if (!own || own.depth != 32 || !SectRect(&all, &own.bounds, &seen) || !SectRect(&known, &part, &inside) ||
      inside != part)
    return false;
  const FineMemory fine = fineMemoryOf(pixels);
  // Points that the part only touches count too: with a scale of 2, pixels 3 to 7 need points 1 to
  // 4, ends excluded. `begin` and `count` then cut the runs back to the part.
  const int left = part.left / scale, right = (part.right + scale - 1) / scale;
  Enlarging enlarging(own, seen, scale, left, right);
  for (int v = part.top; v < part.bottom; ++v, out += rowLength) {
    const std::ptrdiff_t first = v / scale * own.rowBytes;
    const auto* const points = reinterpret_cast<const Pixel*>(own.base + first);
    const auto* const drawn = fine.drawn ? reinterpret_cast<const Pixel*>(fine.drawn + first) : nullptr;
    const auto* const finest = reinterpret_cast<const Pixel*>(fine.pixels + v * scale * own.rowBytes);
    const std::uint32_t* enlarged = nullptr;
    for (int h = left; h < right;) {
      const bool isFine = drawn && drawn[h] == points[h];
      const int begin = std::max<int>(h * scale, part.left);
      while (++h < right && (drawn && drawn[h] == points[h]) == isFine) {
      }
      const int count = std::min<int>(h * scale, part.right) - begin;
      if (isFine) {
        toNumbers(finest + begin, count, out + (begin - part.left));
      } else {
        // Blended at most once a row, and not at all where every point is fine. It begins at the
        // left side of point `left`, which may lie before the part.
        if (!enlarged) enlarged = enlarging.row(v);
        std::copy_n(enlarged + (begin - left * scale), count, out + (begin - part.left));
      }
    }
  }
  return true;
}

bool copyShownPixels(const char* pixels, const Rect& part, std::uint32_t* out, std::size_t rowLength) {
  const ScreenUse use;
  const Surface screen = areWindowPixels(pixels) ? windowSurface(pixels) : Surface((**mainScreen()).pixMap);
  Rect inside;
  if (!screen || !SectRect(&screen.bounds, &part, &inside) || inside != part) return false;
  const Palette palette(screen);
  const int count = part.right - part.left;
  for (int v = part.top; v < part.bottom; ++v, out += rowLength) {
    const Pixel* row = out;
    if (screen.depth == 32) {
      row = reinterpret_cast<const Pixel*>(screen.row(v)) + part.left;
    } else {
      // The row is read into `out` and then converted in place, so toNumbers must go on allowing
      // both its pointers to be the same.
      readPixels(screen, palette, v, part.left, count, out);
    }
    toNumbers(row, count, out);
  }
  return true;
}
