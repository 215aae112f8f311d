/*
 * Hands the public time base calls through enter to their implementations and passes on what these
 * return. Nothing is checked, converted or kept here: pointers and numbers go on as they came and
 * in the same order. Where a getter takes a TimeRecord, the answer has two ways out, the returned
 * TimeValue and the record. Setters declared void give their caller no error to look at.
 */
#include "kinemo/time_bases.h"

#include "entry/enter.h"
#include "movie/time_base.h"

TimeBase NewTimeBase() { return enter(NewTimeBase_priv); }
void DisposeTimeBase(TimeBase base) { enter(DisposeTimeBase_priv, base); }
// Goes to readTime and not to a function with the _priv ending, so look there for how the time is
// worked out.
TimeValue GetTimeBaseTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enter(readTime, base, scale, time);
}
void SetTimeBaseTime(TimeBase base, const TimeRecord* time) { enter(SetTimeBaseTime_priv, base, time); }
// The value counts units of the scale: 300 in a scale of 600 is half a second. Unlike the getters,
// this has the scale last.
void SetTimeBaseValue(TimeBase base, TimeValue value, TimeScale scale) {
  enter(SetTimeBaseValue_priv, base, value, scale);
}
void SetTimeBaseZero(TimeBase base, const TimeRecord* zero) { enter(SetTimeBaseZero_priv, base, zero); }
Fixed GetTimeBaseRate(TimeBase base) { return enter(GetTimeBaseRate_priv, base); }
// Rates are Fixed, with 16 bits for the fraction: 0x10000 is normal speed and 0x8000 half of it. A
// plain 1 would be almost standstill.
void SetTimeBaseRate(TimeBase base, Fixed rate) { enter(SetTimeBaseRate_priv, base, rate); }
Fixed GetTimeBaseEffectiveRate(TimeBase base) { return enter(readEffectiveRate, base); }
Fixed GetTimeBasePrerollRate(TimeBase base) { return enter(GetTimeBasePrerollRate_priv, base); }
void SetTimeBasePrerollRate(TimeBase base, Fixed rate) { enter(SetTimeBasePrerollRate_priv, base, rate); }
TimeValue GetTimeBaseStartTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enter(GetTimeBaseStartTime_priv, base, scale, time);
}
void SetTimeBaseStartTime(TimeBase base, const TimeRecord* time) {
  enter(SetTimeBaseStartTime_priv, base, time);
}
TimeValue GetTimeBaseStopTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enter(GetTimeBaseStopTime_priv, base, scale, time);
}
void SetTimeBaseStopTime(TimeBase base, const TimeRecord* time) {
  enter(SetTimeBaseStopTime_priv, base, time);
}
std::int32_t GetTimeBaseFlags(TimeBase base) { return enter(GetTimeBaseFlags_priv, base); }
void SetTimeBaseFlags(TimeBase base, std::int32_t flags) { enter(SetTimeBaseFlags_priv, base, flags); }
std::int32_t GetTimeBaseStatus(TimeBase base, TimeRecord* unpinned) {
  return enter(GetTimeBaseStatus_priv, base, unpinned);
}
// The returned value is an error and the status comes through a pointer, while GetTimeBaseStatus
// returns the status itself.
OSErr GetTimeBaseRateChangeStatus(TimeBase base, TimeScale scale, Fixed* rate, std::int32_t* status,
                                  TimeRecord* timeAtChange, TimeRecord* sourceTimeAtChange,
                                  TimeRecord* unpinned) {
  return enter(GetTimeBaseRateChangeStatus_priv, base, scale, rate, status, timeAtChange, sourceTimeAtChange,
               unpinned);
}
ComponentInstance GetTimeBaseMasterClock(TimeBase base) { return enter(GetTimeBaseMasterClock_priv, base); }
void SetTimeBaseMasterClock(TimeBase base, ComponentInstance clock, const TimeRecord* slaveZero) {
  enter(SetTimeBaseMasterClock_priv, base, clock, slaveZero);
}
TimeBase GetTimeBaseMasterTimeBase(TimeBase base) { return enter(GetTimeBaseMasterTimeBase_priv, base); }
void SetTimeBaseMasterTimeBase(TimeBase base, TimeBase master, const TimeRecord* slaveZero) {
  enter(SetTimeBaseMasterTimeBase_priv, base, master, slaveZero);
}
// Returns an error, which the setters for a master clock and a master time base above do not.
OSErr SetTimeBaseOffsetTimeBase(TimeBase base, TimeBase master, const TimeRecord* offset) {
  return enter(SetTimeBaseOffsetTimeBase_priv, base, master, offset);
}
TimeBase GetTimeBaseMasterOffsetTimeBase(TimeBase base) {
  return enter(GetTimeBaseMasterOffsetTimeBase_priv, base);
}
OSErr DetachTimeBaseFromCurrentThread(TimeBase base) {
  return enter(DetachTimeBaseFromCurrentThread_priv, base);
}
OSErr AttachTimeBaseToCurrentThread(TimeBase base) { return enter(AttachTimeBaseToCurrentThread_priv, base); }
OSErr GetTimeBaseThreadAttachState(TimeBase base, bool* attachedHere, bool* attachedAnywhere) {
  return enter(GetTimeBaseThreadAttachState_priv, base, attachedHere, attachedAnywhere);
}
// The time base comes back through the pointer, since the returned value is the error.
OSErr KMGetWallClockTimeBase(TimeBase* base) { return enter(KMGetWallClockTimeBase_priv, base); }
