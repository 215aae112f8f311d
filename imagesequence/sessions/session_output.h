// What the decompressors of a session have to know of the visual context that shows its frames.
#pragma once

#include "imagesequence/sequence.h"

// Tells the codec what has changed since the last frame.
void tellCodecOfOutput(ICMSequence root);
