// Samples that a media has already, when they are pasted into it once more.
#pragma once

#include <cstdint>
#include <vector>

#include "host/component_call.h"
#include "kinemo/types.h"

// Samples of one media from this one on, and the same ones in another media.
struct SamplesThere {
  std::int32_t first, there;
};

// Where a media has the same data as another one from its first to its last sample, both of which count: in
// parts, in the order of the other one. None when it lacks some. The description is how the media would describe
// them.
std::vector<SamplesThere> findSamplesThere(ComponentInstance from, std::int32_t first, std::int32_t last,
                                           ComponentInstance to, SampleDescriptionHandle description);
