// The entries of a sample table, one after the other:
//
//   for (const KMSampleTableEntry& entry : EntryRange(table)) ...
//
// Each stands until the next one is asked for, and the table must not change meanwhile.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "kinemo/own_plug_ins/sample_table_entries.h"

class EntryRange {
 public:
  // From an entry on, which counts from 1; all that there are, or so many.
  explicit EntryRange(KMSampleTable table, std::uint32_t first = 1, std::uint32_t count = UINT32_MAX)
      : table_(table),
        first_(first),
        end_(first + std::min(count, KMSampleTableGetNumberOfEntries(table) - (first - 1))) {}

  class Iterator {
   public:
    using iterator_concept = std::input_iterator_tag;
    using iterator_category = std::input_iterator_tag;
    using value_type = KMSampleTableEntry;
    using difference_type = std::ptrdiff_t;
    using pointer = const KMSampleTableEntry*;
    using reference = const KMSampleTableEntry&;

    Iterator() = default;
    explicit Iterator(EntryRange* range) : range_(range) {}
    reference operator*() const { return *range_->next_; }
    pointer operator->() const { return range_->next_; }
    Iterator& operator++() {
      if (++range_->next_ == range_->endOfRead_) range_->readOn();
      return *this;
    }
    void operator++(int) { ++*this; }
    bool operator==(std::default_sentinel_t) const { return range_->next_ == range_->endOfRead_; }

   private:
    EntryRange* range_ = nullptr;
  };

  // Begins anew.
  Iterator begin() {
    nextToRead_ = first_;
    atOnce_ = 1;
    readOn();
    return Iterator(this);
  }
  std::default_sentinel_t end() const { return {}; }
  bool empty() const { return first_ >= end_; }

 private:
  // Many callers need only the first one.
  static constexpr std::uint32_t mostAtOnce = 64, growth = 8;

  void readOn() {
    const std::uint32_t count = nextToRead_ < end_ ? std::min(end_ - nextToRead_, atOnce_) : 0;
    atOnce_ = std::min(atOnce_ * growth, mostAtOnce);
    if (count > 0) KMSampleTableCopyEntries(table_, nextToRead_, count, read_);
    nextToRead_ += count;
    next_ = read_;
    endOfRead_ = read_ + count;
  }

  KMSampleTable table_;
  std::uint32_t first_, end_, nextToRead_ = 0;
  std::uint32_t atOnce_ = 1;
  KMSampleTableEntry read_[mostAtOnce];
  const KMSampleTableEntry *next_ = nullptr, *endOfRead_ = nullptr;
};
