// What windows must draw.
#pragma once

#include "host/ferrow/windows/window.h"

// The frontmost window of which something must be drawn, and that the program has not left for later; NULL:
// none.
WindowRef windowToUpdate();
// The program gets a null event. What it has left for later comes again behind it.
void offerLeftUpdates();
// Lets the window's handlers draw it.
void sendUpdate(WindowRef window);
// What can be drawn of the window, in its port's coordinates.
SpanList drawablePart(const OpaqueWindow& window);
