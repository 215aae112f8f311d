// Time code. Others take the number in a track's first sample for that of the film's first picture, wherever in the sample the
// track begins. So what is cut gets a sample of its own, with the number of its first frame.
#pragma once

#include "moviefile/flattening/planned_track.h"

class PlannedTimeCode : public PlannedTrack {
 public:
  using PlannedTrack::PlannedTrack;
  static bool canPlan(Track track);
  [[nodiscard]] OSErr plan() override;

 private:
  [[nodiscard]] OSErr addNumberAt(TimeValue64 time, std::int32_t sample, TimeValue64 appears);
};
