// Text files with lines "key = value": a bundle's Info, an application's preferences.
#pragma once

#include <filesystem>

#include "host/mirel/object.h"

// The lines as strings under their keys, without the blanks around both. Of two lines with one key the first
// counts. Empty when there is no such file. Throws when memory is short:
// a part of a file would be taken for all of it.
MRDictionaryRef readInfoFile(const std::filesystem::path& file);
