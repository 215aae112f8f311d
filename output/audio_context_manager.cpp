/*
 * Keeps the tree of audio contexts and lets those who ask for the same output device share one
 * context. createContext first looks for a registered context with that device and takes a hold on
 * it; otherwise it opens a component, registers it as a root and adds the device. Registration
 * hands the component a proxy, its place in the tree, and Invoke starts from such a proxy to call
 * a procedure on the context or its relatives. One mutex guards the list and the links, and it is
 * not held while those procedures run.
 */
#include "output/audio_context_manager.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/audio_context.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"

// Owned by contexts_; the pointers to parent and children are only borrowed. Registering takes no
// hold on the instance, so a place in the list does not keep a context alive.
struct AudioContextProxy {
  ComponentInstance instance;
  AudioContextProxy* parent;                 // NULL at the root
  std::vector<AudioContextProxy*> children;  // the last one entered comes first
  AudioProcessorDescription processor;
  Owned<MRStringRef> device;  // keeps the processor's identifier
};

namespace {

constexpr OSErr noSuchComponent = -1;

// An exact match of all five fields: a 0 is no wildcard here.
bool isSame(const ComponentDescription& a, const ComponentDescription& b) {
  return a.type == b.type && a.subtype == b.subtype && a.manufacturer == b.manufacturer &&
         a.flags == b.flags && a.flagsMask == b.flagsMask;
}

// What belongs to a context is closed with its last hold.
void giveUp(ComponentInstance* context) {
  CloseComponent(*context);
  *context = nullptr;
}

}  // namespace

// Only here it is known what the contexts are.
AudioContextManager::AudioContextManager() = default;
AudioContextManager::~AudioContextManager() = default;

AudioContextManager& AudioContextManager::instance() {
  // Never deleted, so it is still there for contexts that go while the program's static objects
  // are being destroyed.
  static auto* const manager = new AudioContextManager;
  return *manager;
}

// Compares addresses and does not look into the context, so a proxy that is already gone can be
// asked about; NULL is never known. Callers hold the mutex.
bool AudioContextManager::isKnown(const AudioContextProxy* context) const {
  return std::any_of(contexts_.begin(), contexts_.end(),
                     [context](const auto& each) { return each.get() == context; });
}

OSErr AudioContextManager::RegisterContext(ComponentInstance context, const ComponentDescription* description,
                                           const AudioProcessorDescription* processor,
                                           AudioContextProxy* parent) {
  if (!context || !description) return paramErr;
  const Lock lock(mutex_);
  if (parent && !isKnown(parent)) return paramErr;
  const AudioProcessorDescription wanted = processor ? *processor : kAudioContextProcessorNone;
  AudioContextProxy* proxy = nullptr;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    mutex_.isHeld();
    contexts_.push_back(std::make_unique<AudioContextProxy>(
        AudioContextProxy{context, parent, {}, wanted, Owned<MRStringRef>::retained(wanted.identifier)}));
    // From here on there is something to undo. If push_back throws, proxy is still NULL and the
    // cleanup below is skipped.
    proxy = contexts_.back().get();
    if (parent) parent->children.insert(parent->children.begin(), proxy);
    return static_cast<OSErr>(AudioContextPrivateInitializeContext(context, description, proxy));
  });
  // One that does not know of its place would never take itself out.
  if (error != noErr && proxy) dropError("the first error is the answer", UnregisterContext(proxy));
  return error;
}

OSErr AudioContextManager::UnregisterContext(AudioContextProxy* context) {
  // Taken again by the same thread when this method calls itself or RegisterContext calls it, so
  // the mutex has to be recursive.
  const Lock lock(mutex_);
  if (!isKnown(context)) return paramErr;
  if (!context->children.empty()) {
    while (!context->children.empty()) {
      const OSErr error = UnregisterContext(context->children.front());
      if (error != noErr) return error;
    }
    return noErr;
  }
  // The parent's link goes first: the next line destroys the proxy, and its parent could not be
  // read afterwards.
  if (context->parent) std::erase(context->parent->children, context);
  std::erase_if(contexts_, [context](const auto& each) { return each.get() == context; });
  return noErr;
}

