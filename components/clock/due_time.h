// When a time base will have moved to a time.
#pragma once

#include "callback.h"

// How long it takes until the event of a callback at a time or at the extremes, in microseconds of the clock.
// `never` when the time base does not get there by itself. `countsNow`: being there already counts.
// `hasChanged`: the time base tells of a change, and has gone on since then. What it passed meanwhile is due.
std::uint64_t timeUntilEvent(const ClockCallBack& callBack, bool countsNow, bool hasChanged);
