// Component messages: reading parameters and attributes.
#include <cstring>

#include "dataobjects/coercion/coercion.h"
#include "dataobjects/message.h"
#include "host/mirel/object.h"

namespace {

// Where an answer goes, and in what type it is wanted.
struct Wanted {
  OSType type;
  std::uint32_t size;
  void* buffer;
  OSType* actualType;
  std::uint32_t* actualSize;
  std::uint32_t getFlags;
};

// A stored value: a parameter's or an attribute's.
struct Stored {
  OSType type;
  std::uint32_t size;
  const void* value;
  bool isOwnedHandle = false, isCoreObject = false;
};

OSErr CopyOrCoerceValue(const Stored& stored, const Wanted& wanted) {
  if (wanted.actualSize) *wanted.actualSize = 0;
  const bool byReference = wanted.getFlags & getByReference;
  const bool isSameType = wanted.type == stored.type || wanted.type == '****';
  if (!isSameType || stored.isOwnedHandle || (!byReference && wanted.size < stored.size)) {
    if (byReference) return paramErr;
    std::uint32_t size = stored.size;
    // An owned handle of whatever type it has is copied as that type.
    const OSType type = wanted.type == '****' && stored.isOwnedHandle ? stored.type : wanted.type;
    const OSErr error = ThingMessageCoerceValueToType(type, wanted.size, wanted.buffer, stored.type,
                                                      stored.size, stored.value, &size);
    if (error == noErr && wanted.actualType) *wanted.actualType = type;
    if (wanted.actualSize) *wanted.actualSize = size;
    return error;
  }
  if (!wanted.buffer && (byReference || stored.size > 0)) return paramErr;
  if (byReference) {
    if (wanted.size < sizeof stored.value) return bufferTooSmall;
    std::memcpy(wanted.buffer, &stored.value, sizeof stored.value);
  } else {
    if (stored.size > 0) std::memcpy(wanted.buffer, stored.value, stored.size);
    if (stored.isCoreObject) MRRetain(readValue<MRTypeRef>(stored.value));
  }
  if (wanted.actualType) *wanted.actualType = stored.type;
  if (wanted.actualSize) *wanted.actualSize = stored.size;
  return noErr;
}

OSErr readParameter(ThingMessageParam* parameter, const Wanted& wanted) {
  if (!parameter) {
    if (wanted.actualSize) *wanted.actualSize = 0;
    return noSuchParameter;
  }
  return CopyOrCoerceValue({parameter->type, parameter->size, parameter->value(), parameter->isOwnedHandle(),
                            parameter->isCoreObject()},
                           wanted);
}

OSErr describeParameter(ThingMessageParam* parameter, OSType* type, std::uint32_t* size, const void** value) {
  if (!parameter) return noSuchParameter;
  if (type) *type = parameter->type;
  if (size) *size = parameter->size;
  if (value) *value = parameter->value();
  return noErr;
}

template <typename T>
OSErr answer(ComponentMessage reference, T* out, T (*read)(const ThingMessagePriv&)) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message || !out) return paramErr;
  *out = read(*message);
  return noErr;
}

OSErr unsupported(ComponentMessage message) {
  constexpr OSErr unimplementedRequest = -4;
  return messageRecord(message) ? unimplementedRequest : paramErr;
}

}  // namespace

OSErr GetNamedComponentMessageParameter(ComponentMessage reference, Word, OSType name, OSType wantType,
                                        std::uint32_t bufferSize, void* buffer, OSType* actualType,
                                        std::uint32_t* actualSize, std::uint32_t getFlags) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message) return paramErr;
  return readParameter(findParameter(*message, name),
                       {wantType, bufferSize, buffer, actualType, actualSize, getFlags});
}

OSErr GetIndexedComponentMessageParameter(ComponentMessage reference, Word, std::uint32_t index,
                                          OSType wantType, std::uint32_t bufferSize, void* buffer,
                                          OSType* actualType, std::uint32_t* actualSize,
                                          std::uint32_t getFlags) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message) return paramErr;
  return readParameter(parameterAt(*message, index, nullptr),
                       {wantType, bufferSize, buffer, actualType, actualSize, getFlags});
}

OSErr GetNamedComponentMessageParameterInfo(ComponentMessage reference, Word, OSType name, OSType* type,
                                            std::uint32_t* size, const void** value) {
  const ThingMessagePriv* message = messageRecord(reference);
  return message ? describeParameter(findParameter(*message, name), type, size, value) : paramErr;
}

OSErr GetIndexedComponentMessageParameterInfo(ComponentMessage reference, Word, std::uint32_t index,
                                              OSType* name, OSType* type, std::uint32_t* size,
                                              const void** value) {
  const ThingMessagePriv* message = messageRecord(reference);
  return message ? describeParameter(parameterAt(*message, index, name), type, size, value) : paramErr;
}

OSErr GetComponentMessageParamCount(ComponentMessage reference, std::uint32_t* count, std::uint32_t flags,
                                    std::uint32_t flagsMask) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message || !count) return paramErr;
  *count = 0;
  for (std::uint32_t i = 0; i < message->slotCount; ++i) {
    const ThingMessageParam* parameter = message->slots[i].parameter;
    if (parameter && (parameter->flags & flagsMask) == (flags & flagsMask)) ++*count;
  }
  return noErr;
}

OSErr GetComponentMessageAttribute(ComponentMessage reference, OSType attribute, OSType wantType,
                                   std::uint32_t bufferSize, void* buffer, OSType* actualType,
                                   std::uint32_t* actualSize, std::uint32_t getFlags) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message) return paramErr;
  const struct {
    OSType name;
    Stored stored;
  } attributes[] = {
      {'_id_', {'code', 4, &message->id}},
      {'clas', {'code', 4, &message->messageClass}},
      {'cont', {'ui32', 4, &message->parameterCount}},
      {'err_', {'ui32', 4, &message->status}},
      {'sent', {'bool', 1, &message->isReplied}},
      {'time', {'doub', 8, &message->time}},
  };
  for (const auto& row : attributes) {
    if (row.name != attribute) continue;
    return CopyOrCoerceValue(row.stored, {wantType, bufferSize, buffer, actualType, actualSize, getFlags});
  }
  if (actualSize) *actualSize = 0;
  return noSuchMessageAttribute;
}

OSErr GetComponentMessageClassAndID(ComponentMessage reference, OSType* messageClass, OSType* id) {
  const ThingMessagePriv* message = messageRecord(reference);
  if (!message) return paramErr;
  if (messageClass) *messageClass = message->messageClass;
  if (id) *id = message->id;
  return noErr;
}

OSErr GetComponentMessageTime(ComponentMessage message, double* seconds) {
  return answer<double>(message, seconds, [](const ThingMessagePriv& m) { return m.time; });
}
OSErr GetComponentMessageStatus(ComponentMessage message, std::int32_t* status) {
  return answer<std::int32_t>(message, status, [](const ThingMessagePriv& m) { return m.status; });
}
OSErr GetComponentMessageReplyHasBeenSent(ComponentMessage message, bool* sent) {
  return answer<bool>(message, sent, [](const ThingMessagePriv& m) { return m.isReplied; });
}

OSErr GetComponentMessageAttributesBulk(ComponentMessage message, ...) { return unsupported(message); }
OSErr ComponentMessageGetSpatialProperty(ComponentMessage message, ...) { return unsupported(message); }
OSErr ComponentMessageSetSpatialProperty(ComponentMessage message, ...) { return unsupported(message); }
