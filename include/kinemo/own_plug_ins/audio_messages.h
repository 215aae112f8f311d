// The two classes of messages that an audio context answers, see kinemo/audio_contexts.h.
#pragma once

#include "host/types.h"

inline constexpr OSType audioSettings = 'aelp';  // its device, format, sources and parts
inline constexpr OSType audioLevels = 'aelc';    // volume, balance and tones of a sound
