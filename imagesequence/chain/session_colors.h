// The colours of the pixel buffers that a session's frames come in.
#pragma once

#include "imagesequence/sequence.h"

// Asks the codec to convert from the source's gamma to the one that the session wants, and notes for the
// session what the buffers have then.
void adjustSessionColors(ICMSequence root, Fixed sourceGamma);
