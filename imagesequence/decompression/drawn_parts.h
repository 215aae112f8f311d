// Which part of a frame is drawn: inside the clip, and without what codecs have left transparent.
//
// A codec that is transparent in parts says what it has drawn into an image buffer. The stages behind it go
// on with all pixels, and the last one leaves out those that were never drawn.
#pragma once

#include "host/grevel/owned_rgn.h"
#include "imagesequence/decompression/decompression.h"

// Asks for it, and keeps the answer.
[[nodiscard]] OSErr askForDrawn(ICMSequence stage, CodecDecompressParams* parameters);
void keepDrawn(ICMSequence stage, const CodecDecompressParams& parameters);

// What the codecs up to this stage have drawn, as it lies in the stage's own pixels. Empty: all.
OwnedRgn findDrawn(ICMSequence root, ICMSequence stage);

// Tells the codec where it may draw. The mask stays, since a codec that goes on after the call still looks at
// it.
[[nodiscard]] OSErr setMask(ICMSequence root, ICMSequence stage, const StageBand& band,
                            CodecDecompressParams* parameters);
