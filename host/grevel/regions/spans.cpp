/*
 * Computes with shapes kept as bounds plus 16-bit words: for each band its bottom, its number of
 * spans, and their left and right edges. A rectangle has no words, just bounds, which gives the
 * fast ways out in combine, offset and inset. New shapes are put together by a SpanBuilder in the
 * thread's scratch list and then swapped into place, so an input may also be the output. inset is
 * made of repeated offset and combine, while the queries at the end walk the bands from top to
 * bottom.
 */
#include "host/grevel/spans.h"

#include <cstring>

#include "host/grevel/mapping.h"
#include "host/thread_owned.h"

SpanList& SpanList::operator=(const SpanList& other) {
  // Needed in earnest: combine assigns `out = a` where both may be the same list.
  if (this == &other) return *this;
  std::int16_t* words = setWords(other.bounds_, other.size_);
  if (size_) std::memcpy(words, other.words_.get(), size_ * sizeof(std::int16_t));
  return *this;
}

void SpanList::swap(SpanList& other) noexcept {
  std::swap(bounds_, other.bounds_);
  std::swap(size_, other.size_);
  std::swap(room_, other.room_);
  std::swap(words_, other.words_);
}

bool SpanList::operator==(const SpanList& other) const {
  return bounds_ == other.bounds_ && size_ == other.size_ &&
         (size_ == 0 || std::memcmp(words_.get(), other.words_.get(), size_ * sizeof(std::int16_t)) == 0);
}

// Gives the list new bounds and a new size and returns its words for the caller to fill. If there
// is room enough the old words are still there, which offset relies on.
std::int16_t* SpanList::setWords(const Rect& bounds, std::size_t size) {
  // With size 0, makeRoom copies none of the words that are about to be replaced. If it throws,
  // the list is left as a plain rectangle.
  size_ = 0;
  if (size > room_) makeRoom(size);
  size_ = size;
  bounds_ = bounds;
  return words_.get();
}

void SpanList::makeRoom(std::size_t room) {
  // Allocated before the old words are let go, so a failure here loses nothing.
  auto words = std::make_unique_for_overwrite<std::int16_t[]>(room);
  if (size_) std::memcpy(words.get(), words_.get(), size_ * sizeof(std::int16_t));
  words_ = std::move(words);
  room_ = room;
}

void SpanBuilder::grow(std::size_t needed) {
  // makeRoom copies as many words as the list says it has, so the builder's own count must be
  // handed over first.
  list_.size_ = size_;
  // Doubling keeps the number of copies small while a list grows: 100 needed words make room for
  // 260.
  list_.makeRoom(2 * needed + 60);
  // The old array is gone after makeRoom, so the pointer has to be fetched again.
  words_ = list_.words_.get();
}

void SpanBuilder::finish() {
  endBand();
  list_.size_ = kept_;
  if (kept_ == 0) return list_.clear();
  list_.bounds_ = {cut(top_), cut(left_), cut(bottom_), cut(right_)};
  // Four words are one band with one span. Its bounds say it all, and dropping the words keeps a
  // rectangle recognizable as such.
  if (kept_ == 4) list_.size_ = 0;
}

namespace {

// Walks down a list in steps that the caller chooses.
class Rows {
 public:
  explicit Rows(const SpanList& list) : band_(list), top_(list.bounds().top) {}

  // The spans of the row `y`, which last until `end`. Rows must be asked for from top to bottom.
  std::span<const Span> at(int y, int& end) {
    while (band_ != SpanList::End{} && band_->bottom <= y) ++band_;
    // Below the last band nothing follows, so the empty row lasts to the largest coordinate.
    if (band_ == SpanList::End{}) {
      end = 32767;
      return {};
    }
    // Above the list the row is empty as far as the first band: for a top of 10, row 3 gives no
    // spans and an end of 10.
    if (y < top_) {
      end = top_;
      return {};
    }
    end = band_->bottom;
    return band_->spans;
  }

