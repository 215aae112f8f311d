// The world in which a frame is put together when the codec cannot draw it where it belongs.
#pragma once

#include "imagesequence/sequence.h"

// Makes the buffer for pixels of this format; keeps the one that is there when it fits.
OSErr makeImageBuffer(ICMSequence sequence, OSType pixelFormat, const Rect& bounds);

// Drops the buffer, and the sequences that stand between this one and its destination.
void RemoveChannelBandWorld(ICMSequence sequence);
