// Times inside the library. The calls are described in kinemo/times.h.
#pragma once

#include "kinemo/types.h"

// A value of one scale in another: the one way in which times change their scale. It is cut off, and one more
// when the new scale is finer and something remained; a time before 0 stays before 0, and one without a scale
// keeps its number.
wide convertedToScale(wide value, TimeScale from, TimeScale to);

// The nearest time that a TimeValue can tell.
TimeValue limitedTimeValue(wide time);
// A time as the calls for time bases answer it: what fits into 32 bits without a sign keeps them.
TimeValue unsignedTimeValue(wide time);

void ConvertTimeScale_priv(TimeRecord* time, TimeScale scale);
void ConvertTime_priv(TimeRecord* time, TimeBase base);
void ConvertTimeAtRate1_priv(TimeRecord* time, TimeBase base);
void ConvertTimeToClockTime_priv(TimeRecord* time);
void AddTime_priv(TimeRecord* time, const TimeRecord* added);
void SubtractTime_priv(TimeRecord* time, const TimeRecord* subtracted);
