// Pixels of windows that the machine's desktop shows one by one. Each window has room for all of the desktop,
// so that it can lie anywhere there, and its pixel map says by itself how they lie. All the same it counts as
// one on the main screen.
#pragma once

#include "host/grevel/surface.h"

// From (0, 0) to the far corner of the last display; empty: no desktop. What has no room in a window's pixels
// is left out below. Only setDesktop() in screens.h changes it.
void setDesktopArea(const Rect& area, int pixelsInPoint);
const Rect& desktopArea();

// Displays of small pixels have several of them in each point of the program's, as many across as down. For these
// each window has fine pixels besides (fine_pixels.h).
int pixelsPerPoint();

// NULL when memory is short, or when there are too many windows. What nobody draws costs no memory.
Ptr newWindowPixels();
// They can still be read and written, but mean nothing any more.
void freeWindowPixels(Ptr pixels);
bool areWindowPixels(const void* address);
// What belongs to a window's pixels where a point has several: all their fine ones, row by row, and what each of the
// window's own was when those were drawn. NULL: there are none.
struct FineMemory {
  char *pixels, *drawn;
};
FineMemory fineMemoryOf(const void* address);
// The first of the window's pixels to which an address belongs.
const char* firstWindowPixel(const void* address);
// Gives them to a pixel map of 32 bits, whose coordinates stay. Long rows need memory for its extension.
[[nodiscard]] OSErr useWindowPixels(PixMap& map, Ptr pixels);
// The same for who only reads them.
Surface windowSurface(const char* pixels);
