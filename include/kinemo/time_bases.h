// Time bases: clocks that can be started, stopped, set and turned round.
//
// A time base takes the time of its source, multiplies it by its rate and adds an offset. The source is a
// clock component, or another time base, its master. Its time stays between a start and a stop time: there it
// rests, or goes round in a loop. A new time base stands at 0, has neither start nor stop, and belongs to the
// thread that made it: all calls are made on that thread, except those that only read.
//
// Where a call takes a scale, 0 stands for the time base's own. Where it answers a TimeValue, a time of more
// than 32 bits is limited, and one from 2^31 to 2^32 comes as a negative number; the TimeRecord, which may be
// NULL, receives all of it.
#pragma once

#include "host/components.h"
#include "kinemo/errors.h"
#include "kinemo/times.h"

enum TimeBaseFlags : std::int32_t {
  timeBaseLoops = 0x1,        // from the stop time back to the start time, and the other way round
  timeBaseTurnsRound = 0x2,   // the same, but turning back at each end
  timeBaseTimeIsFixed = 0x4,  // the time cannot be set
};

enum TimeBaseStatus : std::int32_t {
  timeBaseIsBeforeStart = 0x1,  // it rests at its start time
  timeBaseIsAfterStop = 0x2,    // it rests at its stop time
  timeBaseRateIsPending = 0x4,  // the last change of rate is still to come
};

extern "C" {

// NULL when memory is short or no clock is there. Disposing of it disposes of its callbacks too, and leaves
// its slaves without a source; NULL does nothing, nor does that of a movie, which goes with it.
TimeBase NewTimeBase();
void DisposeTimeBase(TimeBase base);

// --- The time. Setting it does nothing while the time base has timeBaseTimeIsFixed.

TimeValue GetTimeBaseTime(TimeBase base, TimeScale scale, TimeRecord* time);  // 0 for NULL
void SetTimeBaseTime(TimeBase base, const TimeRecord* time);
void SetTimeBaseValue(TimeBase base, TimeValue value, TimeScale scale);
// Lets the time base be at 0 at this moment, which is given on another time base.
void SetTimeBaseZero(TimeBase base, const TimeRecord* zero);

// --- The rate: 0x10000 is normal speed, 0 stands still, below 0 runs backward. A clock may let a change wait
// until it suits it; stopping waits for that moment.

Fixed GetTimeBaseRate(TimeBase base);
void SetTimeBaseRate(TimeBase base, Fixed rate);
// The rate with those of all masters and of the clock; 0 for NULL.
Fixed GetTimeBaseEffectiveRate(TimeBase base);
// The rate that the time base is being prepared for; every change of rate sets it to 0.
Fixed GetTimeBasePrerollRate(TimeBase base);
void SetTimeBasePrerollRate(TimeBase base, Fixed rate);

// --- The part that plays. The stop time itself is no part of it. A time outside moves to the nearer end.

TimeValue GetTimeBaseStartTime(TimeBase base, TimeScale scale, TimeRecord* time);
void SetTimeBaseStartTime(TimeBase base, const TimeRecord* time);
TimeValue GetTimeBaseStopTime(TimeBase base, TimeScale scale, TimeRecord* time);
void SetTimeBaseStopTime(TimeBase base, const TimeRecord* time);

std::int32_t GetTimeBaseFlags(TimeBase base);
void SetTimeBaseFlags(TimeBase base, std::int32_t flags);

// --- What it is doing

// Bits of TimeBaseStatus. The record, which may be NULL, receives the time as it would be without start and
// stop; while a change of rate is pending, the time of the clock that is left until then, below 0.
std::int32_t GetTimeBaseStatus(TimeBase base, TimeRecord* unpinned);

// What the last change of rate asked for, and when it takes effect, on the time base and on its source;
// status and unpinned time as above. Every address may be NULL. Always answers 0.
OSErr GetTimeBaseRateChangeStatus(TimeBase base, TimeScale scale, Fixed* rate, std::int32_t* status,
                                  TimeRecord* timeAtChange, TimeRecord* sourceTimeAtChange,
                                  TimeRecord* unpinned);

// The time at which the rate or the time last changed, and what the host's clock showed then, in
// microseconds. Either address may be NULL. paramErr when no clock drives the time base.
OSErr GetTimeBaseTimesForLastChange(TimeBase base, TimeScale scale, TimeRecord* time, wide* hostTime);

// --- The source. The time base keeps its time when it gets another one; `slaveZero`, which may be NULL, only
// counts while the time cannot be set: it is the source's time at which the slave is at 0.

ComponentInstance GetTimeBaseMasterClock(TimeBase base);
// Takes a component, of which the time base opens an instance of its own, or an instance, which stays the
// caller's. NULL stands for the default clock. A clock that cannot be opened changes nothing.
void SetTimeBaseMasterClock(TimeBase base, ComponentInstance clock, const TimeRecord* slaveZero);

TimeBase GetTimeBaseMasterTimeBase(TimeBase base);
// Both time bases belong to the same thread. A master that would close a circle, or make a chain of more than
// ten, changes nothing.
void SetTimeBaseMasterTimeBase(TimeBase base, TimeBase master, const TimeRecord* slaveZero);

// An offset time base keeps a clock of its own but starts, stops and jumps with its master, each time so much
// later; a negative offset is earlier, for an output that needs that long. paramErr without an offset,
// componentNotThreadSafeErr when the two belong to different threads. NULL as the master only sets the
// offset.
OSErr SetTimeBaseOffsetTimeBase(TimeBase base, TimeBase master, const TimeRecord* offset);
TimeBase GetTimeBaseMasterOffsetTimeBase(TimeBase base);

// --- Threads. A time base moves with all its slaves: detach it on its thread, then attach it on the new one.
// Its callbacks sleep meanwhile: they can be armed and cancelled, but hear of nothing.

// paramErr for a time base that is a slave or has no thread; componentNotThreadSafeErr when it is another
// thread's, or when a callback or clock cannot move.
OSErr DetachTimeBaseFromCurrentThread(TimeBase base);
// paramErr for a time base that is a slave or has a thread.
OSErr AttachTimeBaseToCurrentThread(TimeBase base);
// Either address may be NULL.
OSErr GetTimeBaseThreadAttachState(TimeBase base, bool* attachedHere, bool* attachedAnywhere);

// --- Properties of the class 'kmim': 'uuid', 16 bytes that name the time base, and, for clocks, 'chng', a
// TimeRecord. That is where the time base was when the change of its rate or time took effect of which its
// clocks hear: what it has passed since then, they have to count as reached. noSuchProperty for any other,
// bufferTooSmall for another size.

OSErr KMTimeBaseGetPropertyInfo(TimeBase base, OSType propertyClass, OSType property, OSType* type,
                                std::uint32_t* size, std::uint32_t* flags);
OSErr KMTimeBaseGetProperty(TimeBase base, OSType propertyClass, OSType property, std::uint32_t size,
                            void* value, std::uint32_t* sizeUsed);
OSErr KMTimeBaseSetProperty(TimeBase base, OSType propertyClass, OSType property, std::uint32_t size,
                            const void* value);

// The process's one time base that always runs at normal speed. It belongs to no thread, and any may read it.
OSErr KMGetWallClockTimeBase(TimeBase* base);

}  // extern "C"
