// What the update service does a moment later, on the main event loop.
#pragma once

#include "host/events.h"

void elResponseSuccess(EventLoopTimerRef timer, void* data);
void elResponseRevLock(EventLoopTimerRef timer, void* data);
void elResponseDeferredAction(EventLoopTimerRef timer, void* data);

// Whether the calling thread may use the update service: it is the main one, and takes all components.
bool isUpdateThread();
