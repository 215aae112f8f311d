#include "editing/samples_there.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"

namespace {

constexpr std::int32_t entriesAtOnce = 1024;

// Samples of one size whose data lies side by side, however the media keeps them.
struct SampleRun {
  std::int64_t offset, count;
  std::int64_t samples, bytes;  // of which one packet has so many
  std::int64_t duration;
  std::int32_t first, description;

  std::int64_t end() const { return offset + count / samples * bytes; }
  bool hasSizesOf(const SampleRun& other) const {
    return duration == other.duration && samples == other.samples && bytes == other.bytes;
  }
};

class SampleRuns {
 public:
  SampleRuns(ComponentInstance media, std::int32_t first) : media_(media), next_(first) {}

  // Where a sample's data lies; -1 when the media does not tell.
  static std::int64_t placeOf(ComponentInstance media, std::int32_t sample) {
    SampleRuns runs(media, sample);
    runs.read(1);
    return runs.runs_.empty() ? -1 : runs.runs_[0].offset;
  }

  // None behind the last one, or when the media does not tell.
  std::optional<SampleRun> next() {
    std::optional<SampleRun> run = take();
    while (const SampleRun* const more = run ? peek() : nullptr) {
      if (more->offset != run->end() || more->description != run->description || !more->hasSizesOf(*run))
        break;
      run->count += more->count;
      ++position_;
    }
    return run;
  }

 private:
  const SampleRun* peek() {
    if (position_ == runs_.size()) read();
    return position_ < runs_.size() ? &runs_[position_] : nullptr;
  }
  std::optional<SampleRun> take() {
    const SampleRun* const run = peek();
    if (!run) return std::nullopt;
    ++position_;
    return *run;
  }
  void read(std::int32_t most = entriesAtOnce) {
    runs_.clear();
    position_ = 0;
    TimeValue64 time = 0;
    std::int32_t description = 0;
    Owned<KMSampleTable> table;
    if (MediaSampleNumToDecodeTime(media_, next_, &time, nullptr) != noErr ||
        MediaCopyMutableSampleTable(media_, &time, nullptr, nullptr, &description, 0, nullptr, most,
                                    table.out()) != noErr)
      return;
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      const std::int64_t count = entry.numberOfSamples, size = entry.dataSize,
                         packets = std::gcd(count, size);
      if (count == 0) return;
      runs_.push_back({entry.dataOffset, count, count / packets, size / packets, entry.decodeDuration, next_,
                       description});
      next_ += static_cast<std::int32_t>(count);
    }
  }

  ComponentInstance media_;
  std::int32_t next_;
  std::vector<SampleRun> runs_;
  std::size_t position_ = 0;
};

// The samples that are looked for, in so many runs at most.
std::vector<SampleRun> runsBetween(ComponentInstance media, std::int32_t first, std::int32_t last,
                                   std::size_t most) {
  std::vector<SampleRun> all;
  SampleRuns runs(media, first);
  for (std::int64_t left = std::int64_t{last} - first + 1; left > 0 && all.size() < most;) {
    std::optional<SampleRun> run = runs.next();
    if (!run || (!all.empty() && run->description != all[0].description)) return {};
    run->count = std::min(run->count, (left + run->samples - 1) / run->samples * run->samples);
    left -= run->count;
    all.push_back(*run);
  }
  return all;
}

// How many samples of a run lie before those of a part of it; -1 when that is none.
std::int64_t samplesBefore(const SampleRun& part, const SampleRun& run) {
  const std::int64_t bytes = part.offset - run.offset;
  if (bytes < 0 || part.end() > run.end() || run.bytes == 0 || !part.hasSizesOf(run)) return -1;
  return bytes % run.bytes == 0 ? bytes / run.bytes * run.samples : -1;
}

class DescriptionsThere {
 public:
  DescriptionsThere(ComponentInstance media, SampleDescriptionHandle wanted)
      : media_(media), wanted_(wanted) {}
  bool isWanted(std::int32_t index) {
    if (index == last_) return isWanted_;
    last_ = index;
    const OwnedHandle there(QRMemNewHandle(0));
    const auto wanted = reinterpret_cast<Handle>(wanted_);
    const Size size = QRMemGetHandleSize(wanted);
    isWanted_ = there && MediaGetSampleDescription(media_, index, Handle{there}) == noErr &&
                QRMemGetHandleSize(there) == size &&
                std::memcmp(*Handle{there}, *wanted, static_cast<std::size_t>(size)) == 0;
    return isWanted_;
  }

 private:
  ComponentInstance media_;
  SampleDescriptionHandle wanted_;
  std::int32_t last_ = 0;
  bool isWanted_ = false;
};

