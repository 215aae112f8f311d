/*
 * Publishes the arithmetic on time records: conversion between scales and time bases, addition and
 * subtraction. The record passed first is also where the result goes.
 */
#include "kinemo/times.h"

#include "entry/enter_time_base.h"
#include "movie/time_scale.h"

void ConvertTimeScale(TimeRecord* time, TimeScale scale) { enter(ConvertTimeScale_priv, time, scale); }
// A time base that is gone counts as none.
void ConvertTime(TimeRecord* time, TimeBase base) {
  // The named holder must outlive the call below, because get() hands over only a bare pointer.
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  enter(ConvertTime_priv, time, held.get());
}
void ConvertTimeAtRate1(TimeRecord* time, TimeBase base) {
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  enter(ConvertTimeAtRate1_priv, time, held.get());
}
void ConvertTimeToClockTime(TimeRecord* time) { enter(ConvertTimeToClockTime_priv, time); }
void AddTime(TimeRecord* time, const TimeRecord* added) { enter(AddTime_priv, time, added); }
void SubtractTime(TimeRecord* time, const TimeRecord* subtracted) {
  enter(SubtractTime_priv, time, subtracted);
}
