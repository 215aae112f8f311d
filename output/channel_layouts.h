// Which loudspeaker each channel of a stream of sound is for.
#pragma once

#include "movie/records.h"

struct AudioChannelDescription {
  std::uint32_t label, flags;
  float coordinates[3];
};
// `count` descriptions follow, which count when the tag is 0.
struct AudioChannelLayout {
  std::uint32_t tag, bitmap, count;
};

bool ValidateAudioChannelLayout(const AudioChannelLayout* layout, std::uint32_t size);

// What comes out of a context on the side of the device. Each address may be NULL. The caller frees the
// layout with free().
OSErr KMAudioContextGetParentContextFormat_priv(KMAudioContext context, AudioStreamDescription* format,
                                                AudioChannelLayout** layout, std::uint32_t* layoutSize);

// The layout that has room for all sound tracks of a movie.
std::uint32_t ChannelLayoutAccumulatorGetLayoutSize(AudioChannelLayoutAccumulator* accumulator);
// `size` is that of the buffer and receives the layout's.
OSErr ChannelLayoutAccumulatorGetLayout(AudioChannelLayoutAccumulator* accumulator, std::uint32_t* size,
                                        AudioChannelLayout* layout);
std::uint32_t ChannelLayoutAccumulatorGetNumChannels(AudioChannelLayoutAccumulator* accumulator);
OSErr ChannelLayoutAccumulatorDispose(AudioChannelLayoutAccumulator* accumulator);

// Works out anew what the movie's sound tracks are mixed to.
OSErr PrivateUpdateMovieAudioSummaryInfo(Movie movie);
