// What the cursor looks like. Whether it is seen is in host/grevel/cursor.h.
#pragma once

#include "host/types.h"

// 16 x 16 pixels, the first of a row in the high bit: black where the data has a 1, white where only the mask
// has one.
struct CursorRecord {
  Big<std::uint16_t> data[16], mask[16];
  Big<std::int16_t> hotV, hotH;  // the pixel that points
};
static_assert(sizeof(CursorRecord) == 68);
using CursHandle = CursorRecord**;

// The system's own cursors.
enum : std::int16_t { textCursor = 1, crossCursor = 2, plusCursor = 3, watchCursor = 4 };

// A cursor of the system, else a resource of type 'CURS'. NULL: there is none.
CursHandle GetCursor(std::int16_t id);
// Until the next one, or until InitCursor brings back the arrow.
void SetCursor(const CursorRecord* cursor);
// For displays and tests: the cursor that was set; false when it is the arrow.
bool GetShownCursor(CursorRecord* cursor);
