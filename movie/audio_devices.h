// Devices that a movie's sound can go to.
#pragma once

#include "host/mirel/string.h"

// The name by which the host knows its default output device; the caller owns it. NULL when there is no
// device.
MRStringRef copyDefaultOutputDeviceUID();
