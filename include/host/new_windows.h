// Windows that were shown a moment ago.
#pragma once

#include "host/grevel/ports.h"

// People see a new window only when their desktop has made it, which takes up to half a second. Who begins something
// that is to be seen from its beginning in the window of this port waits for that, on the main thread; not for long, as
// some desktops show a window much later. Returns at once for other ports, and without a desktop.
void WaitUntilSeen(CGrafPtr port);
