// The spectrum of sound, as the parts of the library use it too.
#pragma once

#include "kinemo/audio_analyzers.h"

#include <cstdint>
#include <vector>

// Whether it listens to these channels, at the rate that its context has now.
bool AudioAnalyzerListensTo(const AudioAnalyzer* analyzer, const std::vector<std::uint8_t>& layout);
