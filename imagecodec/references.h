// Whether what clients hand over is still there: they keep the handles of closed worlds and disposed tables.
// Handles of records of their own are as good, so nothing but the record is asked for.
#pragma once

#include "host/grevel/colors.h"
#include "host/grevel/pixels.h"

inline bool isPixelMap(PixMapHandle map) { return map && *map; }
// No table stands for the usual colours.
inline bool isColorTableOrNone(CTabHandle colors) { return !colors || *colors; }