 private:
  SpanList::Iterator band_;
  int top_;
};

// The most frequent row: at most one span on each side. Pieces that turn out empty are not added.
[[gnu::always_inline]] inline void combineSpans(std::span<const Span> a, std::span<const Span> b,
                                                unsigned wanted, SpanBuilder& builder) {
  // A missing span lies at the far right with no width, so it sorts last and adds nothing.
  constexpr Span none{32767, 32767};
  Span first = a.empty() ? none : a[0], second = b.empty() ? none : b[0];
  unsigned onlyFirst = 1, onlySecond = 2;
  if (second.left < first.left) {
    std::swap(first, second);
    std::swap(onlyFirst, onlySecond);
  }
  // Cuts the row into three pieces: before the second span, common to both, and after the one that
  // ends first. For 0 to 10 and 5 to 15 these are 0 to 5, 5 to 10 and 10 to 15. A union joins them
  // to 0 to 15; without the common piece, 0 to 5 and 10 to 15 are added apart.
  const int end = std::min(first.right, second.right);
  const unsigned rest = first.right > second.right ? onlyFirst : onlySecond;
  int left = 0, right = 0;  // what is still to be added, because the next piece may go on from there
  const auto add = [&](unsigned kind, int from, int to) {
    if (!(wanted >> kind & 1) || from >= to) return;
    if (from != right) {
      builder.add(left, right);
      left = from;
    }
    right = to;
  };
  add(onlyFirst, first.left, std::min(second.left, first.right));
  add(3, second.left, end);
  // Spans that do not meet leave a gap, hence the larger start: for 0 to 5 and 8 to 12 the last
  // piece begins at 8, not at 5.
  add(rest, std::max<int>(second.left, end), std::max(first.right, second.right));
  builder.add(left, right);
}

void combineRow(std::span<const Span> a, std::span<const Span> b, unsigned wanted, SpanBuilder& builder) {
  if (a.size() <= 1 && b.size() <= 1) return combineSpans(a, b, wanted, builder);
  const std::int16_t* x = reinterpret_cast<const std::int16_t*>(a.data());
  const std::int16_t* y = reinterpret_cast<const std::int16_t*>(b.data());
  const std::int16_t *xEnd = x + 2 * a.size(), *yEnd = y + 2 * b.size();
  unsigned inside = 0;  // bit 0: within a span of `a`, bit 1: of `b`
  bool open = false;
  int left = 0;
  // Walks the edges of both rows from left to right. Taking 5 to 25 from 0 to 10 and 20 to 30
  // opens at 0, closes at 5, opens at 25 and closes at 30.
  while (x != xEnd || y != yEnd) {
    // 40000 lies beyond any 16-bit coordinate, so a row that is used up no longer gives the
    // smallest edge.
    const int atX = x != xEnd ? *x : 40000, atY = y != yEnd ? *y : 40000;
    const int at = std::min(atX, atY);
    if (atX == at) {
      inside ^= 1;
      ++x;
    }
    // Edges of both rows at the same place are taken in one step, so no empty span arises between
    // them.
    if (atY == at) {
      inside ^= 2;
      ++y;
    }
    const bool now = wanted >> inside & 1;
    if (now == open) continue;
    open = now;
    if (now) {
      left = at;
    } else {
      builder.add(left, at);
    }
  }
}

void combineRects(const Rect& a, const Rect& b, unsigned wanted, SpanList& out) {
  const int top = std::max(a.top, b.top), bottom = std::min(a.bottom, b.bottom);
  // The sorted edges make three strips, in each of which the row stays the same. Rows 0 to 10 and
  // 5 to 15 give 0, 5, 10, 15; the separate 0 to 5 and 8 to 12 give 0, 5, 8, 12, with neither
  // rectangle in the middle strip.
  const int edges[] = {std::min(a.top, b.top), std::min(top, bottom), std::max(top, bottom),
                       std::max(a.bottom, b.bottom)};
  const Span spanA{a.left, a.right}, spanB{b.left, b.right};
  SpanBuilder builder(out);
  for (int i = 0; i < 3; ++i) {
    const int y = edges[i];
    builder.rows(y, edges[i + 1]);
    combineSpans({&spanA, y >= a.top && y < a.bottom}, {&spanB, y >= b.top && y < b.bottom}, wanted, builder);
  }
  builder.finish();
}

// Bit n tells whether pixels of the kind n (1: only in a, 2: only in b, 3: in both) are wanted.
unsigned wantedBy(SetOperation operation) {
  // Indexed by the operation, so the order has to follow SetOperation. Bit 0 is clear in all of
  // them: what lies in neither shape is not wanted, and so combineRow has closed its span by the
  // last edge.
  constexpr unsigned tables[] = {0b1000, 0b1110, 0b0010, 0b0110};
  return tables[static_cast<int>(operation)];
}

void combineRows(const SpanList& a, const SpanList& b, SetOperation operation, SpanList& out) {
  const unsigned wanted = wantedBy(operation);
  const Rect &ra = a.bounds(), &rb = b.bounds();
  int top = std::min(ra.top, rb.top), bottom = std::max(ra.bottom, rb.bottom);
  // An intersection cannot reach beyond the rows common to both, nor a difference beyond those of
  // `a`, so other rows are not visited.
  if (operation == SetOperation::intersect) {
    top = std::max(ra.top, rb.top);
    bottom = std::min(ra.bottom, rb.bottom);
  } else if (operation == SetOperation::subtract) {
    top = ra.top;
    bottom = ra.bottom;
  }
  Rows rowsA(a), rowsB(b);
  SpanBuilder builder(out);
  for (int y = top; y < bottom;) {
    int endA, endB;
    const auto spansA = rowsA.at(y, endA);
    const auto spansB = rowsB.at(y, endB);
    // A strip lasts until either list changes: if one band ends at 6 and the other at 10, the
    // strips end at 6 and then at 10.
    const int end = std::min({endA, endB, bottom});
    builder.rows(y, end);
    combineRow(spansA, spansB, wanted, builder);
    y = end;
  }
  builder.finish();
}

[[gnu::tls_model("initial-exec")]] constinit thread_local ThreadOwned<SpanList> ownScratch;
SpanList& scratch() { return ownScratch.get(); }

}  // namespace

