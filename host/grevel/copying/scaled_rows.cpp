/*
 * Delivers the rows of a picture as they look when it is stretched or shrunk into another
 * rectangle. The constructor settles how the columns are found: by the nearest pixel, by boxes of
 * whole pixels, or by weighted shares where the sizes do not divide evenly. read() then works out
 * the source rows for one destination row and writes as many pixels as `wanted` is wide. Averages
 * are made only if asked for and if at least one direction shrinks. They are summed with two or
 * four channels in one 64-bit number, so the limits on the sums matter.
 */
#include "host/grevel/copying/scaled_rows.h"

#include <algorithm>

#include "host/grevel/mapping.h"

namespace {

// The source coordinate under the middle of a destination pixel.
int nearest(int at, int from, int fromEnd, int to, int toEnd) {
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  // Everything is doubled to reach the middle without fractions. From 10 pixels to 4, place 1
  // gives 3 * 10 / 8 = 3.
  return static_cast<int>(from + (2 * (std::int64_t{at} - to) + 1) * size / (2 * newSize));
}

// The first destination coordinate whose source coordinate is `limit` or more.
std::int16_t firstReaching(int limit, int from, int fromEnd, int to, int toEnd) {
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  const std::int64_t a = 2 * newSize * (std::int64_t{limit} - from) - size, b = 2 * size;
  // Solves nearest() for the destination and rounds up. From 10 pixels to 4 with limit 5, a is 30
  // and b is 20, which gives 2: place 1 still reads pixel 3, place 2 reads 6. A negative quotient
  // is already rounded up by the division, so only a positive rest adds one.
  return cut(to + a / b + (a % b > 0));
}

// Each channel of a pixel in 16 bits of its own.
constexpr std::uint64_t spread(Pixel p) {
  // Bytes 0 and 2 go to the lower half and 1 and 3 to the upper: 0xAABBCCDD becomes
  // 0x00AA00CC00BB00DD.
  return (p & 0x00FF00FFu) | static_cast<std::uint64_t>(p >> 8 & 0x00FF00FFu) << 32;
}
constexpr std::uint64_t everySecond = 0x0000FFFF0000FFFF;

// Makes a pixel of bytes 0 and 1 in bits 16 and 48 of `a`, and bytes 2 and 3 in those of `b`, after rounding:
// whoever sums up begins with `halves`.
constexpr std::uint64_t halves = std::uint64_t{1} << 47 | 1 << 15;
constexpr Pixel joined(std::uint64_t a, std::uint64_t b) {
  return static_cast<Pixel>((a >> 16 & 0xFF) | (a >> 48 & 0xFF) << 8 | (b >> 16 & 0xFF) << 16 |
                            (b >> 48 & 0xFF) << 24);
}

}  // namespace

Rect ScaledRows::reachable(const Rect& source, const Rect& from, const Rect& to) {
  // Each edge becomes the first destination pixel that would read at or beyond it, so bottom and
  // right are exclusive again.
  const Rect within{firstReaching(source.top, from.top, from.bottom, to.top, to.bottom),
                    firstReaching(source.left, from.left, from.right, to.left, to.right),
                    firstReaching(source.bottom, from.top, from.bottom, to.top, to.bottom),
                    firstReaching(source.right, from.left, from.right, to.left, to.right)};
  Rect both;
  SectRect(&within, &to, &both);
  return both;
}

ScaledRows::ScaledRows(const Surface& source, const Rect& from, const Rect& to, const Rect& wanted,
                       bool average)
    : source_(source), palette_(source), from_(from), to_(to), wanted_(wanted) {
  const int fromWidth = from.right - from.left, toWidth = to.right - to.left;
  const int fromHeight = from.bottom - from.top, toHeight = to.bottom - to.top;
  average_ = average && (fromWidth > toWidth || fromHeight > toHeight);
  const Rect& bounds = source.bounds;
  const std::size_t count = static_cast<std::size_t>(wanted.right - wanted.left);
  Rect inside;
  SectRect(&from, &bounds, &inside);
  // Boxes are read without any check against the edges, so the whole source rectangle must lie
  // inside. Up to 256 pixels fit, because 256 * 255 = 65280 still goes into the 16 bits of a
  // channel.
  if (average_ && inside == from && fromWidth % toWidth == 0 && fromHeight % toHeight == 0 &&
      std::int64_t{fromWidth / toWidth} * (fromHeight / toHeight) <= 256) {
    boxWidth_ = fromWidth / toWidth;
    boxHeight_ = fromHeight / toHeight;
    firstColumn_ = from.left + (wanted.left - to.left) * boxWidth_;
    columnCount_ = static_cast<int>(count) * boxWidth_;
    sums_.resize(count);
  } else if (average_) {
    for (int h = wanted.left; h < wanted.right; ++h) {
      covers_.push_back(cover(h, from.left, from.right, to.left, to.right, bounds.left, bounds.right));
    }
    firstColumn_ = covers_.front().first;
    columnCount_ = covers_.back().first + covers_.back().count - firstColumn_;
    sums_.resize(2 * count);
  } else {
    firstColumn_ = nearest(wanted.left, from.left, from.right, to.left, to.right);
    columnCount_ = nearest(wanted.right - 1, from.left, from.right, to.left, to.right) + 1 - firstColumn_;
    // An even ratio needs just one step for all columns. Otherwise the place of each is kept, and
    // readNearest() knows this by a step of 0.
    if (fromWidth % toWidth == 0) {
      step_ = fromWidth / toWidth;
    } else {
      columns_.resize(count);
      for (std::size_t i = 0; i < count; ++i) {
        const int h = wanted.left + static_cast<int>(i);
        columns_[i] = nearest(h, from.left, from.right, to.left, to.right) - firstColumn_;
      }
    }
  }
}

