// Making audio contexts.
#include "foundation/app_globals.h"
#include "foundation/library_in_use.h"
#include "foundation/log.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"

// A const at namespace scope is normally private to its file. The extern declarations in
// output/audio_context.h, included above, are what lets other files use these.
const MRStringRef kDeviceIAmASubContextOf = MRStringMakeConstant("km.audio.subcontextofdeviceuid"),
                  kKMDefaultSonivarDeviceUID =
                      MRStringMakeConstant("__kmKMkmKM_DefaultSonivarDeviceUID_KMkmKMkm__"),
                  videoRecorderDeviceUID = MRStringMakeConstant("__kmKMkm_VLDVAudioOutput_kmKMkm__");

namespace {

// A new reference, released unless it is given to the caller.
class NewContext {
 public:
  ~NewContext() { KMAudioContextRelease(context_); }
  // Lends the reference without retaining it, so a NewContext can be passed straight to the
  // KMAudioContext calls.
  operator KMAudioContext() const { return context_; }
  // For a call that fills in a new reference. Whatever is already held would be overwritten
  // without a release, so use it only while this is still empty.
  KMAudioContext* out() { return &context_; }
  // The caller's reference, or NULL after an error.
  OSErr give(OSErr error, KMAudioContext* context) {
    // Emptying the member keeps the destructor from releasing what the caller now owns. After an
    // error the caller's pointer is not touched; the functions here set it to NULL beforehand.
    if (error == noErr) *context = std::exchange(context_, nullptr);
    return error;
  }

 private:
  KMAudioContext context_ = nullptr;
};

// The reference takes over the hold of whoever made the instance.
OSErr wrapNew(MRAllocatorRef allocator, ComponentInstance instance, KMAudioContext* context) {
  const OSErr error = WrapAudioContext(allocator, instance, context);
  // Needed in both cases. With one hold from the maker, wrapping makes it 2 and this brings it
  // back to 1, the reference's own. If wrapping failed, no hold was added, and this gives up the
  // only one.
  letAudioContextGo(instance);
  return error;
}

OSErr fail(OSErr error, const char* what) {
  logTrouble("%s", what);
  return error;
}

// What belongs to the device itself.
constexpr AudioContextElement deviceOutput{sizeof deviceOutput, 10, 2, 0};

// False when there are no options, the key is missing or its value is not a number. The value is
// not written then, so the caller's initial value stands as the default. T must fit the kind:
// std::int32_t for kMRNumberSInt32, double for kMRNumberFloat64.
template <typename T>
bool readOption(MRDictionaryRef options, MRStringRef key, MRNumberKind kind, T* value) {
  const MRTypeRef number = options ? MRDictionaryGetValue(options, key) : nullptr;
  if (!number || MRGetTypeID(number) != MRNumberGetTypeID()) return false;
  MRNumberGetValue(static_cast<MRNumberRef>(number), kind, value);
  return true;
}

// Exclusive use is set before the rate, and an error there leaves the rate alone. Options that are
// missing change nothing and count as success.
OSErr applyOptions(KMAudioContext context, MRDictionaryRef options) {
  std::int32_t isExclusive = 0;
  readOption(options, MRLiteral("ExclusiveUse"), kMRNumberSInt32, &isExclusive);
  if (isExclusive != 0) {
    std::uint8_t isOn = 1;
    const OSErr error = sendToElement(context, audioPassesFrames, setsAudioValue, &deviceOutput, &isOn);
    if (error != noErr) return error;
  }
  double wanted = 0, current = 0;
  if (!readOption(options, MRLiteral("SampleRate"), kMRNumberFloat64, &wanted)) return noErr;
  // A rate of 0 that was asked for is an error, unlike a rate that was not given, which returned
  // above.
  if (wanted == 0) return paramErr;
  OSErr error = sendToElement(context, audioSampleRate, getsAudioValue, &deviceOutput, &current);
  if (error != noErr) return fail(error, "KMAudioDeviceContextCreate: could not get device sample rate");
  // With 48000 wanted and a device at 44100, the rate is set; a device already at 48000 is left
  // alone.
  if (current == wanted) return noErr;
  error = sendToElement(context, audioSampleRate, setsAudioValue, &deviceOutput, &wanted);
  return error == noErr ? error : fail(error, "KMAudioDeviceContextCreate: could not set device sample rate");
}

// Writes into the caller's NewContext, so when adding the processor fails, the new context is
// still owned there and gets released. A parent that is no reference ends as paramErr in
// KMAudioContextCreateSubContext.
OSErr createFor(MRAllocatorRef allocator, KMAudioContext parent, NewContext* context) {
  const OSErr error = KMAudioContextCreateSubContext(allocator, parent, nullptr, context->out());
  return error == noErr ? KMAudioContextAddProcessor(*context, 1, &kAudioContextProcessorOutputContext)
                        : error;
}

}  // namespace

