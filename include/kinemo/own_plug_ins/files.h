// What data handlers for files need beside kinemo/files.h.
#pragma once

#include "host/files.h"

extern "C" {

// Where the file that an alias names is written, whether it is there yet or not: its folder and its name.
// Links lead to the film behind them, so that whoever saves over a link keeps it, and a link that leads nowhere, or to
// anything else, is itself that place (FSFindReplaced). permErr for a file that is there and may not be written.
OSErr DKFindPlace(Handle alias, FSRef* folder, HFSUniStr255* name);

// Opens a fork that is open once more, whatever became of its file's name: DKClose closes it once more too.
OSErr DKOpenAgain(std::int16_t reference);

// Something else was written behind the media data: what is appended from now on begins an atom of its own.
OSErr DKBeginNewMediaData(std::int16_t reference);

}  // extern "C"
