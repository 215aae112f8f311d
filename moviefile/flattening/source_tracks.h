// The tracks of a movie as a flat film has them. Most programs play one track with pictures and one with sound. So clips
// that follow each other in the same place are one track there, whatever their rates, time scales and languages are.
// The movie itself keeps a track for each, which remembers all of that.
#pragma once

#include <vector>

#include "kinemo/types.h"
#include "moviefile/flattening/own_movie.h"

// What is seen where a track with pictures has a gap.
enum class GapShows {
  nothing,
  othersInFront,  // smaller or translucent ones, so that a picture that stayed in the gap would be seen with them
  othersBehind,
};

struct SourceTrack {
  std::vector<Track> parts;  // of the movie, from the first
  Track track;               // the only one, or one that plays what all of them do
  GapShows gaps = GapShows::nothing;
};

class SourceTracks {
 public:
  [[nodiscard]] OSErr find(Movie movie, bool onlyEnabled);
  const std::vector<SourceTrack>& all() const { return all_; }

 private:
  void group(Movie movie, bool onlyEnabled);
  [[nodiscard]] OSErr join(SourceTrack* source);

  std::vector<SourceTrack> all_;
  OwnMovie joined_;  // has the tracks that are made for several. They refer to the data of these
};
