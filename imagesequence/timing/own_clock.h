// The clock of a sequence whose frames are shown by hand.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

struct OwnClock {
  TimeBase base;  // NULL: none is needed yet
  ComponentInstance component;
  Fixed rate;
};

// Makes it when there is none yet. False when that fails.
bool makeOwnClock(ICMSequence sequence, Fixed rate);
void disposeOwnClock(ICMSequence sequence);
