// Making the stages of a sequence that run its frames through a chain of codecs.
#pragma once

#include "imagesequence/decompression/decompression.h"

// Finds the cheapest chain for the sequence as it is, and prepares it. A part of the old one that still fits
// stays, with its pixels. With `keepsImage` the first stage stays as it is, since its image is to be shown
// once more. noCodec when there is no chain.
[[nodiscard]] OSErr buildCodecChain(ICMSequence root, const FrameWork& work, bool keepsImage);

// Only opens a codec for the sequence's type.
[[nodiscard]] OSErr openFirstCodec(ICMSequence root);

// A codec of the chain has failed with a frame: the next frame takes another chain, as long as there is one.
void reportFailure(ICMSequence stage);

// Whether the codecs that were found can go on with another matrix.
bool CanReplaceChainSearchMatrix(ICMSequence root, const MatrixRecord& matrix);

void disposeChainSearch(SequenceShared* shared);
