// Data that a film names, and may not use. The media has an empty data reference for it, as do all copies. Only the
// film's own file keeps the name when the film is saved there, or its owner would lose the clip.
#pragma once

#include "host/types.h"

// For MediaSetPrivateInfo: `value` is the index of the empty data reference, and `second value` the address of this. The
// media makes copies, and forgets them when it gets another data reference.
inline constexpr OSType mediaDataIsRefused = 'drfs';

struct RefusedData {
  Handle dataRef;
  OSType type;
  Handle film;  // where that is stored; may be NULL
  OSType filmType;
};
