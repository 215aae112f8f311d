// What a track plays when, and what of it is loaded beforehand.
#pragma once

#include "kinemo/types.h"

// One edit: `trackDuration` of track time shows the media from `mediaTime` on; -1 shows nothing.
struct TrackEditEntry {
  TimeValue trackDuration;
  TimeValue64 mediaTime;
  Fixed mediaRate;
};

// The edit list.
struct TrackEdits {
  std::uint32_t versionFlags;  // as stored
  std::int32_t count;
  Handle list;              // an unused first one, then `count` TrackEditEntry
  std::int32_t cacheIndex;  // the edit that was found last, with its start and end
  TimeValue cacheStart, cacheEnd;

  struct ComingMedia* coming;  // what its importer still brings, see editing/coming_media.h

  // After any change of the list.
  void changed() { cacheIndex = 0; }
};

// The part that is loaded before the track plays, and the hints for its media.
struct TrackPreload {
  TimeValue time, duration;
  std::uint32_t flags, defaultHints;
};
