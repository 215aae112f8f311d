// Audio contexts that write down what they are told and answer what a test sets.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

#include "kinemo/audio_engine.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/messages.h"

// Stands in for the audio contexts below the movie toolbox: a component answers the calls of the
// audio context interface, and this one struct holds both what it was told and what it shall
// answer. useTestSound has to come first; it clears the struct and makes the component the one
// that is found. Calls then arrive through the table of operations, either at a function of their
// own or, for messages, at dispatch, which goes on to get or set. Contexts with a parent belong to
// movies and write down their calls through note; the one without a parent is the root, which
// stands for the device and counts its starts. All contexts share the struct, so a test with
// several of them finds their calls in one list.
struct TestSound {
  // What the contexts of movies are told; the root's calls are not written down.
  struct Call {
    OSType what;   // 'strt', 'stop', 'rset', 'rate', another message, or a processor
    double value;  // the time in samples, the speed, what else a message of class 'aelc' sets, or what a
                   // listener wants to hear of; -1: taken out
    bool operator==(const Call&) const = default;
  };
  using Calls = std::vector<Call>;
  // In the order of arrival. told hands the list over and leaves it empty, so each check sees just
  // what came since the last one.
  Calls calls;
  Calls told() { return std::exchange(calls, {}); }

  OSErr messageError = noErr;               // for messages that set something, and for processors
  std::map<OSType, OSErr> processorErrors;  // for one processor
  // What the root answers to a start, and what the question 'drun' returns beside its value.
  OSErr rootStart = noErr, deviceError = noErr;
  bool deviceRuns = true, deviceIsNew = false;
  std::uint32_t overloads = 0;
  AudioStreamBasicDescription deviceFormat{
      48000, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 8, 1, 8, 2, 32, 0};
  std::uint32_t mixedChannels = 2;
  AudioChannelFormat format{};                       // the last one that was set
  std::map<OSType, AudioContextListener> listeners;  // by what they want to hear of
  AudioInsert insert{};                              // the last one that was put in
  int opened = 0, closed = 0, deviceStarts = 0;      // those that were not stopped again
};
// Fresh for each test that calls useTestSound.
inline TestSound testSound;

namespace test_sound {

// The storage of one component instance: open makes it, the other functions get it as their first
// argument, and close deletes it.
struct Context {
  ComponentInstance self = nullptr, parent = nullptr;
  // Begins at one for whoever opened the instance; retain and release count from there.
  std::uint32_t holds = 1;
  AudioContextProxy* proxy = nullptr;
  std::vector<OSType> processors;
};

// Filled by initialize, so that the proxy can be found from the instance alone.
inline std::map<ComponentInstance, AudioContextProxy*> proxies;

// The component's refcon has to hold the manager before a context is closed or makes a child: both
// call through it without a check.
inline IAudioContextManagerPrivate* manager(ComponentInstance context) {
  return GetComponentRefcon(context).to<IAudioContextManagerPrivate*>();
}
inline OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Context{instance});
  ++testSound.opened;
  return noErr;
}
// The last release closes the component, which leads to close and deletes the context, so nothing
// may touch it afterwards. The count that the caller may ask for is not filled in.
inline OSErr release(Context* context, std::uint32_t*) {
  return --context->holds == 0 ? CloseComponent(context->self) : OSErr{noErr};
}
// The manager forgets the context while its proxy is still known here. The parent is released
// before the storage goes, because the pointer to it is in there; if this was its last hold, the
// parent closes in the same way.
inline OSErr close(Context* context, ComponentInstance) {
  ++testSound.closed;
  manager(context->self)->UnregisterContext(context->proxy);
  if (context->parent) AudioContextRelease(context->parent, nullptr);
  delete context;
  return noErr;
}
inline OSErr retain(Context* context, std::uint32_t*) {
  ++context->holds;
  return noErr;
}
inline OSErr initialize(Context* context, Word, AudioContextProxy* proxy) {
  context->proxy = proxies[context->self] = proxy;
  return noErr;
}
inline OSErr createChild(Context* context, const ComponentDescription* description,
                         ComponentInstance* child) {
  *child = OpenComponent(FindNextComponent(nullptr, description));
  // The child is registered with the proxy of its parent, not with one of its own.
  OSErr error = manager(context->self)->RegisterContext(*child, description, nullptr, context->proxy);
  // The child's own code sets its parent, through the one call that both know.
  if (error == noErr) error = static_cast<OSErr>(AudioContextSetSupplier(*child, context->self, 0));
  return error;
}
// The hold keeps the parent open for as long as the child lives; close gives it back.
inline OSErr setParent(Context* context, ComponentInstance parent, Word) {
  context->parent = parent;
  AudioContextRetain(parent, nullptr);
  return noErr;
}
// Null for the root. The caller gets no hold of its own.
inline OSErr getParent(Context* context, std::uint32_t, ComponentInstance* parent) {
  *parent = context->parent;
  return noErr;
}
// Each context asks its parent through the component call, until one without a parent answers with
// itself.
inline OSErr getRoot(Context* context, std::uint32_t, ComponentInstance* root) {
  if (context->parent)
    return static_cast<OSErr>(AudioContextGetRootContextWithIndex(context->parent, 0, root));
  *root = context->self;
  return noErr;
}

