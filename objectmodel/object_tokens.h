// The names under which scripts reach objects.
#pragma once

#include "kinemo/types.h"

OSErr KMDisposeObjectToken(KMObjectToken token);
