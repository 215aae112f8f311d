// Sending messages to components, and reading and setting their properties in any type.
#include <algorithm>
#include <memory>
#include <new>

#include "dataobjects/coercion/sources.h"
#include "dataobjects/message.h"
#include "host/clock.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/properties.h"

namespace {

// Values of this flag are not read on behalf of a message.
constexpr std::uint32_t onlyReadDirectly = 0x80;

// The two codes cross in the message as one 'pspc' parameter of sizeof name bytes, so
// sendPropertyRequest and answerThroughProperties depend on the same layout.
struct PropertyName {
  OSType propertyClass, property;
};

// What the component says of a property before its value is touched. With flags left at zero it
// can be neither read nor written.
struct PropertyInfo {
  OSType type = 0;
  std::uint32_t size = 0, flags = 0;
};

// Answers a 'get ' by reading the value in the property's own type and putting it into the message
// as 'rslt'. No conversion happens here: whoever reads 'rslt' asks for the type it wants.
std::int32_t getPropertyFor(ComponentMessage message, ComponentInstance instance, const PropertyName& name,
                            PropertyInfo info) {
  if (!(info.flags & propertyIsReadable) || info.flags & onlyReadDirectly) return noSuchProperty;
  // Cleared, and with room for a reference, so that there is one to look at whatever was delivered.
  const std::unique_ptr<char[]> value(
      new (std::nothrow) char[std::max<std::size_t>(info.size, sizeof(Word))]());
  if (!value) return memFullErr;
  // Goes in as the room and comes back as what the component delivered. The smaller of the two is
  // used below, so that a component that announced 8 bytes and then reports 12 does not make the
  // message read past the 8.
  std::uint32_t size = info.size;
  auto result = static_cast<std::int32_t>(
      KMGetComponentProperty(instance, name.propertyClass, name.property, info.size, value.get(), &size));
  if (result == noErr) {
    std::uint32_t flags = replyParameter;
    if (info.flags & propertyIsObject) flags |= coreObjectParameter;
    result = SetNamedComponentMessageParameter(message, 0, 'rslt', info.type, std::min(size, info.size),
                                               value.get(), flags);
  }
  // Outside the check of the result, because a retained reference has to be let go of even when
  // the message did not accept it. The message took its own hold through coreObjectParameter, so
  // an answer that went in outlives this.
  if (info.flags & propertyIsRetained)
    letGoOfReference(info.type, info.flags & propertyIsObject, readValue<void*>(value.get()));
  return result;
}

// Answers a 'set ' by reading 'data' in the property's own type, whatever type the sender used,
// and passing those bytes to the component.
std::int32_t setPropertyFor(ComponentMessage message, ComponentInstance instance, const PropertyName& name,
                            const PropertyInfo& info) {
  if (!(info.flags & propertyIsWritable)) return propertyIsReadOnly;
  // How long a text becomes in another type is not known beforehand.
  constexpr std::uint32_t usualRoom = 512, mostRoom = 1 << 24;
  // Room grows from 512 to 2048, 8192 and so on. A text that needs 600 bytes fails once and fits
  // the second time. The last try has 1 << 25 bytes, since 1 << 23 is still below mostRoom; if
  // that is too small as well, the error goes back to the sender.
  for (std::uint32_t room = usualRoom;; room *= 4) {
    const std::unique_ptr<char[]> value(new (std::nothrow) char[room]());
    if (!value) return memFullErr;
    std::uint32_t size = 0;
    const OSErr error = GetNamedComponentMessageParameter(message, 0, 'data', info.type, room, value.get(),
                                                          nullptr, &size, 0);
    if (error == bufferTooSmall && room < mostRoom) continue;
    if (error != noErr) return error;
    const auto result = static_cast<std::int32_t>(
        KMSetComponentProperty(instance, name.propertyClass, name.property, size, value.get()));
    // Done whether or not the component took the value: the hold that came with reading belongs to
    // this function, and a component that keeps the object needs its own.
    letGoOfReadParameter(message, 'data', info.type, value.get());
    return result;
  }
}

// For components that know properties but no messages.
std::int32_t answerThroughProperties(ComponentMessage message, ThingMessagePriv* record,
                                     ComponentInstance instance) {
  PropertyName name{};
  // The name comes first: without it there is no property to ask about, and the sender gets the
  // error of this read.
  const OSErr error =
      GetNamedComponentMessageParameter(message, 0, 'pspc', 'pspc', sizeof name, &name, nullptr, nullptr, 0);
  if (error != noErr) return error;
  if (record->id != 'get ' && record->id != 'set ') return paramErr;
  PropertyInfo info;
  // The message does not say what type or size the property has, so the component is asked. Both
  // directions check their access flag in this answer.
  auto result = static_cast<std::int32_t>(KMGetComponentPropertyInfo(
      instance, name.propertyClass, name.property, &info.type, &info.size, &info.flags));
  if (result == noErr) {
    result = record->id == 'get ' ? getPropertyFor(message, instance, name, info)
                                  : setPropertyFor(message, instance, name, info);
  }
  // Only success is entered as a reply. A failure goes straight back as the result of sending.
  return result == noErr ? replyToMessage(record, noErr) : result;
}

// A request for one property; `data` is what a set carries.
std::int32_t sendPropertyRequest(ComponentInstance instance, Word context, OSType id,
                                 const PropertyName& name, const ComponentMsgParam* data,
                                 ComponentMessage* message) {
  // There are two elements in either case, and the count passed below decides: a set sends both, a
  // get only the name, leaving the empty second one out.
  const ComponentMsgParam parameters[] = {{'pspc', 'pspc', sizeof name, parameterByPointer, &name},
                                          data ? *data : ComponentMsgParam{}};
  const OSErr error =
      CreateComponentMessage(message, context, nullptr, 'prop', id, parameters, data ? 2 : 1, 0);
  return error != noErr ? error : SendComponentMessage(instance, *message, context, nullptr, 0);
}

}  // namespace

