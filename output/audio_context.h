// Where a movie's sound goes.
#pragma once

#include "host/mirel/string.h"
#include "kinemo/types.h"

// A context for an output device, of which the caller owns one reference; NULL stands for the default device.
OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef allocator, MRStringRef deviceUID, const void* options,
                                         KMAudioContext* context);
void KMAudioContextRelease(KMAudioContext context);

// NULL when the movie has none; the movie keeps the reference that is read, and takes one of what is set.
OSErr GetMovieAudioContext_priv(Movie movie, KMAudioContext* context);
OSErr SetMovieAudioContext_priv(Movie movie, KMAudioContext context);
