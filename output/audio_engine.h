// The audio engine of an application.
#pragma once

#include "host/types.h"

struct AudioEngine;

// Lets go of one hold; `count`, when given, receives how many are left.
void AudioEngineRelease(AudioEngine* engine, std::uint32_t* count);
