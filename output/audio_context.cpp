// References to audio contexts, and the calls that pass through them.
#include "output/audio_context.h"

#include <cstdlib>
#include <memory>

#include "foundation/log.h"
#include "host/drop_error.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/runtime.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/threads.h"
#include "output/audio_engine.h"
#include "output/channel_layouts.h"
#include "output/expanded_layout.h"

namespace {

// The largest channel count that is accepted from a parent context, and also the count for which
// the layout buffer is made. A count that passes the check therefore has a layout that fits into
// the buffer.
constexpr std::uint32_t mostDeviceChannels = 1024;

// The object behind a KMAudioContext. WrapAudioContext fills in only the instance; the other
// fields start as createInstance leaves them. The object owns one hold on the instance and gives
// it back in finalize.
struct Reference : MRObject {
  ComponentInstance instance;
  // Made by the first KMAudioContextSetClientInfo, so NULL means that nothing was noted yet.
  // Released in finalize.
  MRMutableDictionaryRef clientInfo;
  // Stored and handed back as it came. Nothing is held for it, so what it points to must be kept
  // alive by whoever set it.
  Word clientID;
  // Whether the last registration that succeeded left an insert in place. While it is true,
  // another insert takes over the processor that is already there.
  bool hasInsert;
};

// Undoes what the reference took: the hold from WrapAudioContext and the dictionary of client
// info. The component itself may live on if others hold it.
void finalize(void* object) {
  auto* const reference = static_cast<Reference*>(object);
  if (reference->instance) letAudioContextGo(reference->instance);
  MRRelease(reference->clientInfo);
}

// The class is registered by the first call. Initialization of a local static runs once, even when
// several threads arrive together, so there is one type ID to compare with.
MRTypeID referenceType() {
  static constexpr MRRuntimeClass description{.name = "KMAudioContext", .finalize = finalize};
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

// The gate for nearly every call here: NULL and objects of another type give nullptr, which
// callers turn into paramErr. The type is read from the object, so a pointer to one that is
// already freed must not come here.
Reference* open(KMAudioContext context) {
  return context && MRGetTypeID(context) == referenceType() ? reinterpret_cast<Reference*>(context) : nullptr;
}

// Calls the component behind the reference.
template <typename... Parameters, typename... Arguments>
OSErr pass(ComponentResult (*call)(ComponentInstance, Parameters...), KMAudioContext context,
           Arguments... arguments) {
  const Reference* const reference = open(context);
  return reference ? static_cast<OSErr>(call(reference->instance, arguments...)) : OSErr{paramErr};
}

// A context near this one: the answer of a call with an index.
OSErr findOther(ComponentResult (*find)(ComponentInstance, Word, Word), KMAudioContext context,
                ComponentInstance* other) {
  *other = nullptr;
  const OSErr error = pass(find, context, 0, other);
  // Success without an instance becomes paramErr. Callers may thus use what they got whenever the
  // answer is noErr.
  return error == noErr && !*other ? paramErr : error;
}

// Asks for the root anew on each call and keeps no copy of it. The call then goes to the root's
// instance directly, since there may be no reference for it.
template <typename... Parameters, typename... Arguments>
OSErr passToRoot(ComponentResult (*call)(ComponentInstance, Parameters...), KMAudioContext context,
                 Arguments... arguments) {
  ComponentInstance root = nullptr;
  const OSErr error = findOther(AudioContextGetRootContextWithIndex, context, &root);
  return error == noErr ? static_cast<OSErr>(call(root, arguments...)) : error;
}

// Threads that serve movies. Others must not do what waits in the context.
bool mayTaskContexts() {
  constexpr std::uint32_t servesMovies = kmThreadIsMain | 0x4 | kmThreadHookAnswersYes;
  std::uint32_t facts = 0;
  KMGetCurrentThreadInfo(servesMovies | kmThreadHasOwnMovies, &facts);
  // One of the three bits in servesMovies is enough, but a thread with movies of its own is
  // refused even then. If the question leaves facts at 0, the answer is no.
  return facts & servesMovies && !(facts & kmThreadHasOwnMovies);
}

}  // namespace

OSErr holdAudioContext(ComponentInstance instance) {
  std::uint32_t holds = 0;
  return static_cast<OSErr>(AudioContextRetain(instance, &holds));
}
void letAudioContextGo(ComponentInstance instance) {
  std::uint32_t holds = 0;
  AudioContextRelease(instance, &holds);
}

// The instance is only lent: no hold is added, so it is good for as long as the caller keeps the
// reference.
ComponentInstance audioComponentOf(KMAudioContext context) {
  const Reference* const reference = open(context);
  return reference ? reference->instance : nullptr;
}

OSErr WrapAudioContext(MRAllocatorRef allocator, ComponentInstance instance, KMAudioContext* context) {
  if (!instance || !context) return paramErr;
  *context = nullptr;
  // Made before the hold is taken, so running out of memory leaves the number of holds as it was.
  auto* const reference = createInstance<Reference>(allocator, referenceType());
  if (!reference) {
    logTrouble("<WrapAudioContext: FAILED (%ld)", static_cast<long>(memFullErr));
    return memFullErr;
  }
  dropError("one that does not count lives as long as its reference", holdAudioContext(instance));
  reference->instance = instance;
  *context = reinterpret_cast<KMAudioContext>(reference);
  return noErr;
}

KMAudioContext KMAudioContextRetain(KMAudioContext context) {
  MRRetain(context);
  return context;
}

// What still waits in a context is done before its last reference goes.
void KMAudioContextRelease(KMAudioContext context) {
  // A count of 1 means that the release below is the last one; with 2 or more, the context is only
  // counted down. The check by open comes first because NewContext also releases NULL, which has
  // no count to ask for.
  if (open(context) && MRGetRetainCount(context) < 2 && mayTaskContexts()) {
    // It is the root that gets the time, not this context alone. An error is ignored, as the
    // reference goes in either case.
    KMAudioContextTaskRootContext(context);
  }
  MRRelease(context);
}

OSErr KMAudioContextInitialize(KMAudioContext context) { return pass(AudioContextInitialize, context); }
OSErr KMAudioContextUninitialize(KMAudioContext context) { return pass(AudioContextUninitialize, context); }
OSErr KMAudioContextTask(KMAudioContext context) { return pass(AudioContextTask, context); }

OSErr KMAudioContextStart(KMAudioContext context, const AudioStartTime* start, std::uint32_t options,
                          std::uint32_t flags) {
  // Starting a single context uses the deferred call, while KMAudioContextStartRootContext uses
  // AudioContextStart.
  return pass(AudioContextDeferredStart, context, start, options, flags);
}
OSErr KMAudioContextStop(KMAudioContext context, std::uint32_t options, std::uint32_t flags) {
  return pass(AudioContextStop, context, options, flags);
}
OSErr KMAudioContextReset(KMAudioContext context, const AudioTimeStamp* time, std::uint32_t flags) {
  return pass(AudioContextProtectedReset, context, time, flags);
}

OSErr KMAudioContextStartRootContext(KMAudioContext context) {
  return passToRoot(AudioContextStart, context, 0, 17);
}
OSErr KMAudioContextStopRootContext(KMAudioContext context) {
  return passToRoot(AudioContextStop, context, 0, 1);
}
OSErr KMAudioContextTaskRootContext(KMAudioContext context) { return passToRoot(AudioContextTask, context); }

OSErr KMAudioContextAddProcessor(KMAudioContext context, std::uint32_t count,
                                 const AudioProcessorDescription* processors) {
  // NULL is accepted only together with a count of 0. A count of 2 without a list ends here and
  // does not reach the component.
  if (!processors && count > 0) return paramErr;
  return pass(AudioContextAddProcessor, context, count, processors);
}
OSErr KMAudioContextRemoveProcessor(KMAudioContext context, std::uint32_t count,
                                    const AudioProcessorDescription* processors) {
  if (!processors && count > 0) return paramErr;
  return pass(AudioContextRemoveProcessor, context, count, processors);
}

OSErr KMAudioContextSendMessage(KMAudioContext context, OSType messageClass, OSType message,
                                std::uint32_t flags, const std::int64_t* parameter, const void* element,
                                void* data) {
  const Reference* const reference = open(context);
  if (!reference) return paramErr;
  // Captures by reference, and data still points to the caller's struct, so the component sees the
  // field as it is when send runs, after the exchange below.
  const auto send = [&] {
    return AudioContextSendMessage(reference->instance, messageClass, message, flags, parameter, element,
                                   data);
  };
  // These two messages carry a context inside their data. Callers put a reference there, but the
  // component needs an instance, so the field is exchanged for the length of the call. Other
  // messages go through unchanged.
  if (message != 'aepr' && message != 'aepv') return send();
  if (!data) return paramErr;
  // An alias of the field in the caller's own struct, not a copy. No other thread may use that
  // struct until the call is over.
  KMAudioContext& field = message == 'aepr' ? static_cast<AudioProcessorInContext*>(data)->context
                                            : static_cast<AudioComponentInContext*>(data)->context;
  KMAudioContext const named = field;
  ComponentInstance const instance = audioComponentOf(named);
  if (!instance) return paramErr;
  field = reinterpret_cast<KMAudioContext>(instance);
  const OSErr error = send();
  // Put back after success and failure alike, so the caller finds its own reference again and
  // never sees the instance.
  field = named;
  return error;
}

OSErr KMAudioContextRegisterInsert(KMAudioContext context, std::uint32_t size, const AudioInsert* insert) {
  Reference* const reference = open(context);
  if (!reference) return paramErr;
  // Stays all zero when there is no insert or it has no process. That empty insert is sent in the
  // same way and takes the registered one away.
  AudioInsert sent{};
  const bool isWanted = insert && insert->process;
  if (isWanted) {
    // Checked only for an insert that is wanted. A larger size is accepted, but just the known
    // struct is copied; both layouts must agree with the sizes given for them.
    if (size < sizeof *insert || !insert->reset ||
        !ValidateAudioChannelLayout(insert->inputLayout, insert->inputLayoutSize) ||
        !ValidateAudioChannelLayout(insert->outputLayout, insert->outputLayoutSize)) {
      return paramErr;
    }
    sent = *insert;
    if (!reference->hasInsert) {
      const OSErr error = KMAudioContextAddProcessor(context, 1, &kAudioContextProcessorInsertSubmix);
      // This failure is only logged. Registration goes on, and the answer of the message below
      // decides what the caller hears.
      if (error != noErr)
        logTrouble("KMAudioContextRegisterInsert failed to add insert processor (%ld)",
                   static_cast<long>(error));
    }
  }
  constexpr AudioContextElement submix{sizeof submix, 1, 0, 0};
  const OSErr error = KMAudioContextSendMessage(context, audioSettings, audioNewInsert, setsAudioValue,
                                                nullptr, &submix, &sent);
  // Changes only after success. If taking an insert away fails, the flag stays true, and the next
  // registration does not add a second processor.
  if (error == noErr) reference->hasInsert = isWanted;
  return error;
}

OSErr KMAudioContextGetParentContextFormat_priv(KMAudioContext context, AudioStreamBasicDescription* format,
                                                AudioChannelLayout** layout, std::uint32_t* layoutSize) {
  ComponentInstance parent = nullptr;
  // The parent comes as a bare instance, so its format is asked for with AudioContextSendMessage.
  // The layout is asked of the context itself, through its reference.
  OSErr error = findOther(AudioContextGetParentContextWithIndex, context, &parent);
  if (error != noErr) return error;
  AudioStreamBasicDescription found{};
  OwnedLayout made;
  // Bounds the loop, so a device that keeps changing cannot hold the caller here for ever.
  constexpr int mostQuestions = 8;
  for (int i = 0; i < mostQuestions; ++i) {
    error = AudioContextSendMessage(parent, audioSettings, audioStreamFormat, getsAudioValue, nullptr,
                                    nullptr, &found);
    if (error != noErr) return error;
    // Must come before the layout is read, as the buffer has room for 1024 channels: 1024 passes,
    // 1025 is refused.
    if (found.channelsPerFrame > mostDeviceChannels) return memFullErr;
    // Without a layout there is nothing that the format has to agree with, so one question is
    // enough.
    if (!layout) break;
    // The device may be another one by now, with more channels. Then the two answers don't go together.
    made.reset(static_cast<AudioChannelLayout*>(std::calloc(1, audioChannelLayoutSize(mostDeviceChannels))));
    if (!made) return memFullErr;
    error = KMAudioContextSendMessage(context, audioSettings, audioOutputLayout, getsAudioValue, nullptr,
                                      nullptr, made.get());
    if (error != noErr) return error;
    // If the format says 2 channels and the layout describes 6, both are asked for again. The next
    // round's reset replaces the old buffer.
    if (GetAudioChannelCountFromLayout(made.get()) == found.channelsPerFrame) break;
  }
  // The buffer from calloc now belongs to the caller. The results are written only from here on,
  // so an error above leaves the caller's variables untouched.
  if (layout) *layout = made.release();
  if (format) *format = found;
  // Counts the bytes for the channels found, not for the whole buffer: with 2 channels it is the
  // size of a layout for 2, though there is room for 1024. It is given even if no layout was asked
  // for.
  if (layoutSize) *layoutSize = static_cast<std::uint32_t>(audioChannelLayoutSize(found.channelsPerFrame));
  return noErr;
}

OSErr KMAudioContextSetClientID(KMAudioContext context, Word client) {
  Reference* const reference = open(context);
  if (!reference) return paramErr;
  reference->clientID = client;
  return noErr;
}
OSErr KMAudioContextGetClientID(KMAudioContext context, Word* client) {
  const Reference* const reference = open(context);
  if (!reference || !client) return paramErr;
  *client = reference->clientID;
  return noErr;
}

OSErr KMAudioContextSetClientInfo(KMAudioContext context, MRTypeRef key, MRTypeRef value) {
  Reference* const reference = open(context);
  if (!reference || !key || !value) return paramErr;
  if (!reference->clientInfo) {
    reference->clientInfo = MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
  }
  // Creation failed and the field is still NULL, so a later call tries again.
  if (!reference->clientInfo) return memFullErr;
  MRDictionarySetValue(reference->clientInfo, key, value);
  return noErr;
}
OSErr KMAudioContextGetClientInfo(KMAudioContext context, MRTypeRef key, MRTypeRef* value) {
  const Reference* const reference = open(context);
  if (!reference || !key || !value) return paramErr;
  // A context without a dictionary and a dictionary without the key give the same answer,
  // noSuchProperty. paramErr is kept for bad arguments.
  const bool isThere =
      reference->clientInfo && MRDictionaryGetValueIfPresent(reference->clientInfo, key, value);
  return isThere ? noErr : noSuchProperty;
}

OSErr KMAudioContextSetProperty(KMAudioContext context, OSType, OSType, std::uint32_t, const void*) {
  return open(context) ? noErr : paramErr;
}
OSErr KMAudioContextSetDebugString(KMAudioContext, MRStringRef) { return noErr; }
OSErr KMAudioContextGetDebugString(KMAudioContext, MRStringRef*) { return noErr; }
