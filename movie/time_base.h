// What other subsystems call of time bases.
#pragma once

#include "kinemo/types.h"

void DisposeTimeBase_priv(TimeBase base);

// Its own scale, in which it counts.
TimeScale timeBaseScale(TimeBase base);

// The next time base of the thread's list, or NULL.
TimeBase nextTimeBase(TimeBase base);

// Move a time base between the lists of two threads: paramErr or -2098 when it cannot move.
OSErr AttachTimeBaseToCurrentThread_priv(TimeBase base);
OSErr DetachTimeBaseFromCurrentThread_priv(TimeBase base);

// The current time in a scale: the record is filled, and its value also answered, cut to 32 bits.
TimeValue GetTimeBaseTime_priv(TimeBase base, TimeScale scale, TimeRecord* time);

// The process's wall clock, made on first use. paramErr without an address to fill.
OSErr KMGetWallClockTimeBase_priv(TimeBase* base);
