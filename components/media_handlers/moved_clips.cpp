#include "moved_clips.h"

#include <algorithm>

#include "handler.h"

namespace {

// The samples of one track of the file.
class TrackSamples {
 public:
  explicit TrackSamples(const DataUser& track) {
    if (MediaHandler* const handler = handlerBehind(track.media))
      rows_ = handler->samples().rowsIn(track.dataRefIndex);
    stretches_ = rows_;
    std::ranges::sort(stretches_, {}, &SampleRow::start);
    std::size_t last = 0;
    for (const SampleRow& row : stretches_) {
      SampleRow& before = stretches_[last];
      if (row.start <= before.end()) {
        before.size = std::max(before.end(), row.end()) - before.start;
      } else {
        stretches_[++last] = row;
      }
    }
    if (!stretches_.empty()) stretches_.resize(last + 1);
  }

  bool areNone() const { return rows_.empty(); }
  std::int64_t start() const { return stretches_.front().start; }
  std::int64_t end() const { return stretches_.back().end(); }
  // Programs also mix sound and pictures anew, and then only some places differ alike.
  bool haveAll(const std::vector<SampleRow>& clip, std::int64_t distance) const {
    return std::ranges::all_of(clip, [&](const SampleRow& row) {
      const auto next = std::ranges::upper_bound(stretches_, row.start + distance, {}, &SampleRow::start);
      return next != stretches_.begin() && next[-1].end() >= row.end() + distance;
    });
  }
  // Where the samples of a size lie, as long as there are not too many.
  std::vector<std::int64_t> startsOf(std::int64_t size, std::size_t most) const {
    std::vector<std::int64_t> starts;
    for (const SampleRow& row : rows_) {
      if (row.size != size * row.count) continue;
      for (std::int64_t at = row.start; at < row.end() && starts.size() < most; at += size)
        starts.push_back(at);
    }
    return starts;
  }

 private:
  std::vector<SampleRow> rows_, stretches_;
};

std::int64_t distanceIn(const TrackSamples& track, const SoughtClip& clip, ComponentInstance file,
                        std::int64_t known) {
  constexpr std::size_t mostPlaces = 1000;
  constexpr std::int64_t farthest = 8 << 20;            // the index of a film of several hours has less
  const std::uint32_t leastSize = known != 0 ? 0 : 16;  // less can be there by chance
  const auto isThere = [&](std::int64_t distance) {
    return distance != 0 && clip.marks.areFurtherOn(file, distance, clip.played, leastSize) &&
           track.haveAll(clip.rows, distance);
  };
  if (known != 0) return isThere(known) ? known : 0;
  // Packed samples have sizes of their own, so the largest one shows where the clip is.
  const SampleRow* largest = nullptr;
  for (const SampleRow& row : clip.rows) {
    if (row.count == 1 && (!largest || row.size > largest->size)) largest = &row;
  }
  std::vector<std::int64_t> distances;
  if (largest) {
    distances = track.startsOf(largest->size, mostPlaces);
    for (std::int64_t& place : distances) place -= largest->start;
  }
  if (!largest || distances.size() == mostPlaces) {
    const std::int64_t start = std::ranges::min(clip.rows, {}, &SampleRow::start).start,
                       end = std::ranges::max(clip.rows, {}, &SampleRow::end).end();
    const std::int64_t least = track.start() - start, most = track.end() - end;
    if (least > most) return 0;
    for (const std::int64_t likely : {least, most}) {
      if (isThere(likely)) return likely;
    }
    distances =
        clip.marks.distancesIn(file, std::max(least, -farthest), std::min(most, farthest), clip.played);
  }
  std::erase_if(distances, [&](std::int64_t distance) { return !isThere(distance); });
  return distances.size() == 1 ? distances.front() : 0;
}

}  // namespace

std::int64_t distanceOf(const SoughtClip& clip, ComponentInstance file, std::span<const DataUser> tracks,
                        std::int64_t known) {
  for (const DataUser& each : tracks) {
    const TrackSamples track(each);
    const std::int64_t distance =
        clip.rows.empty() || track.areNone() ? 0 : distanceIn(track, clip, file, known);
    if (distance != 0) return distance;
  }
  return 0;
}
