#include "host/errors.h"
#include "imagesequence/chain.h"
#include "imagesequence/screen_access.h"
#include "imagesequence/sequences.h"

// A sequence uses one codec; nothing searches for several ones.
bool CanReplaceChainSearchMatrix(ICMSequence, const MatrixRecord&) { return false; }
bool transferCodecAvailable(OSType, OSType, bool) { return false; }

void drawOverlaysForPort(CGrafPtr) {}
