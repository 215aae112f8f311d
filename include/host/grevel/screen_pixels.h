// Pixels that lie on screens. Windows may have some of their own there, so comparing addresses with those of
// a screen does not tell it.
#pragma once

#include "host/grevel/devices.h"

// The screen that shows these pixels, for a port's the main one; NULL for pixels in memory. What is drawn
// into them reaches every screen that it crosses.
GDHandle GetScreenOfPixels(const BitMap* record);

// The part of a port's pixels that lies on this screen, in the record's coordinates.
void GetPixelsOnScreen(const BitMap* record, GDHandle screen, PixMap* part);
