// The tree of contexts, and their calls.
#include <algorithm>
#include <memory>
#include <utility>

#include "context.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/calls/standard.h"
#include "shared/whole_call.h"

namespace {

// While a child is opened: the context that it is to stand below.
thread_local AudioContext* opensChild = nullptr;

// An open call carries nothing but the instance, so createChild leaves the parent in `opensChild`.
// With one, the context joins the parent's tree and hangs its channel below the parent's; without
// one it is a root and starts a tree of its own.
OSErr open(Word, ComponentInstance instance) {
  auto context = std::make_unique<AudioContext>();
  context->self = instance;
  if (opensChild) {
    context->parent = opensChild->self;
    context->tree = opensChild->tree;
    context->channel.parent = &opensChild->channel;
  } else {
    context->tree = std::make_shared<SoundTree>();
  }
  context->tree->add(&context->channel);
  // The child holds its parent, so a parent cannot close while a child is left. close gives this
  // reference back.
  if (opensChild) ++opensChild->references;
  // From here the instance owns the context, until close takes it into a unique_ptr again.
  SetComponentInstanceStorage(instance, context.release());
  return noErr;
}

// The library's list of all contexts; NULL when it has not opened any.
IAudioContextManagerPrivate* manager(ComponentInstance context) {
  return GetComponentRefcon(context).to<IAudioContextManagerPrivate*>();
}

// Undoes open in an order that matters: the channel leaves the tree while it still exists, then
// the place among all contexts goes, and the parent is released last. The context may be NULL,
// when open did not get as far as storing one; then there is nothing to undo.
OSErr close(AudioContext* context, ComponentInstance) {
  // Frees the context on return only, so that its fields can be read down to the last step.
  const std::unique_ptr<AudioContext> owned(context);
  if (context) context->tree->remove(&context->channel);
  if (context && context->proxy) {
    // The first call only takes out what is below it.
    while (manager(context->self)->UnregisterContext(context->proxy) == noErr) {
    }
  }
  std::uint32_t left = 0;
  // This can be the parent's last reference; it then closes too and releases its own parent, and
  // so on up to the root.
  if (context && context->parent) AudioContextRelease(context->parent, &left);
  return noErr;
}

// One that is closing cannot be held any more.
OSErr retain(AudioContext* context, std::uint32_t* count) {
  // A plain increment could bring a count of 0 back to 1 while the context closes. A failed
  // exchange loads the present count into `references`, and the loop looks for 0 again before it
  // tries once more.
  std::uint32_t references = context->references;
  do {
    if (references == 0) return paramErr;
  } while (!context->references.compare_exchange_weak(references, references + 1));
  if (count) *count = references + 1;
  return noErr;
}

// The last reference closes the context.
OSErr release(AudioContext* context, std::uint32_t* count) {
  // The decrement gives the new count in one step, so just one caller sees 0 and closes. After
  // that the context is gone, which is why the result rests on the local `left`.
  const std::uint32_t left = --context->references;
  if (count) *count = left;
  return left == 0 ? CloseComponent(context->self) : OSErr{noErr};
}

OSErr createChild(AudioContext* context, const ComponentDescription* description, ComponentInstance* child) {
  const Component component = FindNextComponent(nullptr, description);
  // Set for the length of OpenComponent alone, which calls open on this same thread. If it stayed
  // set, the next root opened on the thread would become a child.
  opensChild = context;
  *child = component ? OpenComponent(component) : nullptr;
  opensChild = nullptr;
  if (!*child) return paramErr;
  // A context that the library has not entered has no place for its children to stand below, so
  // they are not entered either.
  if (!context->proxy) return noErr;
  const OSErr error = manager(context->self)->RegisterContext(*child, description, nullptr, context->proxy);
  // Contexts of others can do without a place among all.
  if (error == noErr || notImplemented(error)) return noErr;
  // Closing the child also gives back its reference to this context, and the caller is left with
  // NULL instead of an instance that is gone.
  CloseComponent(std::exchange(*child, nullptr));
  return error;
}

OSErr initializePrivately(AudioContext* context, Word, AudioContextProxy* proxy) {
  // From now on createChild enters each child below this proxy, and close takes the proxy out
  // again.
  context->proxy = proxy;
  return noErr;
}

OSErr getParentCount(AudioContext* context, std::uint32_t* count) {
  *count = context->parent ? 1 : 0;
  return noErr;
}

OSErr getParent(AudioContext* context, std::uint32_t index, ComponentInstance* parent) {
  *parent = index == 0 ? context->parent : nullptr;
  return *parent ? noErr : paramErr;
}

OSErr getRootCount(Word, std::uint32_t* count) {
  *count = 1;
  return noErr;
}

OSErr getRoot(AudioContext* context, std::uint32_t index, ComponentInstance* root) {
  // Only the root knows itself, so the question goes up one level at a time, through the parent's
  // component call. The root then answers for index 0 and refuses the others.
  if (context->parent) {
    return static_cast<OSErr>(AudioContextGetRootContextWithIndex(context->parent, index, root));
  }
  *root = index == 0 ? context->self : nullptr;
  return *root ? noErr : paramErr;
}

// Leaves out the identifier: two descriptions that differ in nothing else count as the same
// processor, and the second is refused.
bool isSame(const AudioProcessorDescription& a, const AudioProcessorDescription& b) {
  return a.type == b.type && a.subtype == b.subtype && a.flags == b.flags;
}

auto find(std::vector<AudioProcessorDescription>& all, const AudioProcessorDescription& wanted) {
  return std::find_if(all.begin(), all.end(), [&](const auto& each) { return isSame(each, wanted); });
}

// What this context does with sound.
bool canProcess(const AudioProcessorDescription& wanted) {
  constexpr AudioProcessorDescription known[] = {
      kAudioContextProcessorMute,         kAudioContextProcessorBalance,   kAudioContextProcessorVolume,
      kAudioContextProcessorInsertSubmix, kAudioContextProcessorVariSpeed, kAudioContextProcessorVariSpeedCP};
  // Of the type 'acio' every subtype will do; all others have to match one of the known ones.
  return wanted.type == 'acio' ||
         std::ranges::any_of(known, [&](const auto& each) { return isSame(each, wanted); });
}

void keepPitch(AudioContext* context, bool keepsPitch) {
  // addProcessors holds processorsMutex while this runs, so nothing inside the change may wait for
  // that mutex.
  dropError("the change itself cannot fail", context->tree->change([&] {
    context->channel.keepsPitch = keepsPitch;
    return noErr;
  }));
}

// Each can be there once: that is how a client learns that a context is set up already. Of the two that change the
// speed one takes the place of the other.
OSErr addProcessors(AudioContext* context, std::uint32_t count, const AudioProcessorDescription* added) {
  if (count > 0 && !added) return paramErr;
  const Lock lock(context->processorsMutex);
  auto& all = context->processors;
  // Looks at the whole list before anything changes, so a refusal for one leaves all as they were.
  for (std::uint32_t i = 0; i < count; ++i) {
    if (!canProcess(added[i]) || find(all, added[i]) != all.end()) return paramErr;
  }
  for (std::uint32_t i = 0; i < count; ++i) {
    if (added[i].type == kAudioContextProcessorVariSpeed.type) {
      // Both speed processors share the type. When VariSpeedCP is added while VariSpeed is there,
      // the old entry goes, the new one takes its place, and the channel keeps its pitch from then
      // on; the other way round it stops doing so.
      std::erase_if(all, [&](const auto& each) { return each.type == added[i].type; });
      keepPitch(context, isSame(added[i], kAudioContextProcessorVariSpeedCP));
    }
    all.push_back(added[i]);
    // The device belongs to the whole tree, so only the root passes its identifier on. In a child
    // the processor is merely listed.
    if (!context->parent && added[i].type == 'acio' && added[i].subtype == 'acdv')
      context->tree->useDevice(added[i].identifier);
  }
  return noErr;
}

// What was set goes with the processor: another movie may use the context next.
void resetSetting(AudioContext* context, OSType processor) {
  // Chosen by subtype, and back to what leaves the sound unchanged: not mute, balance 0, volume 1,
  // speed 1. Other subtypes have no setting here and change nothing.
  dropError("the change itself cannot fail", context->tree->change([&] {
    Channel& channel = context->channel;
    if (processor == 'acmu') channel.isMute = false;
    if (processor == 'acba') channel.balance = 0;
    if (processor == 'acvl') channel.volume = 1;
    if (processor == 'acvs' || processor == 'acvc') channel.speed = 1;
    return noErr;
  }));
}

OSErr removeProcessors(AudioContext* context, std::uint32_t count, const AudioProcessorDescription* removed) {
  if (count > 0 && !removed) return paramErr;
  const Lock lock(context->processorsMutex);
  // Works through the list in order: when an entry is not found, those before it are already
  // removed and their settings reset.
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto found = find(context->processors, removed[i]);
    if (found == context->processors.end()) return paramErr;
    context->processors.erase(found);
    resetSetting(context, removed[i].subtype);
  }
  return noErr;
}