// Most media have their data in the order of their samples. Then this is the first one whose data lies there.
std::int32_t sampleAtPlace(ComponentInstance media, std::int64_t place) {
  std::int32_t low = 1, high = 1;
  if (MediaGetSampleCount(media, &high) != noErr) return 1;
  while (low < high) {
    const std::int32_t middle = low + (high - low) / 2;
    if (SampleRuns::placeOf(media, middle) < place) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

struct Found {
  std::int32_t first = 0;  // 0: nowhere
  std::size_t runs = 0;
};

// How many of the runs follow each other in a media that has the first one in `run`. All but the first begin with a
// run there, and all but the last end with one.
template <typename Next>
std::size_t countThere(std::span<const SampleRun> wanted, const SampleRun& run, Next next,
                       DescriptionsThere* descriptions) {
  if (!descriptions->isWanted(run.description)) return 0;
  std::int64_t end = run.end();
  std::size_t count = 1;
  for (; count < wanted.size() && end == wanted[count - 1].end(); ++count) {
    const std::optional<SampleRun> more = next();
    const bool isThere = more && samplesBefore(wanted[count], *more) == 0;
    if (!isThere || !descriptions->isWanted(more->description)) break;
    end = more->end();
  }
  return count;
}

Found findAtPlace(std::span<const SampleRun> wanted, ComponentInstance media,
                  DescriptionsThere* descriptions) {
  SampleRuns runs(media, sampleAtPlace(media, wanted[0].offset));
  const std::optional<SampleRun> run = runs.next();
  const std::int64_t before = run ? samplesBefore(wanted[0], *run) : -1;
  if (before < 0) return {};
  return {run->first + static_cast<std::int32_t>(before),
          countThere(
              wanted, *run, [&] { return runs.next(); }, descriptions)};
}

// The runs of a media that have any of those that are looked for.
class RunsWithWanted {
 public:
  RunsWithWanted(std::vector<SampleRun> wanted, ComponentInstance media) {
    std::ranges::sort(wanted, {}, &SampleRun::offset);
    SampleRuns runs(media, 1);
    bool hasLast = false;
    while (const std::optional<SampleRun> run = runs.next()) {
      auto each = std::ranges::lower_bound(wanted, run->offset, {}, &SampleRun::offset);
      while (each != wanted.end() && each->offset < run->end() && samplesBefore(*each, *run) < 0) ++each;
      const bool hasAny = each != wanted.end() && each->offset < run->end();
      if (hasAny) all_.push_back({*run, hasLast});
      hasLast = hasAny;
    }
  }

  // Where the first of the runs is, and most of the others follow it.
  Found findMost(std::span<const SampleRun> wanted, DescriptionsThere* descriptions) const {
    Found most;
    for (std::size_t i = 0; i < all_.size() && most.runs < wanted.size(); ++i) {
      const SampleRun& run = all_[i].run;
      const std::int64_t before = samplesBefore(wanted[0], run);
      if (before < 0) continue;
      const auto next = [this, at = i]() mutable -> std::optional<SampleRun> {
        ++at;
        return at < all_.size() && all_[at].followsLast ? std::optional(all_[at].run) : std::nullopt;
      };
      const std::size_t count = countThere(wanted, run, next, descriptions);
      if (count > most.runs) most = {run.first + static_cast<std::int32_t>(before), count};
    }
    return most;
  }

 private:
  struct Run {
    SampleRun run;
    bool followsLast;
  };
  std::vector<Run> all_;
};

// None when any of the runs is missing.
std::vector<SamplesThere> findAll(const std::vector<SampleRun>& runs, ComponentInstance media,
                                  DescriptionsThere* descriptions) {
  std::optional<RunsWithWanted> elsewhere;  // looks at all samples, once
  std::vector<SamplesThere> parts;
  for (std::span<const SampleRun> wanted(runs); !wanted.empty();) {
    Found found = findAtPlace(wanted, media, descriptions);
    if (found.runs == 0) {
      if (!elsewhere) elsewhere.emplace(runs, media);
      found = elsewhere->findMost(wanted, descriptions);
    }
    if (found.runs == 0) return {};
    parts.push_back({wanted[0].first, found.first});
    wanted = wanted.subspan(found.runs);
  }
  return parts;
}

}  // namespace

std::vector<SamplesThere> findSamplesThere(ComponentInstance from, std::int32_t first, std::int32_t last,
                                           ComponentInstance to, SampleDescriptionHandle description) {
  DescriptionsThere descriptions(to, description);
  // Most of what is pasted is new, and clips can be long: so it is not all read before their first runs are found.
  for (std::size_t most = 1;; most *= 32) {
    const std::vector<SampleRun> runs = runsBetween(from, first, last, most);
    std::vector<SamplesThere> parts = findAll(runs, to, &descriptions);
    if (parts.empty() || runs.size() < most) return parts;
  }
}
