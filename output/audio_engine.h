// The audio engine inside the library; kinemo/audio_engine.h describes the calls.
#pragma once

#include "kinemo/audio_engine.h"

// The only kind of context that the engine makes.
inline constexpr ComponentDescription kAudioContextChannel{'acca', 'chnl', 'vlmr', 0, 0};

// Gives the calling application its hold on the engine. noMoviesOnThread when it has not entered the library.
[[nodiscard]] OSErr initializeAudioEngine();
