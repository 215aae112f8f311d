// What a track plays when, and what of it is loaded beforehand.
#pragma once

#include "kinemo/types.h"

// One edit: `trackDuration` of track time shows the media from `mediaTime` on; -1 shows nothing.
struct TrackEditEntry {
  TimeValue trackDuration;
  TimeValue64 mediaTime;
  Fixed mediaRate;
  // A sound can be cut between two samples. Its edit then begins with the later one, and this tells how far before that
  // one the cut lies: 1 for not at all, and 1 more for each part of a unit of the media, which has as many parts as the
  // movie has moments in a second. With a minus sign the edit was the beginning of a whole track, which may be joined
  // with what ends nearly there. 0: nobody has kept it, as in files.
  std::int32_t cut = 0;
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
