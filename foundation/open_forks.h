// Which file an open fork belongs to.
#pragma once

#include "host/files.h"

OSErr PiltFSSpecFromOpenFile_priv(std::int16_t reference, FSSpec* file);
OSErr PiltFSRefFromOpenFile_priv(std::int16_t reference, FSRef* file);
