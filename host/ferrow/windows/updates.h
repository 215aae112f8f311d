// What windows must draw.
#pragma once

#include "host/windows.h"

// The frontmost window of which something must be drawn; NULL: none.
WindowRef windowToUpdate();
// Lets the window's handlers draw it.
void sendUpdate(WindowRef window);
