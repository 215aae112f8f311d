// Sets of pixels as rows of spans. Regions are computed with them, shapes are made as them, and the filler
// draws them. Unlike a region, a list of spans may have any length.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "host/grevel/geometry.h"

struct Span {
  std::int16_t left, right;
  constexpr bool operator==(const Span&) const = default;
};

// Rows of equal spans. Spans are sorted and do not touch.
struct Band {
  int top, bottom;
  std::span<const Span> spans;
};

// The bands of a list lie directly under each other from the top to the bottom of its bounds, so those
// between may be empty. Neighbours differ. A rectangle has no bands of its own. So equal sets have equal
// lists.
class SpanList {
 public:
  SpanList() = default;  // empty
  explicit SpanList(const Rect& rect) { setRect(rect); }
  SpanList(const SpanList& other) { *this = other; }
  SpanList(SpanList&& other) noexcept { swap(other); }
  SpanList& operator=(const SpanList& other);
  SpanList& operator=(SpanList&& other) noexcept {
    swap(other);
    return *this;
  }
  void swap(SpanList& other) noexcept;

  void setRect(const Rect& rect) {
    bounds_ = rect.left < rect.right && rect.top < rect.bottom ? rect : Rect{};
    size_ = 0;
  }
  void clear() { setRect({}); }

  const Rect& bounds() const { return bounds_; }  // (0, 0, 0, 0) when empty
  bool empty() const { return bounds_.left == bounds_.right; }
  bool isRect() const { return size_ == 0; }  // also when empty
  bool operator==(const SpanList& other) const;

  // for (const Band& band : list): all bands from top to bottom, also the one of a rectangle, but none when
  // the list is empty.
  class Iterator;
  struct End {};
  Iterator begin() const;
  End end() const { return {}; }

  // The bands as numbers: bottom, how many spans, then left and right of each. Empty for a rectangle.
  std::span<const std::int16_t> words() const { return {words_.get(), size_}; }

  // Makes room for a list of so many numbers and gives it the bounds. The caller writes them, in normal form.
  std::int16_t* setWords(const Rect& bounds, std::size_t size);

 private:
  friend class SpanBuilder;
  void makeRoom(std::size_t room);  // keeps the first size_ words

  Rect bounds_{};
  std::size_t size_ = 0, room_ = 0;
  std::unique_ptr<std::int16_t[]> words_;
};

// Makes a list row by row:
//   SpanBuilder builder(list);
//   builder.rows(top, bottom);       // from top to bottom; rows left out are empty
//   builder.add(left, right);        // from left to right; what touches or overlaps is joined
//   ...
//   builder.finish();
// Coordinates may lie outside the plane: they are cut. Whatever the list had is replaced.
class SpanBuilder {
 public:
  explicit SpanBuilder(SpanList& list) : list_(list), words_(list.words_.get()) { list.clear(); }

  void rows(int top, int bottom) {
    endBand();
    top = std::max({top, bottom_, -32768});
    bottom = std::min(bottom, 32767);
    if (top >= bottom) return;
    reserve(4);
    if (kept_ == 0) {
      top_ = top;
    } else if (top > bottom_) {
      put(top, 0);
    }
    band_ = size_;
    put(bottom, 0);
    open_ = true;
  }

  void add(int left, int right) {
    left = std::max(left, -32768);
    right = std::min(right, 32767);
    if (left >= right || !open_) return;
    if (size_ > band_ + 2 && left <= words_[size_ - 1]) {
      words_[size_ - 1] = std::max(words_[size_ - 1], static_cast<std::int16_t>(right));
      return;
    }
    reserve(2);
    put(left, right);
  }

  void finish();

  // How many numbers the list has so far, without the open row. It never becomes less.
  std::size_t size() const { return kept_; }

