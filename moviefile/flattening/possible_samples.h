// Damaged films claim to play any number of samples, without data or all with the same. So there is a limit to what is
// looked at one by one: what the film's files have room for. No film that somebody made comes near it.
#pragma once

#include <cstdint>
#include <set>

#include "kinemo/types.h"

class PossibleSamples {
 public:
  // Sound is copied in slices, however many samples these have.
  explicit PossibleSamples(TimeValue slice) : slice_(slice) {}
  // Whether there is room for those of this track too, beside all that there was room for before.
  bool haveRoomFor(Track track);

 private:
  void addFilesOf(Track track);

  const TimeValue slice_;
  std::int64_t left_ = 1 << 16;       // small ones may share their data, as pauses do
  std::set<std::int64_t> fileSizes_;  // files of the same size can be one that has several names
};
