// A plug-in with two components: 'mess' answers messages, 'prop' knows only properties.
#include "host/components.h"
#include "host/mirel/mirel.h"
#include "kinemo/calls/standard.h"
#include "kinemo/messages.h"
#include "kinemo/properties.h"

namespace {

// --- 'mess'

// 'echo' answers with one more than it was sent, a property with a number that stays where it is, and
// anything else gets no reply.
ComponentResult dispatch(Word, ComponentMessage message, Word) {
  static const std::int32_t property = 7;
  OSType messageClass = 0, id = 0;
  GetComponentMessageClassAndID(message, &messageClass, &id);
  if (messageClass == 'prop') {
    SetNamedComponentMessageParameter(message, 0, 'rslt', 'long', 4, &property,
                                      replyParameter | parameterByPointer);
  } else if (id == 'echo') {
    std::int32_t number = 0;
    const OSErr error =
        GetNamedComponentMessageParameter(message, 0, 'in', 'long', 4, &number, nullptr, nullptr, 0);
    if (error != noErr) return error;
    ++number;
    SetNamedComponentMessageParameter(message, 0, 'out', 'long', 4, &number, replyParameter);
  } else {
    return noErr;
  }
  return ReplyComponentMessage(message, 0, noErr);
}

// --- 'prop': the number 'volu', and the object 'name' that can only be read.

std::int32_t volume = 3;

OSErr getInfo(Word, OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
              std::uint32_t* flags) {
  if (propertyClass != 'test' || (property != 'volu' && property != 'name')) return noSuchProperty;
  const bool isVolume = property == 'volu';
  *type = isVolume ? 'long' : 'mrst';
  *size = isVolume ? sizeof volume : sizeof(MRStringRef);
  *flags = propertyIsReadable | (isVolume ? propertyIsWritable : propertyIsRetained | propertyIsObject);
  return noErr;
}

OSErr getProperty(Word, OSType, OSType property, std::uint32_t, void* value, std::uint32_t* size) {
  static const MRStringRef name = MRStringCreateWithCString(nullptr, "flute", 0x600);
  if (property == 'volu') {
    *static_cast<std::int32_t*>(value) = volume;
    *size = sizeof volume;
  } else {
    *static_cast<MRStringRef*>(value) = MRRetain(name);
    *size = sizeof name;
  }
  return noErr;
}

OSErr setProperty(Word, OSType, OSType, std::uint32_t, const void* value) {
  volume = *static_cast<const std::int32_t*>(value);
  return noErr;
}

constexpr ComponentOperation answering[] = {{KMDispatchComponentMessageSelector, receiveCall<dispatch>}};
constexpr ComponentOperation withProperties[] = {{KMGetComponentPropertyInfoSelector, receiveCall<getInfo>},
                                                 {KMGetComponentPropertySelector, receiveCall<getProperty>},
                                                 {KMSetComponentPropertySelector, receiveCall<setProperty>}};
const ComponentRegistration components[] = {
    {{'test', 'mess', 'test'}, 1, "Messages", answering},
    {{'test', 'prop', 'test'}, 1, "Properties", withProperties},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(components);
  return components;
}