 private:
  void reserve(std::size_t more) {
    if (size_ + more > list_.room_) grow(size_ + more);
  }
  void grow(std::size_t needed);
  void put(int a, int b) {
    words_[size_] = static_cast<std::int16_t>(a);
    words_[size_ + 1] = static_cast<std::int16_t>(b);
    size_ += 2;
  }
  // Closes the open band: drops it when it is empty and joins it with an equal one above.
  void endBand();

  SpanList& list_;
  std::int16_t* words_;  // of the list, which learns their number at the end
  std::size_t size_ = 0;
  std::size_t band_ = 0;      // where the open band begins
  std::size_t previous_ = 0;  // the last one that was kept
  std::size_t kept_ = 0;      // the end of that
  int top_ = 0, bottom_ = -32768;
  int left_ = 32767, right_ = -32768;
  bool open_ = false;
};

// Whether both bands have the same spans. They mostly differ in the first one, in one edge or the other, and
// memcmp is slow for numbers that were only just written.
inline bool haveSameSpans(const std::int16_t* a, const std::int16_t* b, std::size_t count) {
  for (std::size_t i = 0; i < 2 * count; i += 2) {
    if ((a[i] ^ b[i]) | (a[i + 1] ^ b[i + 1])) return false;
  }
  return true;
}

inline void SpanBuilder::endBand() {
  if (!open_) return;
  open_ = false;
  const std::size_t count = (size_ - band_ - 2) / 2;
  if (count == 0) {
    size_ = kept_;
    return;
  }
  std::int16_t *band = words_ + band_, *above = words_ + previous_;
  band[1] = static_cast<std::int16_t>(count);
  left_ = std::min<int>(left_, band[2]);
  right_ = std::max<int>(right_, words_[size_ - 1]);
  bottom_ = band[0];
  const bool follows = kept_ > 0 && band_ == kept_;
  if (follows && above[1] == band[1] && haveSameSpans(above + 2, band + 2, count)) {
    above[0] = band[0];
    size_ = kept_;
    return;
  }
  previous_ = band_;
  kept_ = size_;
}

enum class SetOperation { intersect, unite, subtract, exclude };  // exclude: what is in one of them only

// `out` may be `a` or `b`.
void combine(const SpanList& a, const SpanList& b, SetOperation operation, SpanList& out);

void offset(SpanList& list, int dh, int dv);
void inset(SpanList& list, int dh, int dv);
void map(SpanList& list, const Rect& from, const Rect& to);
bool contains(const SpanList& list, Point point);
bool meets(const SpanList& list, const Rect& rect);   // whether they share a pixel
bool covers(const SpanList& list, const Rect& rect);  // whether all of it is in the list

class SpanList::Iterator {
 public:
  explicit Iterator(const SpanList& list) : next_(list.words_.get()), end_(next_ + list.size_) {
    const Rect& bounds = list.bounds_;
    band_.bottom = bounds.top;
    if (!list.isRect() || list.empty()) {
      read();
      return;
    }
    whole_ = {bounds.left, bounds.right};
    band_ = {bounds.top, bounds.bottom, {&whole_, 1}};
  }
  Iterator(const Iterator&) = delete;
  Iterator& operator=(const Iterator&) = delete;

  const Band& operator*() const { return band_; }
  const Band* operator->() const { return &band_; }
  Iterator& operator++() {
    read();
    return *this;
  }
  bool operator!=(End) const { return !done_; }
  bool operator==(End) const { return done_; }

 private:
  void read() {
    if (next_ == end_) {
      done_ = true;
      return;
    }
    const std::size_t count = static_cast<std::uint16_t>(next_[1]);
    band_ = {band_.bottom, next_[0], {reinterpret_cast<const Span*>(next_ + 2), count}};
    next_ += 2 + 2 * count;
  }

  const std::int16_t *next_, *end_;
  Span whole_{};
  Band band_{};
  bool done_ = false;
};

inline SpanList::Iterator SpanList::begin() const { return Iterator(*this); }
