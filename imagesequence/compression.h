// Compressing one frame.
#pragma once

#include <functional>

#include "imagesequence/sequence.h"

// Draws a part of the source into the current port, for a source without pixels.
using BandFiller = std::function<OSErr(const Rect& from, const Rect& to)>;

// The part of the source that the client means. Without one that is what the sequence's port shows, where the
// pixels are its own: those of a window are the whole screen's.
Rect sourceRectOf(ICMSequence sequence, PixMapHandle source, const Rect* given);

struct CompressionWork {
  const PixMap* pixels;
  void* data;  // the buffer
  ICMCompletionProcRecord* completion;
  const ICMProgressProcRecord* progress;
  const BandFiller* fillBand = nullptr;
};
// Leaves the size of the data and the similarity in the shared record, and reports the frame as completed.
[[nodiscard]] OSErr DoBandedCompress(ICMSequence sequence, const CompressionWork& work);
