#include "imagesequence/chain.h"
#include "imagesequence/screen_access.h"
#include "imagesequence/sequences.h"
#include "host/errors.h"

// A sequence uses one codec; nothing searches for several ones.
bool CanReplaceChainSearchMatrix(ICMSequence, const MatrixRecord&) { return false; }
bool transferCodecAvailable(OSType, OSType, bool) { return false; }

// Pixels of ports do not move, and nothing lies over them.
OSErr ICMSequenceLockBits(ICMSequence, PixMap*, std::uint32_t) { return noErr; }
OSErr ICMSequenceUnlockBits(ICMSequence, std::uint32_t) { return noErr; }
void drawOverlaysForPort(CGrafPtr) {}
