// The cursor: whether it may be seen. No cursor is drawn into the pixels of the simulated screen; this keeps
// count, and tests can ask for it.
#pragma once

#include <cstdint>
#include <vector>

#include "host/types.h"

// The arrow, visible: whatever was hidden or shielded before.
void InitCursor();

// Hiding nests: as many ShowCursor as HideCursor. More of them do no harm.
void HideCursor();
void ShowCursor();

// Hides the cursor while something is drawn in the rectangle. ShowCursor ends it. The offset is the top-left
// corner of the pixel map that the rectangle is for: global = local - offset. (0, 0) with a global rectangle.
void ShieldCursor(const Rect* rect, Point offset);

// Keeps the cursor out of a global rectangle until the token, which is never 0, is given back. Any thread may
// do so.
std::uint32_t ProtectCursor(const Rect* rect);
void UnprotectCursor(std::uint32_t token);

// For tests: what the calls above have left.
struct CursorState {
  int hidden;                   // HideCursor and ShieldCursor without their ShowCursor
  std::vector<Rect> shielded;   // of ShieldCursor, global
  std::vector<Rect> keptOutOf;  // of ProtectCursor
};
CursorState GetCursorState();
