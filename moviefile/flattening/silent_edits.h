// Flat films have silence where something plays at another speed beside it. When somebody changes that speed, the silence gets
// another one, too, and is not to be taken for sound.
#pragma once

#include <cstdint>

#include "kinemo/types.h"

// Whether this edit of the track, which must be there, plays nothing but silence. Only AAC tells it without being read.
bool playsSilence(Track track, std::int32_t index);
