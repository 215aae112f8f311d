// Which file an open fork belongs to.
#pragma once

#include "host/files.h"

[[nodiscard]] OSErr PiltFSSpecFromOpenFile_priv(std::int16_t reference, FSSpec* file);
[[nodiscard]] OSErr PiltFSRefFromOpenFile_priv(std::int16_t reference, FSRef* file);
