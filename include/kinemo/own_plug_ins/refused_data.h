// Data that a film names, and may not use. The media has an empty data reference for it, as do all copies. Only the
// film's own file keeps the name when the film is saved there, or its owner would lose the clip. So the name goes with
// what is cut or copied, which somebody may paste into the film again, but into no other file.
#pragma once

#include "host/file_identity.h"
#include "host/types.h"

// For MediaSetPrivateInfo: `value` is the index of the empty data reference, and `second value` the address of this. The
// media makes copies, and forgets them when it gets another data reference.
// MediaGetPrivateInfo answers what the media keeps, which stays its own; NULL for data that was not refused.
inline constexpr OSType mediaDataIsRefused = 'drfs';

struct RefusedData {
  Handle dataRef;
  OSType type;
  Handle film;  // where that is stored; may be NULL
  OSType filmType;
  FileIdentity filmFile = {};  // which file that is, when it is known already
};
