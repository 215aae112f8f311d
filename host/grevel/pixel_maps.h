// Making pixel map records.
#pragma once

#include "host/grevel/pixels.h"

// A record without pixels for this depth, with its own colour table: a copy of `colors`, or the standard one.
// NULL when memory is short.
PixMapHandle newPixMap(int depth, const Rect& bounds, CTabHandle colors);

// Fills in the fields that a depth and a table lay down. The table then belongs to the record.
void setDepth(PixMap& map, int depth, CTabHandle colors);

// A row that is too long for its field goes into the extension, which is made when there is none: memFullErr.
[[nodiscard]] OSErr setRowLength(PixMap& map, std::int32_t bytes);
