/*
 * Keeps the one audio engine of the process, a counted object behind `theEngine`, and passes
 * context requests and messages on. A hold comes from AudioEngineCreate or AudioEngineRetain and
 * goes back through AudioEngineRelease, which disposes of the engine at zero. Calls that touch the
 * engine's fields take engineMutex and first compare the pointer with `theEngine`, so a pointer to
 * an ended engine is turned away. Making contexts is left to AudioContextManager, while
 * AudioContextSendMessage packs its arguments into a component message.
 */
#include "output/audio_engine.h"

#include <atomic>

#include "foundation/app_globals.h"
#include "foundation/log.h"
#include "host/errors.h"
#include "host/kept.h"
#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "kinemo/audio_trace.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/messages.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "output/audio_context_manager.h"

struct AudioEngine : RetiredLate {
  std::uint32_t holds = 1;
  bool isInitialized = false;
};

namespace {

constexpr OSErr notImplementedYet = -4;

// Recursive because the calls nest: AudioEngineRelease holds it while AudioEngineDispose takes it
// again, and initializeAudioEngine holds it across create, initialize and release.
RecursiveMutex engineMutex;  // guards the engine and its fields
// Atomic because AudioContextSendMessage and the context calls read it without the mutex.
std::atomic<AudioEngine*> theEngine{nullptr};

// Compares addresses only, so it may be asked about a pointer whose engine is gone.
bool isEngine(const AudioEngine* engine) { return engine && engine == theEngine; }

void store(std::uint32_t* count, std::uint32_t value) {
  if (count) *count = value;
}

// Refuses 'aelb', holds audioLevels and audioSettings to their rules and lets other classes
// through. With those two, flag 1 passes beside setsAudioValue but not beside another value in
// 0xF0, and flag 4 is refused. A non-null `parameter` is accepted for audioLevels but not for
// audioSettings.
OSErr checkMessage(OSType messageClass, std::uint32_t flags, const std::int64_t* parameter) {
  if (messageClass == 'aelb') return notImplementedYet;
  if (messageClass != audioLevels && messageClass != audioSettings) return noErr;
  if (flags & 0xC) return paramErr;
  if (flags & 0xF && (flags & 0xF0) != setsAudioValue) return paramErr;
  return parameter && messageClass != audioLevels ? paramErr : noErr;
}

}  // namespace

OSErr initializeAudioEngine() {
  AppGlobals* const globals = GetAppGlobals_priv();
  if (!globals) return noMoviesOnThread;
  const Lock lock(engineMutex);
  // An application that already holds the live engine gets no second hold.
  if (isEngine(globals->audioEngine)) return noErr;  // else somebody has ended it
  AudioEngine* engine = nullptr;
  OSErr error = AudioEngineCreate(&engine);
  if (error != noErr) {
    logTrouble("initializeAudioEngine: AudioEngineCreate failed");
    return error;
  }
  error = AudioEngineInitialize(engine);
  if (error != noErr) {
    logTrouble("initializeAudioEngine: AudioEngineInitialize failed");
    // Gives back the hold from AudioEngineCreate, since the globals will not remember this engine.
    AudioEngineRelease(engine, nullptr);
    return error;
  }
  globals->audioEngine = engine;
  return noErr;
}

OSErr AudioEngineCreate(AudioEngine** engine) {
  return withoutExceptions([&]() -> OSErr {
    if (!engine) return paramErr;
    const Lock lock(engineMutex);
    if (theEngine) {
      ++theEngine.load()->holds;
    } else {
      theEngine = new AudioEngine;
    }
    *engine = theEngine;
    return noErr;
  });
}

OSErr AudioEngineInitialize(AudioEngine* engine) {
  const Lock lock(engineMutex);
  if (!isEngine(engine)) return paramErr;
  // Tracing is set up only on the change from uninitialized; a repeated call does nothing new.
  if (!engine->isInitialized) DbgSetTraceUsingMediaKeys();
  engine->isInitialized = true;
  return noErr;
}

OSErr AudioEngineUninitialize(AudioEngine* engine) {
  const Lock lock(engineMutex);
  if (!isEngine(engine)) return paramErr;
  engine->isInitialized = false;
  return noErr;
}

OSErr AudioEngineRetain(AudioEngine* engine, std::uint32_t* count) {
  // Zero first, so that a refused call does not leave an old count with the caller.
  store(count, 0);
  const Lock lock(engineMutex);
  if (!isEngine(engine)) return paramErr;
  store(count, ++engine->holds);
  return noErr;
}

OSErr AudioEngineRelease(AudioEngine* engine, std::uint32_t* count) {
  store(count, 0);
  const Lock lock(engineMutex);
  if (!isEngine(engine)) return paramErr;
  store(count, --engine->holds);
  if (engine->holds == 0) AudioEngineDispose(engine);
  return noErr;
}

// Ends the engine whatever holds are left; the other holders' pointers then fail isEngine.
void AudioEngineDispose(AudioEngine* engine) {
  const Lock lock(engineMutex);
  if (!isEngine(engine)) return;
  delete engine;
  theEngine = nullptr;
}

OSErr AudioEngineCreateContext(AudioEngine* engine, const ComponentDescription* description,
                               ComponentInstance* context) {
  return AudioEngineCreateContextWithDeviceDescription(engine, description, nullptr, context);
}

OSErr AudioEngineCreateContextWithDeviceDescription(AudioEngine* engine,
                                                    const ComponentDescription* description,
                                                    const AudioProcessorDescription* device,
                                                    ComponentInstance* context) {
  return withoutExceptions([&]() -> OSErr {
    if (!context) return paramErr;
    *context = nullptr;
    if (!isEngine(engine)) return paramErr;
    return AudioContextManager::instance().createContext(description, device, context);
  });
}

OSErr AudioEngineCreateContextWithPlist(AudioEngine*, MRTypeRef, ComponentInstance* context) {
  if (context) *context = nullptr;
  return notImplementedYet;
}

OSErr AudioContextSendMessage(ComponentInstance context, OSType messageClass, OSType message,
                              std::uint32_t flags, const std::int64_t* parameter, const void* element,
                              void* data) {
  if (!theEngine) return notPossibleNow;
  OSErr error = checkMessage(messageClass, flags, parameter);
  if (error != noErr) return error;
  // Apart from the flags, each entry carries a pointer itself and not what it points to: `sizeof
  // element` is the size of a pointer and `&element` the address of this local.
  const ComponentMsgParam parameters[] = {
      {audioMessageFlags, 'ui32', sizeof flags, requestParameter, &flags},
      {audioMessageParameter, 'opaq', sizeof parameter, requestParameter, &parameter},
      {audioMessageElement, 'opaq', sizeof element, requestParameter, &element},
      {audioMessageData, 'opaq', sizeof data, requestParameter, &data},
  };
  ComponentMessage made = nullptr;
  error = CreateComponentMessage(&made, 0, nullptr, messageClass, message, parameters, 4, 0);
  if (error != noErr) return error;
  const Owned<ComponentMessage> owned(made);
  error = static_cast<OSErr>(KMDispatchComponentMessage(context, made, 0));
  // Dispatching can succeed while the receiver reports trouble in the message's status, so both
  // results are looked at.
  std::int32_t status = 0;
  if (error == noErr) error = GetComponentMessageStatus(made, &status);
  return error == noErr ? static_cast<OSErr>(status) : error;
}
