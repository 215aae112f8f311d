// What other subsystems call of image sequences.
#pragma once

#include "kinemo/types.h"

// Sets the flags that the mask selects.
OSErr SetDSequenceFlags(ICMSequence sequence, std::uint32_t flags, std::uint32_t mask);
OSErr CDSequenceEnd(ICMSequence sequence);
