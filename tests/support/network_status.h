// For tests that say themselves whether there is a network, or that nobody knows.
#pragma once

#include "host/components.h"

// Takes away the network status component that comes with the library.
inline void removeNetworkStatus() {
  const ComponentDescription delivered{'nets', 'nets', 'vlmr', 0, 0};
  while (const Component component = FindNextComponent(nullptr, &delivered)) UnregisterComponent(component);
}
