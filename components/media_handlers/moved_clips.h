// Where a clip lies in its file when another program has written that anew, with a title before the data.
#pragma once

#include <span>
#include <vector>

#include "clip_marks.h"

class Samples;

// Samples of one size that lie side by side.
struct SampleRow {
  std::int64_t start, size, count;

  std::int64_t end() const { return start + size; }
};
// Those behind a data reference that lie in a stretch.
std::vector<SampleRow> rowsBehind(const Samples& samples, std::int16_t dataRef, std::int64_t start = 0,
                                  std::int64_t end = INT64_MAX);

struct SoughtClip {
  std::vector<SampleRow> rows;  // what is played of it
  const ClipMarks& marks;
  const ClipMarks* played;
};
// How much further on all of it lies among the samples of one of the file's tracks, or less far; 0 when it is another clip, or
// nobody can tell. `known` is what was found for another track of the clip.
std::int64_t distanceOf(const SoughtClip& clip, ComponentInstance file, std::span<const DataUser> tracks,
                        std::int64_t known);
