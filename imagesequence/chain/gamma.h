// The gamma of the pixels at each stage of a chain.
#pragma once

#include "imagesequence/sequence.h"

// Asks the codecs to convert what they read into what the destination wants, and labels what they write. Once
// for each chain.
void AdjustCodecChainGammaLevel(ICMSequence root);