void combine(const SpanList& a, const SpanList& b, SetOperation operation, SpanList& out) {
  Rect shared;
  const bool meet = !a.empty() && !b.empty() && SectRect(&a.bounds(), &b.bounds(), &shared);
  if (operation == SetOperation::intersect) {
    if (!meet) return out.clear();
    if (a.isRect() && b.isRect()) return out.setRect(shared);
    // A rectangle that holds all of the other shape cuts nothing off it.
    if (a.isRect() && shared == b.bounds()) return void(out = b);
    // Nothing is added or taken away if `b` is empty, or if it is to be subtracted and does not
    // touch `a`.
    if (b.isRect() && shared == a.bounds()) return void(out = a);
  } else if (b.empty() || (operation == SetOperation::subtract && !meet)) {
    return void(out = a);
  } else if (a.empty()) {
    return void(out = b);
  }
  if (a.isRect() && b.isRect()) {
    combineRects(a.bounds(), b.bounds(), wantedBy(operation), scratch());
  } else {
    combineRows(a, b, operation, scratch());
  }
  // Swapped last, as `a` or `b` may be `out`. The old storage of `out` stays in scratch for the
  // next call.
  out.swap(scratch());
}

void offset(SpanList& list, int dh, int dv) {
  if (list.empty() || (dh == 0 && dv == 0)) return;
  const Rect& r = list.bounds();
  const Rect bounds = moved(r, dh, dv);
  if (list.isRect()) return list.setRect(bounds);
  // If the moved bounds changed their size, they no longer fit the coordinates. Adding to each
  // word would then wrap around, so the list is built anew.
  if (widthOf(bounds) != widthOf(r) || heightOf(bounds) != heightOf(r)) {
    SpanBuilder builder(scratch());
    for (const Band& band : list) {
      builder.rows(band.top + dv, band.bottom + dv);
      for (Span span : band.spans) builder.add(span.left + dh, span.right + dh);
    }
    builder.finish();
    list.swap(scratch());
    return;
  }
  const std::size_t size = list.words().size();
  // The size is the same, so no new room is made and the words can be moved in place.
  std::int16_t* word = list.setWords(bounds, size);
  for (const std::int16_t* end = word + size; word != end;) {
    *word++ += static_cast<std::int16_t>(dv);
    // The count itself stays as it is; only the edges after it move. With dv 2 and dh 3 the band
    // 10 1 0 5 becomes 12 1 3 8.
    for (int n = 2 * static_cast<std::uint16_t>(*word++); n > 0; --n)
      *word++ += static_cast<std::int16_t>(dh);
  }
}

