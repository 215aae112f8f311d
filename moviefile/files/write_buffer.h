// What was appended to a file and waits in memory.
#pragma once

#include "moviefile/files/open_files.h"

// Writes what waits. After an error it still waits, for the next try.
[[nodiscard]] OSErr flushWriteBuffer(OpenFileRecord& record) REQUIRES(record.buffering);
// The same, and the buffer goes, after an error with what it holds.
[[nodiscard]] OSErr dropWriteBuffer(OpenFileRecord& record) REQUIRES(record.buffering);
