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

// Gives the movie its audio context, or takes it away, and tells the media. Flag 0x1 leaves out what the
// movie adds of its own. The result is recorded, and the current movies error is answered.
OSErr PrivateSetMovieAudioContext_priv(Movie movie, KMAudioContext context, std::uint32_t flags);
void PrivateDetachAudioExtraction(Movie movie);
OSErr ChannelLayoutAccumulatorDispose(struct AudioChannelLayoutAccumulator* accumulator);

// When sound starts or goes on: a time in samples, and the host's time in microseconds when that is known.
struct AudioStartTime {
  double time;
  std::uint64_t hostTime;
  bool hostTimeIsValid;
};

OSErr KMAudioContextStart(KMAudioContext context, const AudioStartTime* start, std::uint32_t options,
                          std::uint32_t flags);
OSErr KMAudioContextStop(KMAudioContext context, std::uint32_t options, std::uint32_t flags);
OSErr KMAudioContextReset(KMAudioContext context, const AudioStartTime* start, std::uint32_t flags);
OSErr KMAudioContextStopRootContext(KMAudioContext context);

// Sends a message to the component behind the context.
OSErr KMAudioContextSendMessage(KMAudioContext context, OSType messageClass, OSType message, Word flags,
                                Word reserved, const void* input, void* output);
