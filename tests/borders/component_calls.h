// The calls that plug-ins receive.
#pragma once

#include "call.h"

struct ComponentCall {
  OSType type, subtype;  // of the components that receive it; 0: any
  std::int16_t selector;
  Call call;
};

// All calls that the library has a table for.
std::span<const ComponentCall> componentCalls();

// Those that the delivered plug-ins answer, once for each of them.
std::vector<Call> callsOfPlugIns();
// Those that movie controllers answer, for one whose movie draws in a world that was closed.
std::vector<Call> callsOfControllersWithoutPort();
