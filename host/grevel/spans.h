// Sets of pixels as rows of spans. Regions are computed with them, shapes are made as them, and the filler
// draws them. Unlike a region, a list of spans may have any length.
#pragma once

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
  SpanList(SpanList&&) noexcept = default;
  SpanList& operator=(const SpanList& other);
  SpanList& operator=(SpanList&&) noexcept = default;

  void setRect(const Rect& rect);
  void clear() { setRect({}); }

  const Rect& bounds() const { return bounds_; }  // (0, 0, 0, 0) when empty
  bool empty() const { return bounds_.left == bounds_.right; }
  bool isRect() const { return size_ == 0; }  // also when empty
  bool operator==(const SpanList& other) const;

  // for (Band band : list): all bands from top to bottom, also the one of a rectangle, but none when empty.
  class Iterator;
  struct End {};
  Iterator begin() const;
  End end() const { return {}; }

  // The bands as numbers: bottom, how many spans, then left and right of each. Empty for a rectangle.
  std::span<const std::int16_t> words() const { return {words_.get(), size_}; }

 private:
  friend class SpanBuilder;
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
  explicit SpanBuilder(SpanList& list);
  void rows(int top, int bottom);
  void add(int left, int right);
  void finish();

 private:
  void reserve(std::size_t more);
  void endBand();

  SpanList& list_;
  std::size_t band_ = 0;      // where the open band begins
  std::size_t previous_ = 0;  // and the one above it
  int bottom_ = 0;            // of the last band that was closed
  bool open_ = false;
};

enum class SetOperation { intersect, unite, subtract, exclude };  // exclude: what is in one of them only

// `out` may be `a` or `b`.
void combine(const SpanList& a, const SpanList& b, SetOperation operation, SpanList& out);

void offset(SpanList& list, int dh, int dv);
void inset(SpanList& list, int dh, int dv);
void map(SpanList& list, const Rect& from, const Rect& to);
bool contains(const SpanList& list, Point point);
bool meets(const SpanList& list, const Rect& rect);

class SpanList::Iterator {
 public:
  explicit Iterator(const SpanList& list);
  const Band& operator*() const { return band_; }
  const Band* operator->() const { return &band_; }
  Iterator& operator++() {
    read();
    return *this;
  }
  bool operator!=(End) const { return !done_; }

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