OSErr AudioContextManager::Invoke(AudioContextProxy* context, Procedure procedure, std::uint32_t target,
                                  void* a, void* b) {
  constexpr std::uint32_t checksAgain = 0x40;
  // Filled under the lock and used after it is released, so a procedure may register or unregister
  // contexts, or wait for another thread that needs the manager.
  std::vector<ComponentInstance> targets;
  {
    const Lock lock(mutex_);
    if (!isKnown(context)) return paramErr;
    // The first bit that matches wins: itself, then parent, then root. A target with none of them
    // means the children, the latest first.
    if (target & itself) {
      targets.push_back(context->instance);
    } else if (target & IAudioContextManagerPrivate::parent) {
      // A root has no parent, so nothing is called and the answer is noErr.
      if (context->parent) targets.push_back(context->parent->instance);
    } else if (target & root) {
      const AudioContextProxy* top = context;
      while (top->parent) top = top->parent;
      targets.push_back(top->instance);
    } else {
      for (const AudioContextProxy* child : context->children) targets.push_back(child->instance);
    }
  }
  for (ComponentInstance each : targets) {
    const OSErr error = procedure(each, a, b);
    // The first error ends the round: if the second of three children fails, the third is not
    // called.
    if (error != noErr) return error;
  }
  if (!(target & checksAgain)) return noErr;
  const Lock lock(mutex_);
  // A procedure may have unregistered the context. Whoever set the bit learns of it by paramErr.
  return isKnown(context) ? noErr : paramErr;
}

// Held from one call to the next.
OSErr AudioContextManager::ManagerEnterCriticalSection() WITHOUT_THREAD_RULES {
  mutex_.lock();
  return noErr;
}
// Must come from the thread that entered, once for each time it entered.
OSErr AudioContextManager::ManagerLeaveCriticalSection() WITHOUT_THREAD_RULES {
  mutex_.unlock();
  return noErr;
}

bool EqualProcessorDescription(const AudioProcessorDescription* a, const AudioProcessorDescription* b) {
  if (!a || !b || a->type != b->type || a->subtype != b->subtype || a->manufacturer != b->manufacturer ||
      a->flags != b->flags || a->flagsMask != b->flagsMask || a->identifierKind != b->identifierKind) {
    return false;
  }
  // Two 'huid' descriptions with equal text in different string objects are equal by the
  // comparison below. Other kinds, apart from 'duid', need the very same string object, or NULL in
  // both.
  if (a->identifier == b->identifier || a->identifierKind == 'duid') return true;
  return a->identifier && b->identifier && a->identifierKind == 'huid' &&
         MRStringCompare(a->identifier, b->identifier, 0) == 0;
}

// NULL when nobody has the device yet, or its context is just closing.
ComponentInstance AudioContextManager::retainShared(const AudioProcessorDescription& device) {
  const Lock lock(mutex_);
  for (const auto& each : contexts_) {
    // The hold is taken under the lock, so the context cannot leave the list between being found
    // and being held. If holding fails, the search goes on.
    if (EqualProcessorDescription(&each->processor, &device) && holdAudioContext(each->instance) == noErr) {
      return each->instance;
    }
  }
  return nullptr;
}

OSErr AudioContextManager::openContext(const AudioProcessorDescription& device, ComponentInstance* context) {
  const Component component = FindNextComponent(nullptr, &kAudioContextChannel);
  if (!component) return noSuchComponent;
  // Set before opening, so the manager can be found as soon as the instance exists. A refcon has
  // no type, so the cast fixes which interface pointer is stored.
  SetComponentRefcon(component, static_cast<IAudioContextManagerPrivate*>(this));
  const OSErr error = OpenAComponent(component, context);
  if (error != noErr) return error;
  // If this fails, the opened instance stays in *context, and createContext closes it.
  return RegisterContext(*context, &kAudioContextChannel, &device, nullptr);
}

OSErr AudioContextManager::createContext(const ComponentDescription* description,
                                         const AudioProcessorDescription* device,
                                         ComponentInstance* context) {
  *context = nullptr;
  if (!description || !isSame(*description, kAudioContextChannel)) return paramErr;
  const bool hasDevice = device && !EqualProcessorDescription(device, &kAudioContextProcessorNone);
  if (hasDevice) *context = retainShared(*device);
  // A shared context already has its device. Without a device nothing is looked up, and each call
  // makes a new context.
  if (*context) return noErr;
  OSErr error = openContext(hasDevice ? *device : kAudioContextProcessorNone, context);
  if (error == noErr && hasDevice) error = static_cast<OSErr>(AudioContextAddProcessor(*context, 1, device));
  // NULL here means that nothing was opened, so there is nothing to close.
  if (error != noErr && *context) giveUp(context);
  return error;
}
