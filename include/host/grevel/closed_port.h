// For those who have lost their port, because its window was closed (see ClosePort).
#pragma once

#include "host/grevel/ports.h"

// A port that shows nothing and never goes. NULL when memory is short.
CGrafPtr GetClosedPort();
