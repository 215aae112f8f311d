// Which parts of a file were written. They take no memory of their own: when there are many, those that lie
// near each other count as one, with what is between them.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <array>
#include <cstddef>

class WrittenRanges {
 public:
  void add(off_t start, off_t end) {
    if (start >= end) return;
    // Those that it touches become a part of it.
    std::size_t first = 0;
    while (first < count_ && ranges_[first].end < start) ++first;
    std::size_t next = first;
    for (; next < count_ && ranges_[next].start <= end; ++next) {
      start = std::min(start, ranges_[next].start);
      end = std::max(end, ranges_[next].end);
    }
    if (next == first) {
      std::copy_backward(at(first), at(count_), at(count_ + 1));
      ++count_;
    } else {
      std::copy(at(next), at(count_), at(first + 1));
      count_ -= next - first - 1;
    }
    ranges_[first] = {start, end};
    if (count_ == ranges_.size()) joinNearest();
  }

  void add(const WrittenRanges& others) {
    others.forEach([this](off_t start, off_t end) { add(start, end); });
  }

  bool isEmpty() const { return count_ == 0; }

  template <typename See>
  void forEach(See see) const {
    for (std::size_t i = 0; i < count_; ++i) see(ranges_[i].start, ranges_[i].end);
  }

 private:
  struct Range {
    off_t start, end;
  };

  void joinNearest() {
    std::size_t nearest = 1;
    for (std::size_t i = 2; i < count_; ++i) {
      if (gapBefore(i) < gapBefore(nearest)) nearest = i;
    }
    ranges_[nearest - 1].end = ranges_[nearest].end;
    std::copy(at(nearest + 1), at(count_), at(nearest));
    --count_;
  }
  Range* at(std::size_t place) { return ranges_.data() + place; }  // also behind the last one
  off_t gapBefore(std::size_t i) const { return ranges_[i].start - ranges_[i - 1].end; }

  std::array<Range, 33> ranges_{};
  std::size_t count_ = 0;
};