// True when reading handed out the very reference that the message carries, without a hold for the
// reader. Such a reader must retain the value to keep it and must not release it; getParameter and
// letGoOfReadParameter rely on this from opposite sides.
bool isReadParameterPassedOn(ComponentMessage message, OSType name, OSType type) {
  const ThingMessageParam* parameter = findParameter(*messageRecord(message), name);
  return parameter && parameter->type == type && !parameter->isCoreObject() && !parameter->isOwnedHandle();
}

void letGoOfReadParameter(ComponentMessage message, OSType name, OSType type, const void* value) {
  if (isReadParameterPassedOn(message, name, type)) return;
  const ThingMessageParam* parameter = findParameter(*messageRecord(message), name);
  // A parameter marked as a core object counts as one even if its type code alone does not say so.
  // After a conversion the stored type differs, and the type that was read decides.
  const bool isRetained = parameter && parameter->type == type && parameter->isCoreObject();
  letGoOfReference(type, isRetained || isCoreObjectType(type), readValue<void*>(value));
}

// Dispatches the message and returns the receiver's answer at once. A reply procedure is therefore
// refused, and the context and the last argument are ignored.
std::int32_t SendComponentMessage(ComponentInstance instance, ComponentMessage message, Word,
                                  OpaqueComponentMessageReplyProc* reply, double) {
  ThingMessagePriv* record = messageRecord(message);
  if (!record || reply) return paramErr;
  const auto held =
      Owned<ComponentMessage>::retained(message);  // the receiver may call clients, who let it go
  // Zero means not yet stamped, so a message that already has a time keeps it. The time is in
  // seconds: 2500000 microseconds become 2.5.
  if (record->time == 0) {
    std::uint64_t microseconds = 0;
    Microseconds(&microseconds);
    record->time = static_cast<double>(microseconds) / 1000000.0;
  }
  const ComponentResult result = KMDispatchComponentMessage(instance, message, 0);
  // A component that returns noErr has only accepted the call; the outcome is the status in its
  // reply. Without a reply the sender gets messageNotReplied instead of a false success.
  if (result == noErr) return record->isReplied ? record->status : messageNotReplied;
  // Only the 'prop' class has this second way. For other classes the sender sees the component's
  // own result.
  if (notImplemented(result) && record->messageClass == 'prop')
    return answerThroughProperties(message, record, instance);
  return static_cast<std::int32_t>(result);
}

std::int32_t SetComponentPropertyAsType(ComponentInstance instance, Word context, OSType propertyClass,
                                        OSType property, OSType type, std::uint32_t size, const void* value,
                                        std::uint32_t flags) {
  const ComponentMsgParam data{'data', type, size, flags, value};
  ComponentMessage message = nullptr;
  const std::int32_t result =
      sendPropertyRequest(instance, context, 'set ', {propertyClass, property}, &data, &message);
  MRRelease(message);
  return result;
}

std::int32_t GetComponentPropertyAsType(ComponentInstance instance, Word context, OSType propertyClass,
                                        OSType property, OSType wantType, std::uint32_t bufferSize,
                                        void* buffer, OSType* actualType, std::uint32_t* actualSize,
                                        std::uint32_t getFlags) {
  // Stays here until the answer has been read from it, because 'rslt' lives in the message. The
  // conversion to wantType takes place in that read.
  ComponentMessage message = nullptr;
  std::int32_t result =
      sendPropertyRequest(instance, context, 'get ', {propertyClass, property}, nullptr, &message);
  if (result == noErr) {
    // A missing answer does not count as lost, so that the read below reports its absence with its
    // own error.
    const ThingMessageParam* answer = findParameter(*messageRecord(message), 'rslt');
    // What lies in the message ends with it.
    const bool isLost = getFlags & getByReference && answer && !answer->isByPointer();
    result = isLost ? paramErr
                    : GetNamedComponentMessageParameter(message, context, 'rslt', wantType, bufferSize,
                                                        buffer, actualType, actualSize, getFlags);
  }
  MRRelease(message);
  return result;
}

OSErr SetComponentPropertiesBulk(ComponentInstance instance, Word context, ComponentPropertyEntry* entries,
                                 std::int32_t count) {
  if (!entries && count > 0) return paramErr;
  for (ComponentPropertyEntry* e = entries; e < entries + count; ++e) {
    // Each entry gets its own result and a failure does not stop the rest. The function returns
    // noErr even then, so callers have to look at the entries.
    e->result = SetComponentPropertyAsType(instance, context, e->propertyClass, e->property, e->type, e->size,
                                           e->value, e->flags);
  }
  return noErr;
}

OSErr GetComponentPropertiesBulk(ComponentInstance instance, Word context, ComponentPropertyEntry* entries,
                                 std::int32_t count) {
  if (!entries && count > 0) return paramErr;
  for (ComponentPropertyEntry* e = entries; e < entries + count; ++e) {
    // The type and size of an entry are first what is wanted and then what was delivered. An entry
    // that offered 64 bytes and got 4 now says 4, and has to be filled in again before it is
    // reused.
    e->result = GetComponentPropertyAsType(instance, context, e->propertyClass, e->property, e->type, e->size,
                                           e->value, &e->type, &e->size, e->flags);
  }
  return noErr;
}
