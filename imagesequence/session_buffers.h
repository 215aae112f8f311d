// The pixel buffers that the frames of a decompression session are drawn into.
#pragma once

#include "imagesequence/sequence.h"

// Whether codecs can draw into buffers of this format. The session converts all others.
bool hasPixelBuffers(OSType format);

// The picture in an image buffer, which may be larger.
Rect withoutMargins(const SessionDestination& session, Rect bounds);

// Makes the session's pools when its codecs have changed.
[[nodiscard]] OSErr renewSessionPools(ICMSequence root);

// Gives the last stage's image buffer the memory of another pixel buffer, for one frame. Nothing changes when
// there are no buffers of its format.
[[nodiscard]] OSErr drawIntoPixelBuffer(ICMSequence root, ICMSequence lastStage);
