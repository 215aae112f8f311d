// What surrounds the calls of components.
#pragma once

#include "host/word.h"

// Done on the calling thread around every call of a component, its opening and closing too. `after` gets what
// `before` answered. Neither may call a component.
struct ComponentCallFrame {
  Word (*before)();
  void (*after)(Word);
};

// For the one library on top of the host. Every address must be there, for as long as the process.
void SetComponentCallFrame(const ComponentCallFrame* frame);
