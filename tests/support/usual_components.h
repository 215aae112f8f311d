// For tests that bring components of their own: takes those away that everybody has.
#pragma once

#include "host/components.h"

inline void removeUsualComponents(OSType type, OSType subtype = 0) {
  const ComponentDescription wanted{type, subtype, 0, 0, 0};
  while (const Component usual = FindNextComponent(nullptr, &wanted)) UnregisterComponent(usual);
}
