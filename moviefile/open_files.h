// The movie files that an application has open.
#pragma once

#include "host/types.h"

struct OpenFileRecord {
  OpenFileRecord* next;
  std::int16_t dataFork, resourceFork;  // reference numbers; 0 when not open
};

// Unlinks a record from the application's list and frees it. -2021 when it is not there.
OSErr RemoveFileFromGlobals_priv(OpenFileRecord* file);
