// The destination while a sequence draws there: its pixels, the cursor, and others who draw there too.
#pragma once

#include "imagesequence/sequence.h"

enum ScreenLockFlags : std::uint32_t {
  lockShieldsCursor = 0x1,
  lockTakesPort = 0x2,     // for a frame that is drawn now
  lockTellsNobody = 0x4,   // other sequences over the same place do not hear of it
  unlockShowsLater = 0x8,  // nothing new is to be seen
};
// The pixel map, which may be NULL, receives the pixels to draw into.
OSErr ICMSequenceLockBits(ICMSequence sequence, PixMap* pixels, std::uint32_t flags);
OSErr ICMSequenceUnlockBits(ICMSequence sequence, std::uint32_t flags);

// Keeps the cursor out of the sequence's place, or lets it in again. Nests.
void SetDAsync(ICMSequence sequence, bool shields);

// Draws what lies over the windows of a port into them.
void drawOverlaysForPort(CGrafPtr port);