OSErr getProcessorCount(AudioContext* context, std::uint32_t* count) {
  const Lock lock(context->processorsMutex);
  *count = static_cast<std::uint32_t>(context->processors.size());
  return noErr;
}

OSErr task(AudioContext* context) {
  // The work is that of the tree, so it makes no difference which of its contexts is called.
  context->tree->task();
  return noErr;
}

// For what needs no preparation here.
ComponentResult accept(ComponentCallBlock*, Word) { return noErr; }

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {AudioContextCreateChildContextSelector, receiveWhole<createChild>},
    {AudioContextInitializeSelector, accept},
    {AudioContextUninitializeSelector, accept},
    {AudioContextStartSelector, receiveCall<startContext>},
    {AudioContextStopSelector, receiveCall<stopContext>},
    {AudioContextResetSelector, receiveCall<resetTo>},
    {AudioContextTaskSelector, receiveCall<task>},
    {AudioContextFinishStoppingSelector, accept},
    {AudioContextProtectedResetSelector, receiveCall<resetTo>},
    {AudioContextDeferredStartSelector, receiveCall<startAt>},
    {AudioContextGetParentContextCountSelector, receiveWhole<getParentCount>},
    {AudioContextGetParentContextWithIndexSelector, receiveWhole<getParent>},
    {AudioContextGetRootContextCountSelector, receiveWhole<getRootCount>},
    {AudioContextGetRootContextWithIndexSelector, receiveWhole<getRoot>},
    {AudioContextRetainSelector, receiveCall<retain>},
    {AudioContextReleaseSelector, receiveCall<release>},
    {AudioContextAddProcessorSelector, receiveCall<addProcessors>},
    {AudioContextRemoveProcessorSelector, receiveCall<removeProcessors>},
    {AudioContextGetProcessorCountSelector, receiveWhole<getProcessorCount>},
    {AudioContextPrivateInitializeContextSelector, receiveCall<initializePrivately>},
    {AudioContextPrivateUninitializeContextSelector, accept},
    {KMDispatchComponentMessageSelector, receiveCall<answerMessage>},
};

const ComponentRegistration registrations[] = {
    {{'acca', 'chnl', 'vlmr', componentIsThreadSafe, 0}, 1, "Audio Context", operations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
