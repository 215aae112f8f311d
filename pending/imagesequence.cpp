#include "host/errors.h"
#include "imagesequence/sequences.h"

// There are no codecs yet.
OSErr DecompressSequenceBegin(ICMSequence* sequence, ImageDescriptionHandle, CGrafPtr, GDHandle, const Rect*,
                              const MatrixRecord*, std::int16_t, RgnHandle, std::uint16_t, std::uint32_t,
                              Word) {
  *sequence = nullptr;
  return paramErr;
}
OSErr SetDSequenceFlags(ICMSequence, std::uint32_t, std::uint32_t) { return 0; }
OSErr SetDSequenceMask(ICMSequence, RgnHandle) { return 0; }
OSErr DecompressSequenceFrameWhen(ICMSequence, const void*, std::int32_t, std::uint32_t, std::uint32_t*, Word,
                                  Word) {
  return paramErr;
}
OSErr CDSequenceEnd(ICMSequence) { return 0; }
bool transferCodecAvailable(OSType, OSType, bool) { return false; }
