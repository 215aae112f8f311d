// The search for codecs that together bring an image to its destination.
#pragma once

#include "imagesequence/sequence.h"

// Whether the codecs that were found can go on with another matrix.
bool CanReplaceChainSearchMatrix(ICMSequence sequence, const MatrixRecord& matrix);
