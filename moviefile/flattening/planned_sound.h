// Packets of compressed sound with several rates or numbers of channels. Other programs decode a second in front of each
// edit, and take the settings of the wrong clip from there on: so one edit plays all packets. Clips begin and end with whole
// ones, at most half a packet beside their cut, and silence fills the gaps.
#pragma once

#include "movie/shown_moments.h"
#include "moviefile/flattening/planned_track.h"

class PlannedSound : public PlannedTrack {
 public:
  using PlannedTrack::PlannedTrack;
  // Only sound whose descriptions differ needs that.
  static bool canPlan(Track track);
  // Whether two tracks can be joined to one that can be planned.
  static bool hasNormalSpeed(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  [[nodiscard]] OSErr planSilence(TimeValue64 until);
  [[nodiscard]] OSErr planClip(const PlayedEdit& edit);
  void dropShortEnd(TimeValue64 time);
};
