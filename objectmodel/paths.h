// Paths in messages to objects.
#pragma once

#include "host/mirel/string.h"
#include "kinemo/data_references.h"

// /folder/name as everybody writes it, or Volume:folder:name.
inline std::int32_t pathStyleOf(MRStringRef path) {
  const bool isPOSIX = path && MRStringGetLength(path) > 0 && MRStringGetCharacterAtIndex(path, 0) == '/';
  return isPOSIX ? posixPathStyle : colonPathStyle;
}