// Having a parent is what tells a movie's context from the root.
inline void note(Context* context, OSType what, double value) {
  if (context->parent) testSound.calls.push_back({what, value});
}
// Only a start that succeeds is counted, so that deviceStarts is back at zero once each of them
// was followed by a stop of the root.
inline OSErr start(Context*, Word, Word) {
  if (testSound.rootStart == noErr) ++testSound.deviceStarts;
  return testSound.rootStart;
}
// Without a start time 0 is written down, the same as for a start at sample 0.
inline OSErr deferredStart(Context* context, const AudioStartTime* start, Word, Word) {
  note(context, 'strt', start ? start->time : 0);
  return noErr;
}
// One function for both kinds: the root takes back a start, a movie's context writes 'stop' down.
inline OSErr stop(Context* context, Word, Word) {
  if (!context->parent) --testSound.deviceStarts;
  note(context, 'stop', 0);
  return noErr;
}
inline OSErr reset(Context* context, const AudioTimeStamp* time, Word) {
  note(context, 'rset', time->sampleTime);
  return noErr;
}
inline ComponentResult accept(ComponentCallBlock*, Word) { return noErr; }

// Stops at the first processor that fails; those before it in the list stay added and written
// down. messageError spares the root, processorErrors does not.
inline OSErr addProcessors(Context* context, std::uint32_t count, const AudioProcessorDescription* added) {
  if (context->parent && testSound.messageError != noErr) return testSound.messageError;
  for (std::uint32_t i = 0; i < count; ++i) {
    const OSType subtype = added[i].subtype;
    if (const auto error = testSound.processorErrors.find(subtype); error != testSound.processorErrors.end())
      return error->second;
    auto& all = context->processors;
    // This comes before the exchange below, so a speed processor that is already there is refused
    // and does not replace itself. The exchange compares the first three letters of the subtype:
    // the shift drops the fourth.
    if (std::find(all.begin(), all.end(), subtype) != all.end()) return paramErr;
    // Of those for the speed there is only one.
    if (added[i].type == 'accv') std::erase_if(all, [](OSType each) { return each >> 8 == 'acv'; });
    all.push_back(subtype);
    note(context, subtype, 1);
  }
  return noErr;
}
// A subtype that was not there is written down all the same and is no error.
inline OSErr removeProcessors(Context* context, std::uint32_t count,
                              const AudioProcessorDescription* removed) {
  for (std::uint32_t i = 0; i < count; ++i) {
    std::erase(context->processors, removed[i].subtype);
    note(context, removed[i].subtype, -1);
  }
  return noErr;
}

