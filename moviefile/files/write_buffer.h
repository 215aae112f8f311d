// What was appended to a file and waits in memory.
#pragma once

#include "moviefile/files/open_files.h"

// Writes what waits, and gives the fork its true length. The buffer is empty then, also after an error.
OSErr flushWriteBuffer(OpenFileRecord& record);
// The same, and the buffer goes.
OSErr dropWriteBuffer(OpenFileRecord& record);
