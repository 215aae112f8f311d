// The samples that a track has in a file, by their bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "samples.h"

// Samples that lie side by side, and how many bytes of the track come before them.
struct TrackRow : SampleRow {
  std::int64_t before;
};

// The samples of a track one behind the other, wherever they lie: that is what stays when another program writes them.
class TrackRows {
 public:
  explicit TrackRows(const std::vector<SampleRow>& rows) {
    rows_.reserve(rows.size());
    for (const SampleRow& row : rows) {
      rows_.push_back({row, size_});
      size_ += row.size;
    }
    byPlace_ = rows_;
    std::ranges::sort(byPlace_, {}, &TrackRow::start);
  }

  const std::vector<TrackRow>& all() const { return rows_; }
  std::int64_t size() const { return size_; }
  std::int64_t start() const { return byPlace_.front().start; }
  std::int64_t end() const { return byPlace_.back().end(); }
  // How many bytes come before a place of the file; none where it has something else.
  std::optional<std::int64_t> bytesBefore(std::int64_t place) const {
    const auto next = std::ranges::upper_bound(byPlace_, place, {}, &TrackRow::start);
    if (next == byPlace_.begin() || next[-1].end() <= place) return std::nullopt;
    return next[-1].before + place - next[-1].start;
  }
  // The last one that begins up to a place of the file.
  const TrackRow& rowAt(std::int64_t place) const {
    const auto next = std::ranges::upper_bound(byPlace_, place, {}, &TrackRow::start);
    return next == byPlace_.begin() ? *next : next[-1];
  }
  // The one that has the byte behind so many others.
  std::vector<TrackRow>::const_iterator rowBehind(std::int64_t bytes) const {
    return std::ranges::upper_bound(rows_, bytes, {}, &TrackRow::before) - 1;
  }

 private:
  std::vector<TrackRow> rows_, byPlace_;
  std::int64_t size_ = 0;
};
