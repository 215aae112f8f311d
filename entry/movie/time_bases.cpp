/*
 * Publishes time bases: their time, rate, limits, flags, masters and thread attachment. Operations
 * on an existing time base go through enterTimeBase with that base as the first argument, while
 * creation, disposal and the wall clock request use plain enter. A base comes from NewTimeBase, is
 * passed to the other calls, and ends with DisposeTimeBase. Nothing is stored here between calls.
 */
#include "kinemo/time_bases.h"

#include "entry/enter_time_base.h"

// There is no base to hand to enterTimeBase yet, so this uses plain enter.
TimeBase NewTimeBase() { return enter(NewTimeBase_priv); }
void DisposeTimeBase(TimeBase base) { enter(DisposeTimeBase_priv, base); }
// The time comes back in two ways, as the returned value and in the record. The scale sets the
// units: two seconds are 1200 at scale 600 and 2000 at scale 1000.
TimeValue GetTimeBaseTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enterTimeBase(GetTimeBaseTime_priv, base, scale, time);
}
void SetTimeBaseTime(TimeBase base, const TimeRecord* time) {
  enterTimeBase(SetTimeBaseTime_priv, base, time);
}
// The scale has to come with the bare value, since a TimeValue alone does not say what its units
// are. SetTimeBaseTime needs no such argument because a TimeRecord contains one.
void SetTimeBaseValue(TimeBase base, TimeValue value, TimeScale scale) {
  enterTimeBase(SetTimeBaseValue_priv, base, value, scale);
}
void SetTimeBaseZero(TimeBase base, const TimeRecord* zero) {
  enterTimeBase(SetTimeBaseZero_priv, base, zero);
}
Fixed GetTimeBaseRate(TimeBase base) { return enterTimeBase(GetTimeBaseRate_priv, base); }
void SetTimeBaseRate(TimeBase base, Fixed rate) { enterTimeBase(SetTimeBaseRate_priv, base, rate); }
Fixed GetTimeBaseEffectiveRate(TimeBase base) { return enterTimeBase(GetTimeBaseEffectiveRate_priv, base); }
Fixed GetTimeBasePrerollRate(TimeBase base) { return enterTimeBase(GetTimeBasePrerollRate_priv, base); }
void SetTimeBasePrerollRate(TimeBase base, Fixed rate) {
  enterTimeBase(SetTimeBasePrerollRate_priv, base, rate);
}
TimeValue GetTimeBaseStartTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enterTimeBase(GetTimeBaseStartTime_priv, base, scale, time);
}
void SetTimeBaseStartTime(TimeBase base, const TimeRecord* time) {
  enterTimeBase(SetTimeBaseStartTime_priv, base, time);
}
TimeValue GetTimeBaseStopTime(TimeBase base, TimeScale scale, TimeRecord* time) {
  return enterTimeBase(GetTimeBaseStopTime_priv, base, scale, time);
}
void SetTimeBaseStopTime(TimeBase base, const TimeRecord* time) {
  enterTimeBase(SetTimeBaseStopTime_priv, base, time);
}
std::int32_t GetTimeBaseFlags(TimeBase base) { return enterTimeBase(GetTimeBaseFlags_priv, base); }
void SetTimeBaseFlags(TimeBase base, std::int32_t flags) {
  enterTimeBase(SetTimeBaseFlags_priv, base, flags);
}
std::int32_t GetTimeBaseStatus(TimeBase base, TimeRecord* unpinned) {
  return enterTimeBase(GetTimeBaseStatus_priv, base, unpinned);
}
// The return value is the error, so the rate, the status and the three times all come back through
// pointers. The scale is the one input besides the base.
OSErr GetTimeBaseRateChangeStatus(TimeBase base, TimeScale scale, Fixed* rate, std::int32_t* status,
                                  TimeRecord* timeAtChange, TimeRecord* sourceTimeAtChange,
                                  TimeRecord* unpinned) {
  return enterTimeBase(GetTimeBaseRateChangeStatus_priv, base, scale, rate, status, timeAtChange,
                       sourceTimeAtChange, unpinned);
}
ComponentInstance GetTimeBaseMasterClock(TimeBase base) {
  return enterTimeBase(GetTimeBaseMasterClock_priv, base);
}
void SetTimeBaseMasterClock(TimeBase base, ComponentInstance clock, const TimeRecord* slaveZero) {
  enterTimeBase(SetTimeBaseMasterClock_priv, base, clock, slaveZero);
}
TimeBase GetTimeBaseMasterTimeBase(TimeBase base) {
  return enterTimeBase(GetTimeBaseMasterTimeBase_priv, base);
}
// Two time bases are involved, and the order matters because both have the same type: the first is
// the one being changed, the second the one it is to follow. Swapped arguments would still
// compile.
void SetTimeBaseMasterTimeBase(TimeBase base, TimeBase master, const TimeRecord* slaveZero) {
  enterTimeBase(SetTimeBaseMasterTimeBase_priv, base, master, slaveZero);
}
// Unlike SetTimeBaseMasterTimeBase, this returns its error, and it has its own getter,
// GetTimeBaseMasterOffsetTimeBase.
OSErr SetTimeBaseOffsetTimeBase(TimeBase base, TimeBase master, const TimeRecord* offset) {
  return enterTimeBase(SetTimeBaseOffsetTimeBase_priv, base, master, offset);
}
TimeBase GetTimeBaseMasterOffsetTimeBase(TimeBase base) {
  return enterTimeBase(GetTimeBaseMasterOffsetTimeBase_priv, base);
}
OSErr DetachTimeBaseFromCurrentThread(TimeBase base) {
  return enterTimeBase(DetachTimeBaseFromCurrentThread_priv, base);
}
OSErr AttachTimeBaseToCurrentThread(TimeBase base) {
  return enterTimeBase(AttachTimeBaseToCurrentThread_priv, base);
}
// Two answers are needed because a base may be attached to a thread other than the calling one.
OSErr GetTimeBaseThreadAttachState(TimeBase base, bool* attachedHere, bool* attachedAnywhere) {
  return enterTimeBase(GetTimeBaseThreadAttachState_priv, base, attachedHere, attachedAnywhere);
}
// The argument is where a base is to be written, not a base to work on, so enterTimeBase does not
// fit.
OSErr KMGetWallClockTimeBase(TimeBase* base) { return enter(KMGetWallClockTimeBase_priv, base); }
