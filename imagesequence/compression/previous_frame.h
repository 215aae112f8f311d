// The frame before, on which the next one builds.
#pragma once

#include "imagesequence/compression.h"

Rect sizeOf(const Rect& rect);

// Makes the world as it is wanted. Unless the old one stays, the sequence that draws into it has to go first.
OSErr renewWorld(GWorldPtr* world, const BandWorld& wanted, ICMSequence* user);

// Keeps the frame that was just compressed, when its flags say so: as its reader will see it, which may be
// less than the original. The original when the data is not at hand, with a size of 0.
void keepFrame(ICMSequence sequence, const CompressionWork& work, std::int32_t dataSize);

// Gives up the frame before, and what brought frames into other forms.
void endCompression(ICMSequence sequence);
