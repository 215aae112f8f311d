// Compressing one frame.
#pragma once

#include "imagesequence/sequence.h"

struct CompressionWork {
  const PixMap* pixels;
  void* data;  // the buffer
  ICMCompletionProcRecord* completion;
  const ICMProgressProcRecord* progress;
};
// Leaves the size of the data and the similarity in the shared record, and reports the frame as completed.
OSErr DoBandedCompress(ICMSequence sequence, const CompressionWork& work);
