// When an object next wants to be served.
//
// Everything that needs service now and then owns an idle manager: movies, their media, controllers,
// importers that still load. They form trees, and a manager's time is the earliest of its own and its
// children's. At the top is one for each thread, whose time says how long MoviesTask can wait.
#pragma once

#include "kinemo/types.h"

extern "C" {

// A manager that wants service at once. NULL when memory is short, or when idle managers are switched off.
// All calls take NULL for such a manager: it always needs service, and setting its time does nothing.
KMIdleManager KMIdleManagerOpen();
// Its children live on without a parent.
OSErr KMIdleManagerClose(KMIdleManager manager);

// paramErr without a parent, and when the manager would come to stand below itself; it then stays where it
// was.
OSErr KMIdleManagerSetParent(KMIdleManager manager, KMIdleManager parent);

// The time that the owner wishes. Scales below 1000 are raised to that.
OSErr KMIdleManagerSetNextIdleTime(KMIdleManager manager, const TimeRecord* time);
OSErr KMIdleManagerSetNextIdleTimeDelta(KMIdleManager manager, TimeValue fromNow, TimeScale scale);
OSErr KMIdleManagerSetNextIdleTimeNow(KMIdleManager manager);
OSErr KMIdleManagerSetNextIdleTimeNever(KMIdleManager manager);

// The earliest time in the manager's tree, on the process's wall clock, and whether it has come.
OSErr KMIdleManagerGetNextIdleTime(KMIdleManager manager, TimeRecord* time);
OSErr KMIdleManagerNeedsAnIdle(KMIdleManager manager, bool* needsOne);

}  // extern "C"
