// Giving a file another name and place.
#pragma once

#include "host/files.h"

// Any folder of the file's volume will do. The file is on the disk before it gets the name, with its type and
// its resources. dupFNErr when the name is taken; paramErr for a folder. `moved` may be NULL.
OSErr FSMoveObjectUnicode(const FSRef* file, const FSRef* folder, std::size_t length, const UniChar* name,
                          FSRef* moved);
