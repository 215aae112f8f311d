// Dates: moments as objects.
#pragma once

#include "host/mirel/object.h"

using MRAbsoluteTime = double;  // seconds since 1 January 2001, 0:00 UTC

extern "C" {

MRAbsoluteTime MRAbsoluteTimeGetCurrent();

MRTypeID MRDateGetTypeID();
MRDateRef MRDateCreate(MRAllocatorRef allocator, MRAbsoluteTime time);
MRAbsoluteTime MRDateGetAbsoluteTime(MRDateRef date);
}
