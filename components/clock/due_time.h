// When a time base will have moved to a time.
#pragma once

#include "callback.h"

// The time base goes on while a clock looks at it. What it has passed since one of these is due.
enum class Since {
  now,
  lastLook,  // it moves as before
  changeOfRate,
  jump,
};

// How long it takes until the event of a callback at a time or at the extremes, in microseconds of the clock.
// `never` when the time base does not get there by itself. `countsSince`: being there just then already counts.
std::uint64_t timeUntilEvent(ClockCallBack* callBack, Since since, bool countsSince);
