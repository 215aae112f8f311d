// Where a movie's sound goes.
#pragma once

#include "host/components.h"
#include "host/mirel/string.h"
#include "kinemo/audio_contexts.h"
#include "kinemo/types.h"

// A context for an output device, of which the caller owns one reference; NULL stands for the default device.
OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef allocator, MRStringRef deviceUID, const void* options,
                                         KMAudioContext* context);
// A context for a movie inside another one, of which the caller owns one reference.
OSErr KMAudioContextCreateMovieSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                          KMAudioContext* context);
KMAudioContext KMAudioContextRetain(KMAudioContext context);
void KMAudioContextRelease(KMAudioContext context);

// NULL when the movie has none; the movie keeps the reference that is read, and takes one of what is set.
OSErr GetMovieAudioContext_priv(Movie movie, KMAudioContext* context);
OSErr SetMovieAudioContext_priv(Movie movie, KMAudioContext context);

// Gives the movie its audio context, or takes it away, and tells the media. Flag 0x1 leaves out what the
// movie adds of its own. The result is recorded, and the current movies error is answered.
OSErr PrivateSetMovieAudioContext_priv(Movie movie, KMAudioContext context, std::uint32_t flags);
void PrivateDetachAudioExtraction(Movie movie);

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
// The context at the root is the device's. It runs until it was stopped as often as it was started.
OSErr KMAudioContextStartRootContext(KMAudioContext context);
OSErr KMAudioContextStopRootContext(KMAudioContext context);
OSErr KMAudioContextTaskRootContext(KMAudioContext context);

// Sends a message to the component behind the context. The value is read or written, as the flags say.
OSErr KMAudioContextSendMessage(KMAudioContext context, OSType messageClass, OSType message, Word flags,
                                Word reserved, const void* input, void* output);

// --- Parts of a context

// A context below another one, of which the caller owns one reference. Without a description it is a channel.
OSErr KMAudioContextCreateSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                     const ComponentDescription* description, KMAudioContext* context);
// Whom the context is for: a movie, or a track.
OSErr KMAudioContextSetClientID(KMAudioContext context, Word client);

// Named descriptions of what a context does.
inline constexpr AudioProcessorDescription kAudioContextProcessorOutputContext{'acio', 'acxt', 'vlmr', 0,
                                                                               0xFF00, 0,      nullptr},
    kAudioContextProcessorVariSpeedCP{'accv', 'acvc', 'vlmr', 0, 0, 0, nullptr},  // keeps the pitch
    kAudioContextProcessorVariSpeed{'accv', 'acvs', 'vlmr', 0, 0, 0, nullptr};
OSErr KMAudioContextAddProcessor(KMAudioContext context, std::uint32_t count,
                                 const AudioProcessorDescription* processors);
OSErr KMAudioContextRemoveProcessor(KMAudioContext context, std::uint32_t count,
                                    const AudioProcessorDescription* processors);
