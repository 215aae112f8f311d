// What is this file? One answer for all who offer, preview or open files.
#pragma once

#include "host/files.h"

// What is stored beside the file, else what its extension stands for, else what its first bytes say; 0 where
// none of them is known. A file may fit several types: one that is wanted comes first, and 'MooV' fits every
// film and sound that opens, whoever has made it. Texts and pictures are movies only where their data is one.
OSType typeOfFile(const FSSpec* file, std::int16_t wantedCount, const OSType* wanted);
