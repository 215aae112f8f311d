// What data tells of itself before it is read as anything.
#pragma once

#include "host/components.h"

struct KnownData {
  OSType extension = 0;       // of its name
  bool mayHoldMovie = false;  // by its type, its name or its first bytes: worth looking through
  OSErr error = noErr;        // why nothing can be read of it; notEnoughData: nothing has arrived
};

// `mayArriveLate`: nothing is waited for that the data handler can tell later.
KnownData learnOf(ComponentInstance dataHandler, bool mayArriveLate);

// Whether not all of it has arrived. An error of the handler is answered.
[[nodiscard]] OSErr askWhetherIncomplete(ComponentInstance dataHandler, bool* isIncomplete);
