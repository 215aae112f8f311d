// Where a clip lies in its file when another program has written that anew, with a title before the data, or with its sound and
// pictures mixed otherwise.
#pragma once

#include <vector>

#include "clip_marks.h"
#include "samples.h"

struct SoughtClip {
  OSType mediaType;
  std::vector<SampleRow> rows;    // all that the media has of it
  std::vector<SampleRow> played;  // what is needed of them
  const ClipMarks& marks;
  const ClipMarks* marksOfPlayed;
};
// See mediaDataHasMoved.
void findMoved(const SoughtClip& clip, ComponentInstance file, MovedClip* moved);
