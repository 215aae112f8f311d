// Where a clip lies in its file when another program has written that anew, with a title before the data, or with its sound and
// pictures mixed otherwise.
#pragma once

#include <cstddef>
#include <map>
#include <utility>
#include <vector>

#include "clip_marks.h"
#include "track_rows.h"

struct MediaHandler;

// All that a media has of a clip, and what is needed of that.
struct SoughtRows {
  SoughtRows(const std::vector<SampleRow>& rows, const std::vector<SampleRow>& ofPlayed);

  TrackRows all, played;  // in the order of the file, each sample once
  bool areAllPlayed, areOfOneSize;
};

// Each media is looked for several times, in every track of the file: their tables, which can be long, are read only once.
struct SearchedSamples {
  template <typename Rows>
  using ByMedia = std::map<std::pair<const MediaHandler*, std::int16_t>, Rows>;

  ByMedia<SoughtRows> clips;
  ByMedia<TrackRows> tracks;
  std::size_t steps = 0;  // that looking took so far: a film can have any number of tracks
};

struct SoughtClip {
  OSType mediaType;
  const SoughtRows& rows;
  const ClipMarks& marks;
  const ClipMarks* marksOfPlayed;
};
// See mediaDataHasMoved.
void findMoved(const SoughtClip& clip, ComponentInstance file, MovedClip* moved);
