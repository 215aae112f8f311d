// The clock of a sequence whose frames are shown by hand.
#pragma once

#include "imagesequence/sequence.h"

// Makes it when there is none yet. False when that fails.
bool makeOwnClock(ICMSequence sequence, Fixed rate);
