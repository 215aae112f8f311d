// Edit lists for tests.
#pragma once

#include <vector>

#include "host/memory.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/seeds.h"

// Gives the track these edits and the duration that they have together.
inline void setEdits(Track track, const std::vector<TrackEditEntry>& edits) {
  TrackEdits& own = (*track)->edits;
  QRMemSetHandleSize(own.list, static_cast<Size>((edits.size() + 1) * sizeof(TrackEditEntry)));
  (*track)->duration = 0;
  for (std::size_t i = 0; i < edits.size(); ++i) {
    trackEdits(track)[i] = edits[i];
    (*track)->duration += edits[i].trackDuration;
  }
  own.count = static_cast<std::int32_t>(edits.size());
  own.cacheIndex = 0;
  bumpSeed(&(*track)->seed);
}
