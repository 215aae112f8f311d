// How a movie follows its time base.
#pragma once

#include "kinemo/types.h"

// Movie time and rate.
struct MovieClock {
  KMCallBack rateCallBack, timeCallBack;
  bool chosenByClient;  // the clock stays when tracks come and go
  bool usesDefaultClock;
  Word source;  // the track or audio context that supplies the clock, or 0
  bool timeChangedSinceTask;
  bool audioResetOption;
  std::int32_t extraRootStarts;  // starts of the root audio context to undo when the movie stops
  std::uint32_t overloadCountBase, overloadCountAtStop;
};

// The part that plays: `end` is a time, not a duration; start -1 is the whole movie.
struct MovieSegment {
  TimeValue start, end;
};
