// Audio contexts: where a movie's sound goes. Contexts form trees: a device's context at the root, below it
// one for each movie, and below those one for each track that needs it.
//
// A KMAudioContext is a core object. Whoever creates or retains one releases it; the context itself lives as
// long as anybody holds it or one below it. All calls answer paramErr for NULL and for another object.
#pragma once

#include "host/audio_buffers.h"
#include "host/audio_formats.h"
#include "host/components.h"
#include "host/mirel/string.h"
#include "kinemo/types.h"

// --- What a context does with the sound that passes through it

struct AudioProcessorDescription {
  OSType type, subtype, manufacturer;
  std::uint32_t flags, flagsMask;
  std::uint32_t identifierKind;  // of the device, when there is one: 'duid', 'huid'
  MRStringRef identifier;
};

inline constexpr AudioProcessorDescription kAudioContextProcessorNone{},
    // where the sound goes and comes from
    kAudioContextProcessorOutputContext{'acio', 'acxt', 'vlmr', 0, 0xFF00, 0, nullptr},
    kAudioContextProcessorOutputSplitter{'acio', 'acmx', 'vlmr', 0, 0xFF00, 0, nullptr},
    kAudioContextProcessorOutputDevice{'acio', 'acdv', 'vlmr', 0, 0xFF00, 0, nullptr},
    kAudioContextProcessorOutputProc{'acio', 'acpr', 'vlmr', 0, 0xFF00, 0, nullptr},
    kAudioContextProcessorInputContext{'acio', 'acxt', 'vlmr', 0x100, 0xFF00, 0, nullptr},
    kAudioContextProcessorInputMixer{'acio', 'acmx', 'vlmr', 0x100, 0xFF00, 0, nullptr},
    kAudioContextProcessorInputDevice{'acio', 'acdv', 'vlmr', 0x100, 0xFF00, 0, nullptr},
    kAudioContextProcessorInputProc{'acio', 'acpr', 'vlmr', 0x100, 0xFF00, 0, nullptr},
    // what changes it
    kAudioContextProcessorMute{'acfx', 'acmu', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorBalance{'acfx', 'acba', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorVolume{'acfx', 'acvl', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorTreble{'acfx', 'actb', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorBass{'acfx', 'acbs', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorMultibandEQ{'acfx', 'aceq', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorInsertSubmix{'acfx', 'acis', 'vlmr', 0, 0, 0, nullptr},
    // how fast it runs; the first one keeps the pitch
    kAudioContextProcessorVariSpeedCP{'accv', 'acvc', 'vlmr', 0, 0, 0, nullptr},
    kAudioContextProcessorVariSpeed{'accv', 'acvs', 'vlmr', 0, 0, 0, nullptr};

// When sound starts or goes on: a time in samples, and the host's time in microseconds when that is known.
struct AudioStartTime {
  double time;
  std::uint64_t hostTime;
  bool hostTimeIsValid;
};

// --- Messages. Those of the classes 'aelp' and 'aelc' read and set values: which one, the identifier says.

enum AudioMessageFlags : std::uint32_t {
  leavesStreamAlone = 0x1,  // the value concerns the next start
  setsAudioValue = 0x10,
  getsAudioValue = 0x20,
};

// Which part of a context is meant.
struct AudioContextElement {
  std::uint32_t size, scope, element, reserved;
};

// The data of 'aelp' 'cfmt'; rates and layouts of 0 stay as they are.
struct AudioChannelFormat {
  std::uint32_t reserved[2];
  double inputRate, outputRate;
  const AudioChannelLayout *inputLayout, *outputLayout;
};

// The data of the messages 'aepr' and 'aepv'; the component finds its own instance in place of the context.
struct AudioProcessorInContext {
  AudioProcessorDescription processor;
  KMAudioContext context;
};
struct AudioComponentInContext {
  ComponentDescription component;
  KMAudioContext context;
};

// A client's own processing of the sound. `reset` may tell how many seconds the insert delays the sound.
struct AudioInsert {
  Word refCon;
  std::uint32_t inputLayoutSize;
  const AudioChannelLayout* inputLayout;
  std::uint32_t outputLayoutSize;
  const AudioChannelLayout* outputLayout;
  std::int32_t (*process)(Word refCon, std::uint32_t* flags, const AudioTimeStamp* time, std::uint32_t frames,
                          AudioBufferList* input, AudioBufferList* output);
  std::int32_t (*reset)(Word refCon, double sampleRate, std::uint32_t mostFrames, double* reserved,
                        double* latency);
  void (*finalize)(Word refCon);  // the insert is gone; may be NULL
};
static_assert(sizeof(void*) != 4 || (sizeof(AudioProcessorDescription) == 28 &&
                                     sizeof(AudioChannelFormat) == 32 && sizeof(AudioInsert) == 32));

extern "C" {

KMAudioContext KMAudioContextRetain(KMAudioContext context);
void KMAudioContextRelease(KMAudioContext context);

// --- Making contexts. The caller owns the reference; it is NULL after an error.

// A context for a movie on an output device; NULL stands for the default device. Options are "ExclusiveUse",
// a number, and "SampleRate".
OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef allocator, MRStringRef deviceUID,
                                         MRDictionaryRef options, KMAudioContext* context);
OSErr KMAudioContextCreateForSonivarDevice(MRAllocatorRef allocator, MRStringRef deviceUID,
                                           MRDictionaryRef options, KMAudioContext* context);
// The device's own context, which all who ask for the device share.
OSErr KMAudioDeviceContextCreate(MRAllocatorRef allocator, MRStringRef deviceUID, MRDictionaryRef options,
                                 KMAudioContext* context);
// Not supported.
OSErr KMAudioContextCreateForSoundOutputComponent(MRAllocatorRef allocator, ComponentInstance component,
                                                  MRDictionaryRef options, KMAudioContext* context);
// A context whose sound a client fetches. Rate and layout may be NULL. A movie takes a context of its own below this
// one: KMAudioContextCreateMovieSubContext comes first, then SetMovieAudioContext (kinemo/movie_sound.h). The message
// 'supp' of class 'aelp', with getsAudioValue and the element {16, 10, 1, 0}, answers an AudioSupplier
// (kinemo/audio_engine.h), whose procedure fills the client's buffers while the movie plays. Who only wants the
// movie's samples has it easier with kinemo/audio_extraction.h.
OSErr KMAudioOutputProcContextCreate(MRAllocatorRef allocator, const double* sampleRate,
                                     const AudioChannelLayout* layout, std::uint32_t mostFrames,
                                     KMAudioContext* context);
// A context below another one. Without a description it is a channel.
OSErr KMAudioContextCreateSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                     const ComponentDescription* description, KMAudioContext* context);
// The same, ready for a movie.
OSErr KMAudioContextCreateMovieSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                          KMAudioContext* context);

// --- Running them. Options and flags are the component's.

OSErr KMAudioContextInitialize(KMAudioContext context);
OSErr KMAudioContextUninitialize(KMAudioContext context);
OSErr KMAudioContextTask(KMAudioContext context);
// Without a time it starts at once.
OSErr KMAudioContextStart(KMAudioContext context, const AudioStartTime* start, std::uint32_t options,
                          std::uint32_t flags);
OSErr KMAudioContextStop(KMAudioContext context, std::uint32_t options, std::uint32_t flags);
// Lets a running one go on at another sample time, from a moment of the host's time if the stamp has one.
OSErr KMAudioContextReset(KMAudioContext context, const AudioTimeStamp* time, std::uint32_t flags);
// The context at the root is the device's. It runs until it was stopped as often as it was started.
OSErr KMAudioContextStartRootContext(KMAudioContext context);
OSErr KMAudioContextStopRootContext(KMAudioContext context);
OSErr KMAudioContextTaskRootContext(KMAudioContext context);

OSErr KMAudioContextAddProcessor(KMAudioContext context, std::uint32_t count,
                                 const AudioProcessorDescription* processors);
OSErr KMAudioContextRemoveProcessor(KMAudioContext context, std::uint32_t count,
                                    const AudioProcessorDescription* processors);

// Sends a message to the component behind the context. The data is read or written, as the flags say; a
// parameter, a 64-bit number, goes with class 'aelc' only. Parameter and element may be NULL.
OSErr KMAudioContextSendMessage(KMAudioContext context, OSType messageClass, OSType message,
                                std::uint32_t flags, const std::int64_t* parameter, const void* element,
                                void* data);

// Puts the client's processing into the sound; `size` is that of the record. NULL, or a record without a
// procedure, takes it out.
OSErr KMAudioContextRegisterInsert(KMAudioContext context, std::uint32_t size, const AudioInsert* insert);

// What comes out of the context on the side of the device. Each address may be NULL. The caller frees the
// layout with free().
OSErr KMAudioContextGetParentContextFormat(KMAudioContext context, AudioStreamBasicDescription* format,
                                           AudioChannelLayout** layout, std::uint32_t* layoutSize);

// --- What clients note on a reference

// Whom it is for; 0 for nobody. A movie takes only a context that is for nobody.
OSErr KMAudioContextSetClientID(KMAudioContext context, Word client);
OSErr KMAudioContextGetClientID(KMAudioContext context, Word* client);
// Keys and values are core objects. The value that is read belongs to the context.
OSErr KMAudioContextSetClientInfo(KMAudioContext context, MRTypeRef key, MRTypeRef value);
OSErr KMAudioContextGetClientInfo(KMAudioContext context, MRTypeRef key, MRTypeRef* value);
// No context has properties yet: this takes any value and keeps none.
OSErr KMAudioContextSetProperty(KMAudioContext context, OSType propertyClass, OSType property,
                                std::uint32_t size, const void* value);
OSErr KMAudioContextSetDebugString(KMAudioContext context, MRStringRef text);
OSErr KMAudioContextGetDebugString(KMAudioContext context, MRStringRef* text);

}  // extern "C"
