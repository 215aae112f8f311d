// Files that are open on the host.
#pragma once

#include "host/files.h"

extern "C" {

// The file behind an open fork's reference number.
OSErr PiltFSSpecFromOpenFile(std::int16_t reference, FSSpec* file);
OSErr PiltFSRefFromOpenFile(std::int16_t reference, FSRef* file);

}  // extern "C"
