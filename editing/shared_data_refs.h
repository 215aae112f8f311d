// Data references that one media takes over from another.
#pragma once

#include <set>

#include "host/components.h"
#include "kinemo/types.h"

// The destination's data reference for what lies behind one of the source. A file is the same one for both
// from now on, whoever deletes or replaces it: its name alone could lead to something else when it is first
// read.
[[nodiscard]] OSErr shareDataRef(ComponentInstance from, std::int16_t index, ComponentInstance to,
                                 std::int16_t* there);

// Before samples of these clips are copied: where another program has given one a title since, both media read it where it
// lies now. Else the destination would have parts from before and after that in one file, which nobody finds again.
void followSharedClips(Media from, const std::set<std::int16_t>& dataRefs, Media to);
