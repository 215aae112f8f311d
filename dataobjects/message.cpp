// Component messages: making them, and their parameters. Reading is in message_reading.cpp.
#include "dataobjects/message.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "dataobjects/coercion/sources.h"
#include "foundation/atoms.h"
#include "host/clock.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"

namespace {

constexpr std::uint32_t creatorFlags = 0x3FFFFFFF;
constexpr std::uint32_t kindOfParameter = requestParameter | replyParameter;

// What clients hold. The record's address is masked, so that nobody comes to rely on what lies behind it.
struct PublicMessage : MRObject {
  std::uintptr_t masked;
};

// Odd, so that a masked address is never 0.
std::uintptr_t seed() {
  static const std::uintptr_t value = (TickCount() ^ 'mesg') | 1;
  return value;
}

template <typename T>
T* allocate(MRAllocatorRef allocator, std::size_t size) {
  return static_cast<T*>(MRAllocatorAllocate(allocator, static_cast<Size>(size), 0));
}

// --- Values that are references

bool isReference(OSType type, std::uint32_t flags) {
  return !(flags & parameterByPointer) && ((flags & coreObjectParameter) || isHandleType(type));
}

void letGo(OSType type, std::uint32_t flags, Word reference) {
  if (flags & ownedParameter) letGoOfReference(type, flags & coreObjectParameter, reference);
}

// The message's own hold on a reference, or its own copy of a handle.
OSErr takeOver(OSType type, std::uint32_t* flags, Word* reference) {
  if (!isReference(type, *flags) || *reference == Word()) return noErr;
  if (*flags & coreObjectParameter) {
    MRRetain(reference->to<const void*>());
  } else {
    Handle handle = reference->to<Handle>();
    if (const OSErr error = QRMemHandToHand(&handle); error != noErr) return error;
    *reference = handle;
  }
  *flags |= ownedParameter;
  return noErr;
}

// --- Parameters

std::uint32_t areaSize(std::uint32_t size, std::uint32_t flags) {
  return flags & parameterByPointer ? sizeof(Word) : std::max<std::uint32_t>(size, sizeof(Word));
}

MessageSlot* findSlot(const ThingMessagePriv& message, OSType name) {
  for (std::uint32_t i = 0; i < message.slotCount; ++i) {
    if (message.slots[i].parameter && message.slots[i].name == name) return &message.slots[i];
  }
  return nullptr;
}

// Out of the message. Its value is let go of when that is in order again: clients hear of the end of their own objects,
// and may change the message.
ThingMessageParam* takeOut(ThingMessagePriv* message, MessageSlot* slot) {
  --message->parameterCount;
  return std::exchange(*slot, {}).parameter;
}

void PayloadDisposeParameter(const ThingMessagePriv& message, ThingMessageParam* parameter) {
  Word reference;
  if (parameter->flags & ownedParameter && !parameter->isByPointer()) {
    std::memcpy(static_cast<void*>(&reference), parameter->area(), sizeof reference);
  }
  const OSType type = parameter->type;
  const std::uint32_t flags = parameter->flags;
  MRAllocatorDeallocate(message.allocator, parameter);
  letGo(type, flags, reference);
}

// Protected parameters too: this is for replies, resets and the end.
void PayloadDisposeParametersWithFlags(ThingMessagePriv* message, std::uint32_t flags, std::uint32_t mask) {
  for (std::uint32_t i = 0; i < message->slotCount; ++i) {
    MessageSlot& slot = message->slots[i];
    if (slot.parameter && (slot.parameter->flags & mask) == flags)
      PayloadDisposeParameter(*message, takeOut(message, &slot));
  }
}

bool addSlots(ThingMessagePriv* message, std::uint32_t count) {
  const std::uint32_t total = message->slotCount + count;
  auto* slots = allocate<MessageSlot>(message->allocator, total * sizeof(MessageSlot));
  if (!slots) return false;
  std::copy(message->slots, message->slots + message->slotCount, slots);
  std::fill(slots + message->slotCount, slots + total, MessageSlot{});
  if (message->slots) MRAllocatorDeallocate(message->allocator, message->slots);
  message->slots = slots;
  message->slotCount = total;
  return true;
}

MessageSlot* freeSlot(ThingMessagePriv* message) {
  constexpr std::uint32_t step = 4;
  if (message->parameterCount == message->slotCount && !addSlots(message, step)) return nullptr;
  return std::find_if(message->slots, message->slots + message->slotCount,
                      [](const MessageSlot& slot) { return !slot.parameter; });
}

void store(ThingMessageParam* parameter, OSType type, std::uint32_t size, const void* bytes,
           std::uint32_t flags) {
  const std::uint32_t area = areaSize(size, flags);
  if (flags & parameterByPointer) {
    std::memcpy(parameter->area(), &bytes, sizeof bytes);
  } else {
    if (size > 0) std::memcpy(parameter->area(), bytes, size);
    std::memset(parameter->area() + size, 0, area - size);
  }
  parameter->type = type;
  parameter->size = size;
  parameter->flags = flags | storedParameter;
}

// A value that takes up to 63 bytes less than the old one keeps its place and its record.
bool fitsInPlace(const ThingMessageParam& old, std::uint32_t size, std::uint32_t flags) {
  constexpr std::uint32_t mostSpare = 63;
  const std::uint32_t room = areaSize(old.size, old.flags);
  const std::uint32_t need = flags & parameterByPointer ? sizeof(Word) : size;
  return need <= room && room - need <= mostSpare;
}

OSErr setParameter(ThingMessagePriv* message, OSType name, OSType type, std::uint32_t size, const void* value,
                   std::uint32_t flags) {
  if (!(flags & kindOfParameter)) flags |= requestParameter;
  if (size > 0 && !value) return paramErr;
  Word reference;
  if (isReference(type, flags)) {
    if (size != sizeof reference) return paramErr;
    std::memcpy(static_cast<void*>(&reference), value, sizeof reference);
    value = &reference;
  }
  MessageSlot* slot = findSlot(*message, name);
  const bool staysInPlace = slot && fitsInPlace(*slot->parameter, size, flags);
  if (slot && !staysInPlace && slot->parameter->flags & protectedParameter) return propertyIsReadOnly;

  // The new value exists before the old one goes.
  if (const OSErr error = takeOver(type, &flags, &reference); error != noErr) return error;
  auto* parameter =
      allocate<ThingMessageParam>(message->allocator, sizeof(ThingMessageParam) + areaSize(size, flags));
  if (parameter && !slot) slot = freeSlot(message);
  if (!parameter || !slot) {
    if (parameter) MRAllocatorDeallocate(message->allocator, parameter);
    letGo(type, flags, reference);
    return memFullErr;
  }
  store(parameter, type, size, value, flags);
  ThingMessageParam* const old = slot->parameter ? takeOut(message, slot) : nullptr;
  if (old && !staysInPlace) slot = freeSlot(message);
  *slot = {name, parameter};
  ++message->parameterCount;
  if (old) PayloadDisposeParameter(*message, old);
  return noErr;
}

OSErr setParameters(ThingMessagePriv* message, const ComponentMsgParam* parameters, std::int32_t count) {
  for (std::int32_t i = 0; parameters && i < count; ++i) {
    const ComponentMsgParam& p = parameters[i];
    if (const OSErr error = setParameter(message, p.name, p.type, p.size, p.value, p.flags); error != noErr) {
      return error;
    }
  }
  return noErr;
}

// --- The object

void dispose(ThingMessagePriv* message) {
  PayloadDisposeParametersWithFlags(message, 0, 0);
  MRAllocatorRef allocator = message->allocator;
  if (message->slots) MRAllocatorDeallocate(allocator, message->slots);
  *message = {};  // so that a stale reference is recognised
  MRAllocatorDeallocate(allocator, message);
  MRRelease(allocator);
}

void PublicMessageFinalize(void* object) {
  const std::uintptr_t masked =
      std::exchange(static_cast<PublicMessage*>(object)->masked, 0u);  // it is no message any more
  if (masked) dispose(reinterpret_cast<ThingMessagePriv*>(masked ^ seed()));
}

MRTypeID messageType() {
  static const MRRuntimeClass description{.name = "ComponentMessage",
                                          .init = nullptr,
                                          .copy = nullptr,
                                          .finalize = PublicMessageFinalize,
                                          .equal = nullptr,
                                          .hash = nullptr,
                                          .copyFormattingDescription = nullptr,
                                          .copyDebugDescription = nullptr};
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

ThingMessagePriv* newRecord(MRAllocatorRef allocator, std::uint32_t slotCount) {
  auto* memory = allocate<ThingMessagePriv>(allocator, sizeof(ThingMessagePriv));
  if (!memory) return nullptr;
  auto* message = new (memory) ThingMessagePriv;
  message->self = message;
  message->allocator = MRRetain(allocator);
  if (addSlots(message, slotCount)) return message;
  dispose(message);
  return nullptr;
}

// The message stays until that is done, also when a client releases it who hears that a value goes.
template <typename Change>
OSErr changeMessage(ComponentMessage reference, Change change) {
  ThingMessagePriv* const message = messageRecord(reference);
  if (!message) return paramErr;
  const auto held = Owned<ComponentMessage>::retained(reference);
  return change(message);
}

}  // namespace

ThingMessagePriv* messageRecord(ComponentMessage reference) {
  if (MRGetTypeID(reference) != messageType()) return nullptr;
  const auto* message = reinterpret_cast<const PublicMessage*>(reference);
  if (!message->masked) return nullptr;
  auto* record = reinterpret_cast<ThingMessagePriv*>(message->masked ^ seed());
  return record && record->self == Word(record) ? record : nullptr;
}

void letGoOfReference(OSType type, bool isCoreObject, Word reference) {
  if (reference == Word()) return;
  if (isCoreObject) {
    MRRelease(reference.to<MRTypeRef>());
  } else if (type == 'kmat') {
    KMDisposeAtomContainer_priv(reference.to<KMAtomContainer>());
  } else if (isHandleType(type)) {
    QRMemDisposeHandle(reference.to<Handle>());
  }
}

ThingMessageParam* findParameter(const ThingMessagePriv& message, OSType name) {
  const MessageSlot* slot = findSlot(message, name);
  return slot ? slot->parameter : nullptr;
}

ThingMessageParam* parameterAt(const ThingMessagePriv& message, std::uint32_t index, OSType* name) {
  for (std::uint32_t i = 0; i < message.slotCount; ++i) {
    const MessageSlot& slot = message.slots[i];
    if (!slot.parameter || index-- > 0) continue;
    if (name) *name = slot.name;
    return slot.parameter;
  }
  return nullptr;
}

OSErr replyToMessage(ThingMessagePriv* message, std::int32_t status) {
  if (message->isReplied) return messageRepliedBefore;
  PayloadDisposeParametersWithFlags(message, requestParameter, kindOfParameter);
  message->status = status;
  message->isReplied = true;
  return noErr;
}

OSErr CreateComponentMessage(ComponentMessage* result, Word, MRAllocatorRef allocator, OSType messageClass,
                             OSType id, const ComponentMsgParam* parameters, std::int32_t parameterCount,
                             std::uint32_t flags) {
  if (!result) return paramErr;
  *result = nullptr;
  if (!allocator) allocator = MRAllocatorGetDefault();
  // One more for the answer of a property request, and two to spare, in pairs.
  std::uint32_t expected =
      static_cast<std::uint32_t>(std::max(parameterCount, 0)) + (messageClass == 'prop' ? 1 : 0);
  if (!parameters) expected = 0;
  Owned<const PublicMessage*> object(createInstance<PublicMessage>(allocator, messageType()));
  ThingMessagePriv* message = object ? newRecord(allocator, (expected + 3) / 2 * 2) : nullptr;
  if (!message) return memFullErr;
  message->messageClass = messageClass;
  message->id = id;
  message->flags = flags & creatorFlags;
  if (const OSErr error = setParameters(message, parameters, parameterCount); error != noErr) {
    dispose(message);
    return error;
  }
  auto* made = const_cast<PublicMessage*>(object.give());
  made->masked = reinterpret_cast<std::uintptr_t>(message) ^ seed();
  *result = reinterpret_cast<ComponentMessage>(made);
  return noErr;
}

OSErr ResetComponentMessage(ComponentMessage reference, Word, OSType messageClass, OSType id,
                            const ComponentMsgParam* parameters, std::int32_t parameterCount,
                            std::uint32_t flags) {
  return changeMessage(reference, [&](ThingMessagePriv* message) {
    PayloadDisposeParametersWithFlags(message, 0, 0);
    message->messageClass = messageClass;
    message->id = id;
    message->flags = flags & creatorFlags;
    message->status = 0;
    message->time = 0;
    message->isReplied = false;
    return setParameters(message, parameters, parameterCount);
  });
}

OSErr SetNamedComponentMessageParameter(ComponentMessage reference, Word, OSType name, OSType type,
                                        std::uint32_t size, const void* value, std::uint32_t flags) {
  return changeMessage(reference, [&](ThingMessagePriv* message) {
    return setParameter(message, name, type, size, value, flags);
  });
}

OSErr SetNamedComponentMessageParameters(ComponentMessage reference, Word,
                                         const ComponentMsgParam* parameters, std::int32_t parameterCount) {
  return changeMessage(reference, [&](ThingMessagePriv* message) {
    return setParameters(message, parameters, parameterCount);
  });
}

namespace {
OSErr deleteParameter(ThingMessagePriv* message, ThingMessageParam* parameter) {
  if (!parameter) return noSuchParameter;
  if (parameter->flags & protectedParameter) return propertyIsReadOnly;
  MessageSlot* const slot =
      std::find_if(message->slots, message->slots + message->slotCount,
                   [&](const MessageSlot& each) { return each.parameter == parameter; });
  PayloadDisposeParameter(*message, takeOut(message, slot));
  return noErr;
}
}  // namespace

OSErr DeleteNamedComponentMessageParameter(ComponentMessage reference, Word, OSType name) {
  return changeMessage(reference, [&](ThingMessagePriv* message) {
    return deleteParameter(message, findParameter(*message, name));
  });
}

OSErr DeleteIndexedComponentMessageParameter(ComponentMessage reference, Word, std::uint32_t index) {
  return changeMessage(reference, [&](ThingMessagePriv* message) {
    return deleteParameter(message, parameterAt(*message, index, nullptr));
  });
}

OSErr ReplyComponentMessage(ComponentMessage reference, Word, std::int32_t status) {
  return changeMessage(reference, [&](ThingMessagePriv* message) { return replyToMessage(message, status); });
}
