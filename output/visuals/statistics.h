// Counts for those who look for a fault.
#pragma once

#include <cstdint>

struct VisualCounts {
  std::uint32_t recalcs, portsToNone, contextsToNone, ports, contexts, suspensions, restorations,
      compositorsBuilt, portCompositorsConnected, offscreenChanges;
};