ScaledRows::Cover ScaledRows::cover(int at, int from, int fromEnd, int to, int toEnd, int low, int high) {
  const std::int64_t size = std::int64_t{fromEnd} - from, newSize = std::int64_t{toEnd} - to;
  const std::size_t shares = shares_.size();
  // Nothing shrinks in this direction, so a single pixel gets the full share, even if the other
  // direction is averaged.
  if (size <= newSize) {
    shares_.push_back(256);
    return {nearest(at, from, fromEnd, to, toEnd), 1, shares};
  }
  // In units of 1 / newSize source pixels, this one reaches from `begin` over `size` of them. The shares are
  // differences of rounded sums, so that they add up to 256.
  const std::int64_t begin = (std::int64_t{at} - to) * size;
  // From 10 pixels to 4, place 1 begins at 10 and touches pixels 2 to 4. Their rounded sums 51,
  // 154 and 256 give the shares 51, 103 and 102.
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
    // Several places may be moved to the same edge pixel. They then add to its share instead of
    // opening a new one.
    if (place >= result.first + result.count) {
      shares_.push_back(0);
      ++result.count;
    }
    shares_.back() += share;
  }
  return result;
}

// The result begins at firstColumn_. It points into the source if that has aligned 32-bit pixels,
// else into row_, which the next call overwrites, so a row must be used up before another is
// fetched.
const Pixel* ScaledRows::sourceRow(int v) {
  if (source_.depth == 32) {
    const std::uint8_t* row = source_.row(v) + 4 * (firstColumn_ - source_.bounds.left);
    if (reinterpret_cast<std::uintptr_t>(row) % alignof(Pixel) == 0)
      return reinterpret_cast<const Pixel*>(row);
  }
  row_.resize(static_cast<std::size_t>(columnCount_));
  readPixels(source_, palette_, v, firstColumn_, columnCount_, row_.data());
  return row_.data();
}

void ScaledRows::read(int v, Pixel* out) {
  if (!average_) return readNearest(v, out);
  boxWidth_ > 0 ? readBoxes(v, out) : readAverage(v, out);
}

void ScaledRows::readNearest(int v, Pixel* out) {
  const int from = nearest(v, from_.top, from_.bottom, to_.top, to_.bottom);
  // Without scaling across, the pixels go straight to the caller, whatever depth they come from.
  if (step_ == 1) return readPixels(source_, palette_, from, firstColumn_, columnCount_, out);
  const Pixel* row = sourceRow(from);
  if (step_ == 0) {
    for (const int column : columns_) *out++ = row[column];
    return;
  }
  const int count = wanted_.right - wanted_.left;
  if (step_ == 2) {  // halving, again by itself because it is then faster
    for (int i = 0; i < count; ++i) out[i] = row[2 * i];
    return;
  }
  for (int i = 0; i < count; ++i) out[i] = row[std::ptrdiff_t{i} * step_];
}

// The mean of boxes of whole pixels, which all count the same.
void ScaledRows::readBoxes(int v, Pixel* out) {
  const int top = from_.top + (v - to_.top) * boxHeight_;
  std::fill(sums_.begin(), sums_.end(), 0);
  std::uint64_t* const sums = sums_.data();
  const std::size_t count = sums_.size();
  const int width = boxWidth_;
  for (int y = top; y < top + boxHeight_; ++y) {
    const Pixel* pixel = sourceRow(y);
    if (width == 2) {  // halving, which previews do most
      for (std::size_t i = 0; i < count; ++i) sums[i] += spread(pixel[2 * i]) + spread(pixel[2 * i + 1]);
      continue;
    }
    for (std::size_t i = 0; i < count; ++i) {
      for (int x = 0; x < width; ++x) sums[i] += spread(*pixel++);
    }
  }
  // One over the number of pixels, in 1/65536. A box of 2 by 2 gives 16384, so levels that add up
  // to 101 become (101 * 16384 + 32768) >> 16 = 25.
  const std::uint64_t share = 0x10000 / static_cast<std::uint64_t>(width * boxHeight_);
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint64_t sum = sums[i];
    out[i] = joined((sum & everySecond) * share + halves, (sum >> 16 & everySecond) * share + halves);
  }
}

void ScaledRows::readAverage(int v, Pixel* out) {
  // cover() puts the shares of the rows behind those of the columns. They are removed again at the
  // end, or the list would grow with each row read.
  const std::size_t kept = shares_.size();
  const Rect& bounds = source_.bounds;
  const Cover rows = cover(v, from_.top, from_.bottom, to_.top, to_.bottom, bounds.top, bounds.bottom);
  std::fill(sums_.begin(), sums_.end(), halves);
  for (int i = 0; i < rows.count; ++i) {
    const std::uint64_t rowShare = shares_[rows.shares + static_cast<std::size_t>(i)];
    const Pixel* row = sourceRow(rows.first + i);
    std::uint64_t* sum = sums_.data();
    for (const Cover& cover : covers_) {
      const Pixel* pixel = row + (cover.first - firstColumn_);
      // Taken only after cover() has run, because its additions may move the list.
      const std::uint32_t* share = shares_.data() + cover.shares;
      std::uint64_t mean = 0;
      // The shares of a cover add up to 256, so a channel stays at 65280 or less and cannot run
      // into its neighbour. The row shares add 8 bits more, hence the wider sums.
      for (int n = 0; n < cover.count; ++n) mean += spread(pixel[n]) * share[n];
      *sum++ += (mean & everySecond) * rowShare;
      *sum++ += (mean >> 16 & everySecond) * rowShare;
    }
  }
  shares_.resize(kept);
  for (std::size_t i = 0; i < sums_.size(); i += 2) *out++ = joined(sums_[i], sums_[i + 1]);
}
