// How a data handler puts a new file in the place of an old one, which stays as it is until then.
#pragma once

#include "host/components.h"
#include "host/types.h"

// Whether it can. It exchanges the two files, or else renames them.
bool canDataHPerformSafeSave(ComponentInstance dataHandler, bool* useExchange);

// Whether there is anything where the data handler is to read.
bool hasData(ComponentInstance dataHandler);

// Afterwards the target has what was at the temporary place, and that place what the target had. Where there
// is no target yet, the new file takes its name. After an error the target is as it was.
[[nodiscard]] OSErr performSafeSave(OSType type, bool useExchange, Handle target, Handle temporary);
