// What windows must draw.
#pragma once

#include "host/ferrow/windows/window.h"

// The frontmost window of which something must be drawn; NULL: none.
WindowRef windowToUpdate();
// Lets the window's handlers draw it.
void sendUpdate(WindowRef window);
// What can be drawn of the window, in its port's coordinates.
SpanList drawablePart(const OpaqueWindow& window);
