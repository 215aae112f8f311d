// Which loudspeaker each channel of a stream of sound is for.
#pragma once

#include "host/audio_formats.h"
#include "kinemo/types.h"

struct ChannelLayoutAccumulator;

extern "C" {

// 0 for NULL.
std::uint32_t GetAudioChannelCountFromLayout(const AudioChannelLayout* layout);
bool ValidateAudioChannelLayout(const AudioChannelLayout* layout, std::uint32_t size);

// A copy with a description of each channel, for a layout that has only a tag; the caller frees it with
// free(). `expanded` is NULL when the layout has its descriptions already.
OSErr AudioChannelLayoutExpandIfPossible(const AudioChannelLayout* layout, AudioChannelLayout** expanded);

// Layouts are equivalent when they have the same channels in the same order, however they say it.
bool AudioChannelDescriptionsAreEquivalent(const AudioChannelDescription* a,
                                           const AudioChannelDescription* b);
bool AudioChannelLayoutsAreEquivalent(const AudioChannelLayout* a, const AudioChannelLayout* b);
bool AudioChannelLayoutContainsDuplicateDescriptions(const AudioChannelLayout* layout);

// The layout of sound that came without one. The caller frees it with free().
OSErr CreateChannelLayoutForUnmarkedAudio(const AudioStreamBasicDescription* description,
                                          AudioChannelLayout** layout, std::uint32_t* size);

// --- A layout that grows until it has every channel of all the layouts that were appended to it. Except when
// comparing, NULL is taken for an empty one.

OSErr ChannelLayoutAccumulatorCreate(ChannelLayoutAccumulator** accumulator);
OSErr ChannelLayoutAccumulatorDispose(ChannelLayoutAccumulator* accumulator);
void ChannelLayoutAccumulatorAppend(ChannelLayoutAccumulator* accumulator, const AudioChannelLayout* layout);

// The size of the layout, which gets its tag here when it is a known one.
std::uint32_t ChannelLayoutAccumulatorGetLayoutSize(ChannelLayoutAccumulator* accumulator);
// `size` is that of the buffer and receives the layout's.
OSErr ChannelLayoutAccumulatorGetLayout(ChannelLayoutAccumulator* accumulator, std::uint32_t* size,
                                        AudioChannelLayout* layout);
std::uint32_t ChannelLayoutAccumulatorGetNumChannels(const ChannelLayoutAccumulator* accumulator);
bool ChannelLayoutAccumulatorsAreEquivalent(ChannelLayoutAccumulator* a, ChannelLayoutAccumulator* b);

// Drops a mono channel beside loudspeakers that have a place: they can carry its sound.
OSErr ChannelLayoutAccumulatorRemapMonoIfPossible(ChannelLayoutAccumulator* accumulator);

}  // extern "C"
