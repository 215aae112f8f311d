// What Grevel does for a frame: it copies it out of the last image buffer, and to the first one what was
// there before.
#pragma once

#include "imagesequence/decompression/decompression.h"

// For a codec that draws upon what is there.
void copyFromDestination(ICMSequence root, const PixMap& pixels);
// Nothing for a session, which takes the image out of the buffer itself.
void copyToDestination(ICMSequence root, const FrameWork& work, const StageBand& band);
// What the codec of the last stage leaves free keeps this colour.
void fillFirst(ICMSequence stage);