OSErr KMAudioContextCreateSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                     const ComponentDescription* description, KMAudioContext* context) {
  ComponentInstance const above = audioComponentOf(parent);
  if (!above || !context) return paramErr;
  *context = nullptr;
  ComponentInstance child = nullptr;
  // Without a description the child is an ordinary kAudioContextChannel. It comes with a hold,
  // which wrapNew passes on to the reference.
  const OSErr error = static_cast<OSErr>(
      AudioContextCreateChildContext(above, description ? description : &kAudioContextChannel, &child));
  return error == noErr ? wrapNew(allocator, child, context) : error;
}

OSErr KMAudioContextCreateMovieSubContext(MRAllocatorRef allocator, KMAudioContext parent,
                                          KMAudioContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  NewContext made;
  // createFor runs first, as an argument, and fills made; only then does give take the reference
  // out of it.
  return made.give(createFor(allocator, parent, &made), context);
}

OSErr KMAudioOutputProcContextCreate(MRAllocatorRef allocator, const double* sampleRate,
                                     const AudioChannelLayout* layout, std::uint32_t mostFrames,
                                     KMAudioContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  const LibraryInUse inUse;  // another thread may just leave it
  // Must succeed before audioEngine is read from the globals below.
  OSErr error = initializeAudioEngine();
  if (error != noErr) return error;
  ComponentInstance instance = nullptr;
  error = AudioEngineCreateContext(GetAppGlobals_priv()->audioEngine, &kAudioContextChannel, &instance);
  if (error != noErr) {
    logTrouble("KMAudioOutputProcContextCreate: AudioEngineCreateContext err %ld", static_cast<long>(error));
    return error;
  }
  // Declared after inUse, so it is destroyed first: a context that is given up after an error is
  // released while the library is still in use.
  NewContext made;
  error = wrapNew(allocator, instance, made.out());
  if (error != noErr) {
    logTrouble("KMAudioOutputProcContextCreate: WrapAudioContext err %ld", static_cast<long>(error));
    return error;
  }
  constexpr AudioProcessorDescription processors[] = {kAudioContextProcessorInputMixer,
                                                      kAudioContextProcessorOutputProc};
  error = KMAudioContextAddProcessor(made, 2, processors);
  if (error != noErr) return fail(error, "KMAudioOutputProcContextCreate: KMAudioContextAddProcessor failed");
  error = sendToElement(made, 'maxf', setsAudioValue, nullptr, &mostFrames);
  if (error != noErr)
    return fail(error, "KMAudioOutputProcContextCreate: failed to set AudioContext render size");
  // No rate is sent as 0. The same rate fills both rate fields of the format, and the same layout,
  // which may be NULL, both layout fields.
  const double rate = sampleRate ? *sampleRate : 0;
  AudioChannelFormat format{{}, rate, rate, layout, layout};
  error = sendToElement(made, audioChannelFormat, setsAudioValue, nullptr, &format);
  if (error != noErr) {
    logTrouble("KMAudioOutputProcContextCreate: set AudioContext channel format err %ld",
               static_cast<long>(error));
    return error;
  }
  // Comes last, when processors, render size and format are in place. If it or an earlier step
  // fails, made releases the unfinished context.
  error = KMAudioContextInitialize(made);
  if (error != noErr) return fail(error, "KMAudioOutputProcContextCreate: AudioContextInitialize failed");
  return made.give(error, context);
}

