// The tree of contexts, and their calls.
#include <algorithm>
#include <memory>

#include "context.h"
#include "host/errors.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/calls/standard.h"

namespace {

// While a child is opened: the context that it is to stand below.
thread_local AudioContext* opensChild = nullptr;

OSErr open(Word, ComponentInstance instance) {
  auto context = std::make_unique<AudioContext>();
  context->self = instance;
  if (opensChild) {
    ++opensChild->references;
    context->parent = opensChild->self;
  }
  SetComponentInstanceStorage(instance, context.release());
  return noErr;
}

OSErr close(AudioContext* context, ComponentInstance) {
  const std::unique_ptr<AudioContext> owned(context);
  if (context && context->parent) AudioContextRelease(context->parent, nullptr);
  return noErr;
}

OSErr retain(AudioContext* context, std::uint32_t* count) {
  ++context->references;
  if (count) *count = context->references;
  return noErr;
}

// The last reference closes the context.
OSErr release(AudioContext* context, std::uint32_t* count) {
  const std::uint32_t left = --context->references;
  if (count) *count = left;
  return left == 0 ? CloseComponent(context->self) : OSErr{noErr};
}

OSErr createChild(AudioContext* context, const ComponentDescription* description, ComponentInstance* child) {
  const Component component = FindNextComponent(nullptr, description);
  opensChild = context;
  *child = component ? OpenComponent(component) : nullptr;
  opensChild = nullptr;
  return *child ? noErr : paramErr;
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
  if (context->parent) {
    return static_cast<OSErr>(AudioContextGetRootContextWithIndex(context->parent, index, root));
  }
  *root = index == 0 ? context->self : nullptr;
  return *root ? noErr : paramErr;
}

bool isSame(const AudioProcessorDescription& a, const AudioProcessorDescription& b) {
  return a.type == b.type && a.subtype == b.subtype && a.flags == b.flags;
}

auto find(std::vector<AudioProcessorDescription>& all, const AudioProcessorDescription& wanted) {
  return std::find_if(all.begin(), all.end(), [&](const auto& each) { return isSame(each, wanted); });
}

// Each can be there once: that is how a client learns that a context is set up already.
OSErr addProcessors(AudioContext* context, std::uint32_t count, const AudioProcessorDescription* added) {
  for (std::uint32_t i = 0; i < count; ++i) {
    if (find(context->processors, added[i]) != context->processors.end()) return paramErr;
  }
  context->processors.insert(context->processors.end(), added, added + count);
  return noErr;
}

OSErr removeProcessors(AudioContext* context, std::uint32_t count, const AudioProcessorDescription* removed) {
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto found = find(context->processors, removed[i]);
    if (found == context->processors.end()) return paramErr;
    context->processors.erase(found);
  }
  return noErr;
}

OSErr getProcessorCount(AudioContext* context, std::uint32_t* count) {
  *count = static_cast<std::uint32_t>(context->processors.size());
  return noErr;
}

// Silence has no beginning and no end.
ComponentResult accept(ComponentCallBlock*, Word) { return noErr; }

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {AudioContextCreateChildContextSelector, receiveCall<createChild>},
    {AudioContextInitializeSelector, accept},
    {AudioContextUninitializeSelector, accept},
    {AudioContextStartSelector, accept},
    {AudioContextStopSelector, accept},
    {AudioContextResetSelector, accept},
    {AudioContextTaskSelector, accept},
    {AudioContextFinishStoppingSelector, accept},
    {AudioContextProtectedResetSelector, accept},
    {AudioContextDeferredStartSelector, accept},
    {AudioContextGetParentContextCountSelector, receiveCall<getParentCount>},
    {AudioContextGetParentContextWithIndexSelector, receiveCall<getParent>},
    {AudioContextGetRootContextCountSelector, receiveCall<getRootCount>},
    {AudioContextGetRootContextWithIndexSelector, receiveCall<getRoot>},
    {AudioContextRetainSelector, receiveCall<retain>},
    {AudioContextReleaseSelector, receiveCall<release>},
    {AudioContextAddProcessorSelector, receiveCall<addProcessors>},
    {AudioContextRemoveProcessorSelector, receiveCall<removeProcessors>},
    {AudioContextGetProcessorCountSelector, receiveCall<getProcessorCount>},
    {AudioContextPrivateInitializeContextSelector, accept},
    {AudioContextPrivateUninitializeContextSelector, accept},
    {KMDispatchComponentMessageSelector, receiveCall<answerMessage>},
};

const ComponentRegistration registrations[] = {
    {{'acca', 'chnl', 'vlmr', componentIsThreadSafe, 0}, 1, "Silent Audio Context", operations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
