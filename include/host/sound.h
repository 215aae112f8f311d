// Sound, as far as it is asked for before there are devices.
#pragma once

#include "host/types.h"

// Major, minor and bug-fix revision, stage and non-release revision.
std::uint32_t SndSoundManagerVersion();