OSErr KMAudioDeviceContextCreate(MRAllocatorRef allocator, MRStringRef deviceUID, MRDictionaryRef options,
                                 KMAudioContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  // Options of another type are refused before the engine is started or a device touched.
  if (options && MRGetTypeID(options) != MRDictionaryGetTypeID()) return paramErr;
  const LibraryInUse inUse;  // another thread may just leave it
  OSErr error = initializeAudioEngine();
  if (error != noErr) return error;
  AppGlobals* const globals = GetAppGlobals_priv();
  const bool isRecorder = deviceUID && MRStringCompare(deviceUID, videoRecorderDeviceUID, 0) == 0;
  AudioProcessorDescription device = kAudioContextProcessorOutputDevice;
  // The kind decides how devices are compared later: EqualProcessorDescription compares the
  // strings for 'huid', but takes two descriptions of kind 'duid' as equal without looking at
  // them.
  device.identifierKind = isRecorder ? 'duid' : 'huid';
  device.identifier = deviceUID;
  ComponentInstance instance = nullptr;
  error = AudioEngineCreateContextWithDeviceDescription(globals->audioEngine, &kAudioContextChannel, &device,
                                                        &instance);
  if (error != noErr) return fail(error, "KMAudioDeviceContextCreate: AudioEngineCreateContext failed");
  NewContext made;
  error = wrapNew(allocator, instance, made.out());
  if (error != noErr) return fail(error, "KMAudioDeviceContextCreate: wrap-up failed");
  KMAudioContextSetClientID(made, globals);
  // Applied before the context is initialized, and also to a device that is already in use. An
  // error here releases the reference, and the caller gets NULL.
  error = applyOptions(made, options);
  if (error != noErr) return error;
  // A device that somebody uses already has its mixer, and is set up.
  if (KMAudioContextAddProcessor(made, 1, &kAudioContextProcessorInputMixer) == noErr) {
    error = KMAudioContextInitialize(made);
    if (error != noErr) return fail(error, "KMAudioDeviceContextCreate: AudioContextInitialize failed");
  }
  return made.give(noErr, context);
}

OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef allocator, MRStringRef deviceUID,
                                         MRDictionaryRef options, KMAudioContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  NewContext device, made;  // the one below keeps the device's context alive
  // The device's reference is only needed within this function, so it does not use the caller's
  // allocator; the one that is handed out does.
  OSErr error = KMAudioDeviceContextCreate(nullptr, deviceUID, options, device.out());
  if (error == noErr) error = createFor(allocator, device, &made);
  if (error == noErr) {
    // Noted on the new subcontext, not on the device's context. A NULL deviceUID is replaced by
    // the string for the default device, so a context made here has a value under this key. If
    // noting it fails, both references are released.
    error = KMAudioContextSetClientInfo(made, kDeviceIAmASubContextOf,
                                        deviceUID ? deviceUID : kKMDefaultSonivarDeviceUID);
  }
  return made.give(error, context);
}

OSErr KMAudioContextCreateForSonivarDevice(MRAllocatorRef allocator, MRStringRef deviceUID,
                                           MRDictionaryRef options, KMAudioContext* context) {
  return KMAudioContextCreateForAudioDevice(allocator, deviceUID, options, context);
}

OSErr KMAudioContextCreateForSoundOutputComponent(MRAllocatorRef, ComponentInstance, MRDictionaryRef,
                                                  KMAudioContext* context) {
  // The request is refused in each case, but the pointer is cleared first so that the caller does
  // not go on with an old value.
  if (context) *context = nullptr;
  return paramErr;
}
