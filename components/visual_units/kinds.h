// The kinds of visual units.
#pragma once

#include <span>

#include "host/components.h"
#include "unit.h"

struct UnitKind {
  OSType subtype;
  const char* name;
  std::shared_ptr<Unit> (*make)(ComponentInstance self);
  std::span<const ComponentOperation> operations;  // besides those that all have
};

template <typename Kind>
std::shared_ptr<Unit> makeUnit(ComponentInstance self) {
  return std::make_shared<Kind>(self);
}

extern const UnitKind imageQueues, worldQueues, adjustments, fields, compositors;
