// The thread that fires callbacks when their time has come.
#pragma once

#include "callback.h"

// What the clock shows, in microseconds.
std::uint64_t clockTime();

// Fires the callback at this time; `never` takes it out of the schedule. Answers when it was due before.
std::uint64_t schedule(ClockCallBack* callBack, std::uint64_t time);

// Takes it out for good. When it is just being fired on another thread, this waits for the end of that.
void forget(ClockCallBack* callBack);