// Copies exactly the size of T, so the value has to have the very type that the asker made room
// for: a bool fills one byte, a double eight.
template <typename T>
OSErr answer(void* to, const T& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}
inline OSErr get(OSType message, const AudioContextElement* element, void* data) {
  switch (message) {
    case 'drun':
      answer(data, testSound.deviceRuns);
      // The answer is written even when an error goes with it.
      return testSound.deviceError;
    case 'adov':
      return answer(data, testSound.overloads);
    case 'devc':
      // True only once: asking takes the news away, until a test sets it again.
      return answer(data, std::exchange(testSound.deviceIsNew, false));
    case 'nsrt':
      return answer(data, testSound.deviceFormat.sampleRate);
    case 'ovly':
      return answer(data, AudioChannelLayout{audioLayoutStereo, 0, 0});
    case 'sfmt': {
      AudioStreamBasicDescription format = testSound.deviceFormat;
      // With an element the question is about the mixed sound, and only the number of channels
      // differs; the sizes remain those of the device.
      if (element) format.channelsPerFrame = testSound.mixedChannels;
      return answer(data, format);
    }
    default:
      return noSuchProperty;
  }
}
// Finds the number to write down, which depends on the message: a byte, a float or a listener's
// notification. Messages without a number are written down with 0.
inline OSErr set(Context* context, OSType messageClass, OSType message, const void* data) {
  double value = 0;
  if (message == 'aecm') {
    value = *static_cast<const std::uint8_t*>(data);
  } else if (messageClass == 'aelc') {
    float level = 0;
    std::memcpy(&level, data, sizeof level);
    value = level;
  } else if (message == 'addl' || message == 'reml') {
    // Both messages store the listener under its notification; only the entry in calls tells
    // whether it was added or removed.
    AudioContextListener listener;
    std::memcpy(&listener, data, sizeof listener);
    testSound.listeners[listener.notification] = listener;
    value = listener.notification;
  } else if ((message == 'aess' || message == 'istr') && data) {
    std::memcpy(&testSound.insert, data, sizeof testSound.insert);
  } else if (message == 'cfmt') {
    std::memcpy(&testSound.format, data, sizeof testSound.format);
  }
  // A message with the id 0 goes down as 'rate': class 'aelc' with id 0 and 1.5 becomes {'rate',
  // 1.5}. It is written down even if the next line refuses it.
  note(context, message ? message : OSType{'rate'}, value);
  return context->parent ? testSound.messageError : OSErr{noErr};
}
// Takes the parameters out of the message by name. One that is missing leaves its variable at
// zero, so a message without flags counts as one that sets something.
inline OSErr dispatch(Context* context, ComponentMessage message, Word) {
  OSType messageClass = 0, id = 0;
  GetComponentMessageClassAndID(message, &messageClass, &id);
  const auto read = [message](OSType name, OSType type, auto* value) {
    GetNamedComponentMessageParameter(message, 0, name, type, sizeof *value, value, nullptr, nullptr, 0);
  };
  std::uint32_t flags = 0;
  void *data = nullptr, *element = nullptr;
  read(audioMessageFlags, 'ui32', &flags);
  read(audioMessageElement, 'opaq', &element);
  read(audioMessageData, 'opaq', &data);
  return ReplyComponentMessage(message, 0,
                               flags & getsAudioValue
                                   ? get(id, static_cast<AudioContextElement*>(element), data)
                                   : set(context, messageClass, id, data));
}

// receiveCall turns a component call into a call of the typed function. createChild and close come
// back through this table as well: AudioContextSetSupplier, for one, arrives at setParent.
inline const ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {AudioContextCreateChildContextSelector, receiveCall<createChild>},
    {AudioContextSetSupplierSelector, receiveCall<setParent>},
    {AudioContextInitializeSelector, accept},
    {AudioContextStartSelector, receiveCall<start>},
    {AudioContextStopSelector, receiveCall<stop>},
    {AudioContextTaskSelector, accept},
    {AudioContextProtectedResetSelector, receiveCall<reset>},
    {AudioContextDeferredStartSelector, receiveCall<deferredStart>},
    {AudioContextGetParentContextWithIndexSelector, receiveCall<getParent>},
    {AudioContextGetRootContextWithIndexSelector, receiveCall<getRoot>},
    {AudioContextRetainSelector, receiveCall<retain>},
    {AudioContextReleaseSelector, receiveCall<release>},
    {AudioContextAddProcessorSelector, receiveCall<addProcessors>},
    {AudioContextRemoveProcessorSelector, receiveCall<removeProcessors>},
    {AudioContextPrivateInitializeContextSelector, receiveCall<initialize>},
    {KMDispatchComponentMessageSelector, receiveCall<dispatch>},
};

}  // namespace test_sound

// From now on all new contexts are these.
inline void useTestSound() {
  // The struct is cleared on every call, but the component is registered once for the whole
  // process, since the static is set up only the first time.
  testSound = {};
  static const Component registered = [] {
    // Zero fields match anything, so the loop removes every audio context component until none is
    // found. One that stayed might be chosen instead of the one registered next.
    const ComponentDescription any{'acca', 0, 0, 0, 0};
    while (Component other = FindNextComponent(nullptr, &any)) UnregisterComponent(other);
    return RegisterComponent(
        {{'acca', 'chnl', 'vlmr', componentIsThreadSafe, 0}, 1, "Test", test_sound::operations, {}});
  }();
  EXPECT_NE(registered, nullptr);
}

// A movie's context on the default device; the caller releases it.
inline KMAudioContext newTestContext() {
  KMAudioContext context = nullptr;
  EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context), noErr);
  return context;
}
