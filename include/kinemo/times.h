// Points in time and durations: another scale, another time base, sums and differences.
//
// A TimeRecord with a time base is a point in time; without one it is a duration, or a point that has no time
// base yet. Times that change their scale are cut off toward zero, and one is added when the new scale is
// finer and something remained: 1 at scale 600 is 2 at scale 1000. A time before 0 stays before 0.
// Every address must be there.
#pragma once

#include "kinemo/types.h"

extern "C" {

// Gives the time another scale; 0 stands for that of its time base, or for 1 without one.
void ConvertTimeScale(TimeRecord* time, TimeScale scale);

// The same moment on another time base, in that one's scale. A time without a time base is taken as one of
// the new time base. NULL as the new time base leaves the time as it is.
void ConvertTime(TimeRecord* time, TimeBase base);
// The same as if both ran at normal speed.
void ConvertTimeAtRate1(TimeRecord* time, TimeBase base);

// Turns a time of a time base into one of the clock that drives it, without a time base.
void ConvertTimeToClockTime(TimeRecord* time);

// Add to and take from the first time. The result has the first time's scale. AddTime adds the number as it
// is, whatever the time bases; the difference of two points in time is a duration.
void AddTime(TimeRecord* time, const TimeRecord* added);
void SubtractTime(TimeRecord* time, const TimeRecord* subtracted);

}  // extern "C"
