// Compressors that take whole frames, and not bands: a compression session of the sequence's own drives them.
#pragma once

#include "imagesequence/compression.h"

// Whether this is the only way in which the compressor works.
bool takesFramesOnly(ComponentInstance codec);

// Compresses the source rectangle of the work's pixels. The parameters say how, and receive the size of the
// data and the similarity.
[[nodiscard]] OSErr compressWholeFrame(ICMSequence sequence, const CompressionWork& work,
                                       CodecCompressParams* parameters);

void endFrameCompression(ICMSequence sequence);
