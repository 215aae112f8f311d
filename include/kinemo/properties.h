// What the Info calls of properties say about them.
#pragma once

#include "host/types.h"

enum PropertyFlags : std::uint32_t {
  propertyIsWritableLater = 0x1,  // something that it needs is missing now
  propertyIsWritable = 0x2,
  propertyIsReadableLater = 0x4,
  propertyIsReadable = 0x8,
  propertyIsRetained = 0x20,  // what is read is a new reference, which the caller releases
  propertyIsObject = 0x40,    // the value is a core object
  propertyNotifies = 0x100,   // listeners hear of changes
};

// A row of the lists in which objects describe their properties.
struct ComponentPropertyInfo {
  OSType propertyClass, property, type;
  std::uint32_t size, flags;
};
