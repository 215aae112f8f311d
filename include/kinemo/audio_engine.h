// The audio engine holds all audio contexts of the process. This is for the components behind contexts, of
// type 'acca'; kinemo/calls/audio_context.h has the calls that they answer. Others use
// kinemo/audio_contexts.h.
#pragma once

#include "kinemo/audio_contexts.h"

// The names of the parameters of a message to a context.
enum AudioMessageParameter : OSType {
  audioMessageFlags = 1,      // 'ui32', AudioMessageFlags
  audioMessageParameter = 2,  // 'opaq', the address of a 64-bit number, or NULL
  audioMessageElement = 3,    // 'opaq', the address of an AudioContextElement, or NULL
  audioMessageData = 4,       // 'opaq', the address of the value
};

// The data of the messages 'addl' and 'reml' of class 'aelp': who wants to hear of changes. Class 'aelp' and
// 'cnfg' stand for a change of the context's format, class 'perf' for the properties of the device.
struct AudioContextListener {
  std::uint32_t size;
  Word client;
  void (*procedure)(KMAudioContext source, OSType listenerClass, OSType notification, Word refCon);
  Word refCon;
  OSType listenerClass, notification;
};
static_assert(sizeof(void*) != 4 || sizeof(AudioContextListener) == 24);

// Who fills buffers with sound: the data of the message 'supp' of class 'aelp'. A media handler sets one for
// its track's context; before that it sets the format with 'cfmt', of which the input counts. One that is
// read from a context without a device renders all that plays there.
//
// Sound is asked for in pieces, by the time in samples since the movie began, as floats with a buffer for
// each channel. The procedure sets one of these flags instead of filling them when there is nothing. Unless
// the context renders on request this happens on the device's thread, where nothing may wait.
enum AudioSupplierFlags : std::uint32_t {
  audioIsSilent = 0x10,
  audioIsLate = 0x20,  // there should be sound, but it is not at hand yet
};
struct AudioSupplier {
  std::uint32_t size, reserved;
  std::int32_t (*procedure)(Word refCon, std::uint32_t* flags, const AudioTimeStamp* time, std::uint32_t bus,
                            std::uint32_t frames, AudioBufferList* buffers);
  Word refCon;
};
static_assert(sizeof(void*) != 4 || sizeof(AudioSupplier) == 16);

// The same for a track that has compressed frames for the wire instead, the data of 'frms': each is as long
// as 1536 samples. The procedure writes the one of this number, at most `*size` bytes, and its size; 0 for
// none.
struct AudioFrameSupplier {
  std::uint32_t size, reserved;
  void (*procedure)(Word refCon, std::int64_t number, void* frame, std::uint32_t* size);
  Word refCon;
};

// The part of a movie that plays, in seconds: the data of the message 'part' of class 'aelp', which a media
// handler sends to its track's context. Behind its end is silence; a loop goes on from its start without a
// gap. Backward all times are below 0, so that they grow too: from 5 to 2 is the part from -5 to -2.
struct AudioPlayedPart {
  double start, end;
  bool loops;
  bool operator==(const AudioPlayedPart&) const = default;
};

// A context's place in its tree. The component gets it with the call AudioContextPrivateInitializeContext.
struct AudioContextProxy;

// What a component finds as its refcon when the library opens an instance of it.
class IAudioContextManagerPrivate {
 public:
  // Enters a child that the component has opened itself below `parent`. The library enters all others.
  virtual OSErr RegisterContext(ComponentInstance context, const ComponentDescription* description,
                                const AudioProcessorDescription* processor, AudioContextProxy* parent) = 0;
  // A context that closes takes itself out. One that has contexts below it only loses these: call again.
  virtual OSErr UnregisterContext(AudioContextProxy* context) = 0;

  // Calls a procedure with one context, or with all below it until one answers something other than 0.
  enum Target : std::uint32_t { itself = 0x1, parent = 0x4, root = 0x8, children = 0 };
  using Procedure = OSErr (*)(ComponentInstance context, void* a, void* b);
  virtual OSErr Invoke(AudioContextProxy* context, Procedure procedure, std::uint32_t target, void* a,
                       void* b) = 0;

  // In between no context comes or goes on other threads. Calls nest.
  virtual OSErr ManagerEnterCriticalSection() = 0;
  virtual OSErr ManagerLeaveCriticalSection() = 0;

  virtual ~IAudioContextManagerPrivate() = default;
};

struct AudioEngine;

extern "C" {

// The one engine of the process, and one hold on it for each call.
OSErr AudioEngineCreate(AudioEngine** engine);
OSErr AudioEngineInitialize(AudioEngine* engine);
OSErr AudioEngineUninitialize(AudioEngine* engine);
// `count`, when given, receives how many holds there are.
OSErr AudioEngineRetain(AudioEngine* engine, std::uint32_t* count);
OSErr AudioEngineRelease(AudioEngine* engine, std::uint32_t* count);
// Ends the engine, whoever holds it.
void AudioEngineDispose(AudioEngine* engine);

// A new context, which only a channel can be: {'acca', 'chnl', 'vlmr'}. The caller owns one hold on the
// instance.
OSErr AudioEngineCreateContext(AudioEngine* engine, const ComponentDescription* description,
                               ComponentInstance* context);
// The context of a device; whoever asks for the same device gets the same one.
OSErr AudioEngineCreateContextWithDeviceDescription(AudioEngine* engine,
                                                    const ComponentDescription* description,
                                                    const AudioProcessorDescription* device,
                                                    ComponentInstance* context);
// Not supported.
OSErr AudioEngineCreateContextWithPlist(AudioEngine* engine, MRTypeRef propertyList,
                                        ComponentInstance* context);

// Sends a message as KMAudioContextSendMessage does. notPossibleNow while there is no engine.
OSErr AudioContextSendMessage(ComponentInstance context, OSType messageClass, OSType message,
                              std::uint32_t flags, const std::int64_t* parameter, const void* element,
                              void* data);

}  // extern "C"
