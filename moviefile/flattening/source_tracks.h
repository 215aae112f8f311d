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

enum class Speeds { all, normal, others };  // silence at another speed is only among all

struct SourceTrack {
  std::vector<Track> parts;  // of the movie, from the first
  Track track;               // the only one, or one that plays what all of them do
  GapShows gaps = GapShows::nothing;
  Speeds speeds = Speeds::all;  // at which the parts play what this track has
};

class SourceTracks {
 public:
  [[nodiscard]] OSErr find(Movie movie, bool onlyEnabled);
  const std::vector<SourceTrack>& all() const { return all_; }
  // Behind those of the movie and of tracks that it does not have.
  std::int32_t nextTrackID() const { return nextTrackID_; }

 private:
  void group(Movie movie, bool onlyEnabled);
  void separateSpeeds();
  [[nodiscard]] OSErr join(SourceTrack* source);

  std::vector<SourceTrack> all_;
  std::int32_t nextTrackID_ = 0;
  OwnMovie joined_;  // has the tracks that are made for several. They refer to the data of these
};
