// What a file is, for the panels in which the user chooses one, and for who saves over a link.
//
// Most files have no type stored beside them. Who can read them tells it: that one of the wanted types which
// fits the file, else its own, or 0. It is asked for each file that a panel may show. NULL: only stored types.
#pragma once

#include "host/files.h"

using FileTypeTeller = OSType (*)(const FSSpec* file, std::int16_t wantedCount, const OSType* wanted);
void SetFileTypeTeller(FileTypeTeller teller);
FileTypeTeller GetFileTypeTeller();
