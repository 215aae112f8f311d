/*
 * Delivers a scaled picture row by row as 32-bit pixels, either picking the source pixel under the
 * middle of each destination pixel or averaging what that pixel covers. The constructor works out
 * the columns once, and read() adds what depends on the row. The shares of the columns stay at the
 * front of shares_, while row_ and sums_ are scratch space, so one object cannot serve two reads
 * at a time.
 */
#include "host/grevel/scaled_rows.h"

#include <algorithm>
#include <cstring>

#include "host/grevel/mapping.h"

namespace {

// The source coordinate under the middle of a destination pixel.
int nearest(int at, int from, int fromEnd, int to, int toEnd) {
  // Doubling both sides keeps the half pixel in whole numbers: with 10 source pixels on 4,
  // destination 1 gives (2 * 1 + 1) * 10 / 8 = 3.
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  return static_cast<int>(from + (2 * (std::int64_t{at} - to) + 1) * size / (2 * newSize));
}

// The first destination coordinate whose source coordinate is `limit` or more.
std::int16_t firstReaching(int limit, int from, int fromEnd, int to, int toEnd) {
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  // This is nearest() solved for `at` and rounded up. With 10 source pixels on 4 and limit 3, a =
  // 14 and b = 20 give 0 + 1 = 1. Division cuts towards zero, which already rounds a negative
  // quotient up, so only a positive remainder adds one.
  const std::int64_t a = 2 * newSize * (std::int64_t{limit} - from) - size, b = 2 * size;
  return cut(to + a / b + (a % b > 0));
}

// Each channel of a pixel in 16 bits of its own.
constexpr std::uint64_t spread(Pixel p) {
  // Bytes 0 and 2 go to the lower half, 1 and 3 to the upper. Weighted with shares that add up to
  // 256, a channel reaches at most 255 * 256 = 65280, so it never spills into its neighbour.
  return (p & 0x00FF00FFu) | static_cast<std::uint64_t>(p >> 8 & 0x00FF00FFu) << 32;
}
constexpr std::uint64_t everySecond = 0x0000FFFF0000FFFF;

}  // namespace

Rect ScaledRows::reachable(const Rect& source, const Rect& from, const Rect& to) {
  // The bottom and right of `source` are exclusive, so the first coordinates that reach them are
  // exclusive ends as well.
  const Rect within{firstReaching(source.top, from.top, from.bottom, to.top, to.bottom),
                    firstReaching(source.left, from.left, from.right, to.left, to.right),
                    firstReaching(source.bottom, from.top, from.bottom, to.top, to.bottom),
                    firstReaching(source.right, from.left, from.right, to.left, to.right)};
  Rect both;
  SectRect(&within, &to, &both);
  return both;
}

// `wanted` needs at least one column, because front() and back() are taken below. It has to lie
// within reachable(), since nearest() does not clamp to the source.
ScaledRows::ScaledRows(const Surface& source, const Rect& from, const Rect& to, const Rect& wanted,
                       bool average)
    : source_(source), palette_(source), from_(from), to_(to), wanted_(wanted) {
  const int fromWidth = from.right - from.left, toWidth = to.right - to.left;
  average_ = average && (fromWidth > toWidth || from.bottom - from.top > to.bottom - to.top);
  const Rect& bounds = source.bounds;
  const std::size_t count = static_cast<std::size_t>(wanted.right - wanted.left);
  if (average_) {
    for (int h = wanted.left; h < wanted.right; ++h) {
      covers_.push_back(cover(h, from.left, from.right, to.left, to.right, bounds.left, bounds.right));
    }
    firstColumn_ = covers_.front().first;
    columnCount_ = covers_.back().first + covers_.back().count - firstColumn_;
    sums_.resize(2 * count);
  } else {
    firstColumn_ = nearest(wanted.left, from.left, from.right, to.left, to.right);
    columnCount_ = nearest(wanted.right - 1, from.left, from.right, to.left, to.right) + 1 - firstColumn_;
    // With equal widths columns_ stays empty, by which readNearest() knows that it can read the
    // row straight into `out`.
    if (fromWidth != toWidth) {
      columns_.resize(count);
      for (std::size_t i = 0; i < count; ++i) {
        const int h = wanted.left + static_cast<int>(i);
        columns_[i] = nearest(h, from.left, from.right, to.left, to.right) - firstColumn_;
      }
    }
  }
}

