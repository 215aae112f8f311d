// Reads what a file tells of its fragments. It needs no movie.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

// What holds for the samples of a track unless a fragment says otherwise.
struct SampleDefaults {
  std::uint32_t description = 0, duration = 0, size = 0, flags = 0;
};
// What the atom 'mvex' in a movie atom says, of which the end may be missing.
struct FragmentDefaults {
  std::map<std::uint32_t, SampleDefaults> tracks;  // by track ID
  std::uint32_t movieDuration = 0;                 // with all fragments; 0 when the file does not say
};
FragmentDefaults readFragmentDefaults(std::string_view movieAtom);

// Samples that are alike and lie together.
struct SampleRun {
  std::int64_t place;
  std::uint32_t size, duration, flags;  // of each; without a duration it lasts until the next one
  std::int32_t displayOffset;
  std::int64_t count;

  std::int64_t end() const { return place + count * size; }
};

// Of so many samples of this duration, the first of which is shown at a time, how many are shown before the end.
constexpr std::int64_t countBefore(std::int64_t end, std::int64_t first, std::int64_t duration,
                                   std::int64_t count) {
  if (first >= end || duration == 0) return first < end ? count : 0;
  return std::min(count, (end - first + duration - 1) / duration);
}

// What a fragment brings for a track. Times are in the time scale of its media.
struct TrackFragment {
  std::uint32_t trackID = 0, description = 0;
  std::optional<std::int64_t> time;  // at which the first sample is decoded
  std::int64_t pause = 0;            // instead of samples, in the time scale of the movie
  std::vector<SampleRun> runs;
};
// Samples end where they did, so that what is rounded does not add up.
void changeTimeScale(TrackFragment* fragment, std::int64_t from, std::int64_t to);

// Takes the samples out of it whose data ends before this place of the file, up to the first one that is not
// there.
TrackFragment takeSamplesBefore(std::int64_t end, TrackFragment* fragment);

struct Fragment {
  std::vector<TrackFragment> tracks;
  std::int64_t dataEnd = 0;
};

// Reads the contents of an atom 'moof', which begins at this place of the file. False when it is damaged.
bool readFragment(std::string_view atoms, std::int64_t place, const FragmentDefaults& defaults,
                  Fragment* fragment);
