// The gamma of the pixels at each stage of a chain.
#pragma once

#include "kinemo/types.h"

struct StageGamma {
  Fixed source, destination;
  std::uint32_t chainSeed;  // the chain that they were worked out for
};

// Asks the codecs to convert what they read into what the destination wants, and labels what they write. Once
// for each chain.
void AdjustCodecChainGammaLevel(ICMSequence root);