namespace {

// Combines the list with copies of itself that lie 1 to `distance` further on. Each copy doubles what the
// next one covers.
void smear(SpanList& list, int distance, int directionH, int directionV, SetOperation operation) {
  SpanList copy;
  for (int covered = 0; covered < distance;) {
    // The last step is cut to what is missing: a distance of 5 takes steps of 1, 2 and 2, three
    // combinations instead of five.
    const int step = std::min(covered + 1, distance - covered);
    copy = list;
    offset(copy, directionH * step, directionV * step);
    combine(list, copy, operation, list);
    covered += step;
  }
}

}  // namespace

void inset(SpanList& list, int dh, int dv) {
  const Rect& r = list.bounds();
  if (list.isRect()) {
    if (list.empty()) return;
    return list.setRect({cut(r.top + dv), cut(r.left + dh), cut(r.bottom - dv), cut(r.right - dh)});
  }
  // What is common to all shifted copies is smaller than the shape, and their union is larger, so
  // the sign picks the operation. For 0 the choice does not matter, because smear then does
  // nothing.
  const SetOperation across = dh > 0 ? SetOperation::intersect : SetOperation::unite;
  const SetOperation down = dv > 0 ? SetOperation::intersect : SetOperation::unite;
  // Each direction works on one side: for 0 to 10 and dh 2, the copies to the left leave 0 to 8,
  // and those to the right then leave 2 to 8.
  for (const int direction : {-1, 1}) smear(list, std::abs(dh), direction, 0, across);
  for (const int direction : {-1, 1}) smear(list, std::abs(dv), 0, direction, down);
}

void map(SpanList& list, const Rect& from, const Rect& to) {
  SpanBuilder builder(scratch());
  for (const Band& band : list) {
    // Edges are mapped, not widths, so bands and spans that share an edge still share it
    // afterwards.
    builder.rows(mapped(band.top, from.top, from.bottom, to.top, to.bottom),
                 mapped(band.bottom, from.top, from.bottom, to.top, to.bottom));
    for (Span span : band.spans) {
      builder.add(mapped(span.left, from.left, from.right, to.left, to.right),
                  mapped(span.right, from.left, from.right, to.left, to.right));
    }
  }
  builder.finish();
  list.swap(scratch());
}

bool contains(const SpanList& list, Point point) {
  if (!PtInRect(point, &list.bounds())) return false;
  // A point counts as the pixel to its lower right, a rectangle of one by one.
  return meets(list, {point.v, point.h, cut(point.v + 1), cut(point.h + 1)});
}

bool meets(const SpanList& list, const Rect& rect) {
  Rect shared;
  if (!SectRect(&list.bounds(), &rect, &shared)) return false;
  for (const Band& band : list) {
    // The bands lie in order from top to bottom, so none after this one can reach the rectangle.
    if (band.top >= shared.bottom) break;
    if (band.bottom <= shared.top) continue;
    for (Span span : band.spans) {
      // Right and bottom edges are exclusive: a span that ends where the rectangle begins does not
      // meet it.
      if (span.left < shared.right && span.right > shared.left) return true;
    }
  }
  return false;
}

bool covers(const SpanList& list, const Rect& rect) {
  Rect shared;
  SectRect(&list.bounds(), &rect, &shared);
  // An empty rectangle counts as covered, even by an empty list. Any other has to lie within the
  // bounds.
  if (EmptyRect(&rect) || shared != rect) return EmptyRect(&rect);
  for (const Band& band : list) {
    if (band.top >= rect.bottom) break;
    if (band.bottom <= rect.top) continue;
    // One span must hold the whole width, because spans of a band have a gap between them and two
    // cannot cover it together.
    const bool whole = std::any_of(band.spans.begin(), band.spans.end(), [&](Span span) {
      return span.left <= rect.left && span.right >= rect.right;
    });
    if (!whole) return false;
  }
  return true;
}
