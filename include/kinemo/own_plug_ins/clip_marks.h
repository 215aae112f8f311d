// A clip is its bytes. Other programs render another film into a clip's file while somebody has it open, or while nobody
// looks. They also give clips a title, take a track out, or go on recording. So a media remembers some of the bytes that
// its samples have in each file: where others lie there, the film's clip is missing, and is back when they are.
//
// These are for MediaGetPrivateInfo and MediaSetPrivateInfo; `value` is the index of a data reference.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "host/types.h"
#include "kinemo/types.h"

// Some bytes of the samples, as they are stored too. A checksum is 0 as long as nobody has seen the bytes.
struct ClipMark {
  Big<std::int64_t> start;
  Big<std::uint32_t> size;
  Big<std::uint32_t> beginning;  // of the first few, which can be there when the others are not
  Big<std::uint32_t> all;
};
inline std::uint32_t checksumOf(std::string_view bytes) {
  std::uint32_t sum = 2'166'136'261;
  for (const char byte : bytes) sum = (sum ^ static_cast<std::uint8_t>(byte)) * 16'777'619;
  return std::max(sum, 1u);
}

// Get: whether others lie there now. `second value` is the address of a bool. What is missing, or has yet to come from a
// server, tells nothing, nor does what nobody plays.
inline constexpr OSType mediaDataIsOther = 'doth';

// Get: whether the file ends before the last sample, so that nobody can tell whether that is still the same. `second value` is
// the address of a bool. It counts only where what is played is gone too.
inline constexpr OSType mediaDataIsCutShort = 'dcut';

// Get: whether one of these holds for any of the samples, also for those that nobody plays. `second value` is the address of a
// bool.
inline constexpr OSType mediaDataHasChanged = 'dchg';

// Get: looks for one of the clips that are missing. Whether any of what the track plays is there. `second value` is the
// address of a bool.
inline constexpr OSType mediaDataIsBack = 'dbck';

// Get: a new handle with all marks. Set: those of a media that has the same clip; the handle stays the caller's.
inline constexpr OSType mediaDataMarks = 'dmrk';

// Get: whether another file has the bytes.
inline constexpr OSType mediaFileLikeness = 'flik';
enum class Likeness { other, unknown, same };
struct FileLikeness {
  Handle alias;
  Likeness answer;
};

// A media and one of its data references.
struct DataUser {
  Media media;
  std::int16_t dataRefIndex;
};

// A stretch of a clip, where it was, and how much further on it lies now, or less far.
struct MovedStretch {
  std::int64_t start, end, distance;
  bool operator==(const MovedStretch&) const = default;
};
// Where all of them have moved alike, so has most likely what lies around them.
inline std::vector<MovedStretch> withAllAround(const std::vector<MovedStretch>& stretches) {
  const auto isLikeFirst = [&](const MovedStretch& each) {
    return each.distance == stretches.front().distance;
  };
  if (stretches.empty() || !std::ranges::all_of(stretches, isLikeFirst)) return stretches;
  return {{0, std::numeric_limits<std::int64_t>::max(), stretches.front().distance}};
}

// How much has to tell where a clip lies now. Packed samples have sizes of their own, plain sound is known by its marks, and
// silence only by what lies around it.
enum class MovedBy { sizes, marks, anything };

// Other programs write a clip's file anew, with a title before its data, or with its sound and pictures mixed otherwise. Get:
// whether one of the file's tracks has the media's samples in their order, and where they lie. Set: lets the media read them
// there. `second value` is the address of a MovedClip, which Set gets with the stretches of all tracks.
inline constexpr OSType mediaDataHasMoved = 'dmov';
struct SearchedSamples;
struct MovedClip {
  Handle alias;                      // of the file
  std::span<const DataUser> tracks;  // that have their samples in it
  MovedBy by;
  std::vector<MovedStretch>
      stretches;          // of the clip's other tracks, as far as they were found; Get adds those of this one
  const DataUser* track;  // that has the samples; NULL when it is another clip, or nobody can tell
  std::shared_ptr<SearchedSamples>
      searched;  // what Get has read so far, and keeps as long as somebody looks for all tracks
};

// Get: the next clip behind an index that was lost since somebody asked last, because another program has written into its
// file while the film has it open. The clip may lie elsewhere in there. `second value` is the address of a LostClip.
inline constexpr OSType mediaClipIsLost = 'dlst';
struct LostClip {
  std::int16_t index;  // 0: none
  Handle file;         // a new alias of it, wherever it is now
};
