// Tracks that play through the movie's audio context.
#pragma once

#include "movie/records.h"

bool trackWantsAudioContext(Track track);
