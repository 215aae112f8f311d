// Finding text as people read it.
#pragma once

#include "host/mirel/string.h"

// Like MRStringFind, but "é" is the same as one character and as a letter with an accent behind it. What is
// found may be longer or shorter than `find`. On machines without HarfBuzz, both are as long.
bool FindSameLetters(MRStringRef string, MRStringRef find, MRRange range, std::uint32_t options,
                     MRRange* found);
