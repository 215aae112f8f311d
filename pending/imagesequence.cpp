#include "imagesequence/sequences.h"

OSErr SetDSequenceFlags(ICMSequence, std::uint32_t, std::uint32_t) { return 0; }
OSErr CDSequenceEnd(ICMSequence) { return 0; }
