// Copying the media of a whole movie into another one: track by track, or in slices of all tracks, so that
// what plays together lies together. What nobody can plan comes first.
#pragma once

#include <memory>
#include <vector>

#include "editing/media_copy.h"
#include "kinemo/types.h"
#include "moviefile/flattening/planned_track.h"
#include "moviefile/flattening/source_tracks.h"

struct TrackCopy {
  Track source, target;
  MediaCopy copy;
  GapShows gaps = GapShows::nothing;
  Speeds speeds = Speeds::all;
  std::unique_ptr<PlannedTrack> plan = nullptr;  // without one all is copied in one piece, as it is
  TimeValue end = INT32_MAX;                     // of what is copied of this track
  TimeValue start = 0;                           // where the track's media begins
  TimeValue preroll = 0;                         // how long before its time the data is wanted
  std::int64_t skips = 0;                        // slices to come in which there is nothing to copy
  bool isDone = false;
};

struct CopySettings {
  bool interleaves = true;
  bool honoursPreroll = true;
  bool copiesPreloadedFirst = true;  // tracks that are to be in memory before the movie plays
  bool loadsAhead = true;            // reads the sources in large pieces
  TimeValue slice = 1;
  TimeValue end = 0;  // of what is copied
};

// The first error ends it.
[[nodiscard]] OSErr copyTracks(std::vector<TrackCopy>& copies, const CopySettings& settings);
