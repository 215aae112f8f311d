// Where a clip lies in its file when another program has written that anew, with a title before the data.
#pragma once

#include <span>
#include <vector>

#include "clip_marks.h"
#include "samples.h"

struct SoughtClip {
  std::vector<SampleRow> rows;  // what is played of it
  const ClipMarks& marks;
  const ClipMarks* played;
};
// How much further on all of it lies among the samples of one of the file's tracks, or less far; 0 when it is another clip, or
// nobody can tell. `known` is what was found for another track of the clip, the only one that counts then.
std::int64_t distanceOf(const SoughtClip& clip, ComponentInstance file, std::span<const DataUser> tracks,
                        std::int64_t known);