// Appends the shares of one destination pixel to shares_ and returns their index, which stays good
// when the vector grows. With 5 source pixels on 2, pixel 0 covers 2, 2 and 1 halves of pixels 0,
// 1 and 2: the sums 102, 205 and 256 give the shares 102, 103 and 51.
ScaledRows::Cover ScaledRows::cover(int at, int from, int fromEnd, int to, int toEnd, int low, int high) {
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  const std::size_t shares = shares_.size();
  if (size <= newSize) {
    shares_.push_back(256);
    return {nearest(at, from, fromEnd, to, toEnd), 1, shares};
  }
  // In units of 1 / newSize source pixels, this one reaches from `begin` over `size` of them. The shares are
  // differences of rounded sums, so that they add up to 256.
  const std::int64_t begin = (std::int64_t{at} - to) * size;
  const int first = static_cast<int>(begin / newSize);
  const int end = static_cast<int>((begin + size + newSize - 1) / newSize);
  std::int64_t given = 0;
  Cover result{std::clamp(from + first, low, high - 1), 0, shares};
  for (int i = first; i < end; ++i) {
    const std::int64_t covered = std::min((i + 1) * newSize - begin, size);
    const std::int64_t sum = (256 * covered + size / 2) / size;
    const auto share = static_cast<std::uint32_t>(sum - given);
    given = sum;
    const int place = std::clamp(from + i, low, high - 1);  // beyond the edge its last pixel counts
    if (place >= result.first + result.count) {
      shares_.push_back(0);
      ++result.count;
    }
    shares_.back() += share;
  }
  return result;
}

// The result points into row_, so the next call overwrites it.
const Pixel* ScaledRows::sourceRow(int v) {
  row_.resize(static_cast<std::size_t>(columnCount_));
  readPixels(source_, palette_, v, firstColumn_, columnCount_, row_.data());
  return row_.data();
}

void ScaledRows::read(int v, Pixel* out) { average_ ? readAverage(v, out) : readNearest(v, out); }

void ScaledRows::readNearest(int v, Pixel* out) {
  const int from = nearest(v, from_.top, from_.bottom, to_.top, to_.bottom);
  if (columns_.empty()) return readPixels(source_, palette_, from, firstColumn_, columnCount_, out);
  if (source_.depth == 32) {
    const std::uint8_t* row = source_.row(from) + 4 * (firstColumn_ - source_.bounds.left);
    for (const int column : columns_) std::memcpy(out++, row + 4 * column, 4);
    return;
  }
  const Pixel* row = sourceRow(from);
  for (const int column : columns_) *out++ = row[column];
}

void ScaledRows::readAverage(int v, Pixel* out) {
  const std::size_t kept = shares_.size();
  const Rect& bounds = source_.bounds;
  // The shares of this row go behind those of the columns and are cut off again after the loop.
  // Pointers into shares_ may be taken only after this call, which can move its storage.
  const Cover rows = cover(v, from_.top, from_.bottom, to_.top, to_.bottom, bounds.top, bounds.bottom);
  std::fill(sums_.begin(), sums_.end(), std::uint64_t{1} << 47 | 1 << 15);  // one half
  for (int i = 0; i < rows.count; ++i) {
    const std::uint64_t rowShare = shares_[rows.shares + static_cast<std::size_t>(i)];
    const Pixel* row = sourceRow(rows.first + i);
    std::uint64_t* sum = sums_.data();
    for (const Cover& cover : covers_) {
      const Pixel* pixel = row + (cover.first - firstColumn_);
      const std::uint32_t* share = shares_.data() + cover.shares;
      std::uint64_t mean = 0;
      // Two pixels with 255 and 0 in a channel and shares of 128 give 32640 here. A row share of
      // 256 makes that 8355840, and with the half of 32768 it is 128 << 16, so the channel becomes
      // 128.
      for (int n = 0; n < cover.count; ++n) mean += spread(pixel[n]) * share[n];
      *sum++ += (mean & everySecond) * rowShare;
      *sum++ += (mean >> 16 & everySecond) * rowShare;
    }
  }
  shares_.resize(kept);
  for (std::size_t i = 0; i < sums_.size(); i += 2) {
    // Bits 16 to 23 and 48 to 55 hold bytes 0 and 1 of the pixel in the first sum, 2 and 3 in the second.
    const std::uint64_t a = sums_[i] >> 16, b = sums_[i + 1] >> 16;
    *out++ =
        static_cast<Pixel>((a & 0xFF) | (a >> 32 & 0xFF) << 8 | (b & 0xFF) << 16 | (b >> 32 & 0xFF) << 24);
  }
}
