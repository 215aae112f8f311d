// Pixels that lie on screens. Windows may have some of their own there, so comparing addresses with those of
// a screen does not tell it.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/regions.h"

// The screen that shows these pixels, for a port's the main one; NULL for pixels in memory. What is drawn
// into them reaches every screen that it crosses.
GDHandle GetScreenOfPixels(const BitMap* record);

// The part of a port's pixels that lies on this screen, in the record's coordinates.
void GetPixelsOnScreen(const BitMap* record, GDHandle screen, PixMap* part);

// The port whose own record this is; NULL: none.
CGrafPtr FindPortOfPixMap(PixMapHandle record);

// For everybody who has changed pixels by himself, and not by a call of Grevel's: only then the display shows them.
// The rectangle is in the record's coordinates, and so is the region to which the changes keep; NULL: to all of it.
void PixelsChanged(const BitMap* record, const Rect* changed, RgnHandle within = nullptr);

// Displays of small pixels have several of them in each point of a program's, across and down: that many is the
// answer. Who makes a picture smaller for a window can draw it into these fine pixels instead, with coordinates that
// are so many times larger, and then have the window's own made of them. 1: the record has none. The extension of
// `fine` is the caller's; NULL asks only how many there are.
int GetFinePixels(const PixMap* record, PixMap* fine);
void ShowFinePixels(const PixMap* record, const Rect* drawn);

// Where a picture is put together in memory before CopyBits brings it to a window, its world needs fine pixels too.
// They go with the world. Without memory for them the picture is enlarged in the end, and soft.
OSErr GiveFinePixels(GWorldPtr world);
