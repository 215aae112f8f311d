// Reading the values of properties.
#pragma once

#include <cstring>

#include "host/errors.h"
#include "kinemo/errors.h"

// How an image is made: there is only one way here.
inline bool isHint(OSType propertyClass, OSType property) {
  return (propertyClass == 'visu' && property == 'vuci') || (propertyClass == 'vunt' && property == 'psth');
}

template <typename Value>
[[nodiscard]] OSErr readProperty(std::uint32_t size, const void* from, Value* value) {
  if (size != sizeof *value) return bufferTooSmall;
  std::memcpy(static_cast<void*>(value), from, sizeof *value);
  return noErr;
}
