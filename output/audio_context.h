// A movie's audio context; kinemo/audio_contexts.h describes contexts and their calls.
#pragma once

#include "kinemo/audio_contexts.h"
#include "kinemo/own_plug_ins/audio_messages.h"

// NULL when the movie has none; the movie keeps the reference that is read, and takes one of what is set.
[[nodiscard]] OSErr GetMovieAudioContext_priv(Movie movie, KMAudioContext* context);
[[nodiscard]] OSErr SetMovieAudioContext_priv(Movie movie, KMAudioContext context);

// Gives the movie its audio context, or takes it away, and tells the media. Flag 0x1 leaves out what the
// movie adds of its own. The result is recorded, and the current movies error is answered.
[[nodiscard]] OSErr PrivateSetMovieAudioContext_priv(Movie movie, KMAudioContext context,
                                                     std::uint32_t flags);
void PrivateDetachAudioExtraction(Movie movie);

// Starting the root of the movie's context before the movie plays: true when it was started. It is stopped
// again with the movie.
bool startRootSound(Movie movie);
void stopRootSound(Movie movie);

[[nodiscard]] OSErr KMAudioContextGetParentContextFormat_priv(KMAudioContext context,
                                                              AudioStreamBasicDescription* format,
                                                              AudioChannelLayout** layout,
                                                              std::uint32_t* layoutSize);

// A reference to the instance, which gets one hold more. It is NULL after an error.
[[nodiscard]] OSErr WrapAudioContext(MRAllocatorRef allocator, ComponentInstance instance,
                                     KMAudioContext* context);
// Holds an instance, and lets it go. Whatever component it is of gets a place for its number of holds.
[[nodiscard]] OSErr holdAudioContext(ComponentInstance instance);
void letAudioContextGo(ComponentInstance instance);
// The component behind a reference; NULL for one that is none.
ComponentInstance audioComponentOf(KMAudioContext context);

// Reads or sets a value of a part of the context, which is NULL for the context itself.
[[nodiscard]] inline OSErr sendToElement(KMAudioContext context, OSType message, std::uint32_t flags,
                                         const AudioContextElement* element, void* value) {
  return KMAudioContextSendMessage(context, audioSettings, message, flags, nullptr, element, value);
}

// Under this key, a movie's context notes the UID of its device; the second string stands for the default
// one.
extern const MRStringRef kDeviceIAmASubContextOf, kKMDefaultSonivarDeviceUID;
// The device for sound on the wire of a digital video recorder.
extern const MRStringRef videoRecorderDeviceUID;
