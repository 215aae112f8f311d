// The layouts of movies, and the mix that their sound tracks need.
#pragma once

#include "kinemo/channel_layouts.h"

// What comes out of a context on the side of the device. Each address may be NULL. The caller frees the
// layout with free().
[[nodiscard]] OSErr KMAudioContextGetParentContextFormat_priv(KMAudioContext context,
                                                              AudioStreamBasicDescription* format,
                                                              AudioChannelLayout** layout,
                                                              std::uint32_t* layoutSize);

// Works out anew what the movie's sound tracks are mixed to.
[[nodiscard]] OSErr PrivateUpdateMovieAudioSummaryInfo(Movie movie);
