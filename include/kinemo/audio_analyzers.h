// The spectrum of sound: how loud it is in each of some bands of frequencies.
#pragma once

#include "host/audio_buffers.h"
#include "host/components.h"
#include "kinemo/audio_contexts.h"
#include "kinemo/metering.h"

// It listens to an audio context, or asks a media handler that has no context.
struct AudioAnalyzer;

extern "C" {

// Flag 0x1: the layout is that of the movie, before it is mixed for the device. There are no bands at first.
OSErr AudioAnalyzerCreate(KMAudioContext context, const AudioChannelLayout* layout, std::uint32_t layoutSize,
                          std::uint32_t flags, AudioAnalyzer** analyzer);
OSErr AudioAnalyzerCreateForTrack(ComponentInstance mediaHandler, AudioAnalyzer** analyzer);
OSErr AudioAnalyzerDispose(AudioAnalyzer* analyzer);

// `bands` receives how many there are then; 128 at most. 0 channels are all of the layout.
OSErr AudioAnalyzerSetNumBands(AudioAnalyzer* analyzer, std::uint32_t channels, std::uint32_t* bands);
std::uint32_t AudioAnalyzerGetNumBands(const AudioAnalyzer* analyzer);
OSErr AudioAnalyzerGetBandFreqs(const AudioAnalyzer* analyzer, float* frequencies);
OSErr AudioAnalyzerGetFreqLevels(const AudioAnalyzer* analyzer, AudioFrequencyLevels* levels);

}  // extern "C"
