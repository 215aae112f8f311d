/*
 * Hands conversions and sums of times through enter to their implementations. The first record is
 * both input and result, so a caller who still needs the old time must copy it before the call.
 */
#include "kinemo/times.h"

#include "entry/enter.h"
#include "movie/time_scale.h"

void ConvertTimeScale(TimeRecord* time, TimeScale scale) { enter(ConvertTimeScale_priv, time, scale); }
void ConvertTime(TimeRecord* time, TimeBase base) { enter(ConvertTime_priv, time, base); }
void ConvertTimeAtRate1(TimeRecord* time, TimeBase base) { enter(ConvertTimeAtRate1_priv, time, base); }
void ConvertTimeToClockTime(TimeRecord* time) { enter(ConvertTimeToClockTime_priv, time); }
void AddTime(TimeRecord* time, const TimeRecord* added) { enter(AddTime_priv, time, added); }
void SubtractTime(TimeRecord* time, const TimeRecord* subtracted) {
  enter(SubtractTime_priv, time, subtracted);
}
