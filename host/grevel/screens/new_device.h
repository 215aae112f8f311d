// Making device records.
#pragma once

#include "host/grevel/devices.h"

// A device for pixels of this form, with a pixel map, a colour table and an inverse table of its own but
// without pixels. NULL when memory is short.
GDHandle newDevice(int depth, const Rect& rect, CTabHandle colors);

// Frees the records, never the pixels. No thread keeps it as its current device but the caller's.
void disposeDevice(GDHandle device);
