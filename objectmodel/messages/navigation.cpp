/*
 * Finds parents, children and siblings, and reads and writes properties, by sending a message to
 * the object concerned. Each request is a list of parameters from which `ask` creates a message
 * and sends it; an answer is then read from the parameter 'rslt' of the same message. Questions
 * about children go out under the class 'kids', those about properties, the parent among them,
 * under 'prop'. The list holds addresses and not values, so what they point to must live until the
 * request is done.
 */
#include "objectmodel/messages/navigation.h"

#include <cstring>
#include <vector>

#include "dataobjects/parameters.h"
#include "host/errors.h"
#include "objectmodel/kinemo_object.h"

namespace {

// Two tokens stand for no object, the empty one and noObject, and both are refused.
bool isObject(KMObjectToken token) { return token != KMObjectToken{} && token != noObject; }

using Parameters = std::vector<ComponentMsgParam>;

// The two codes travel as the bytes of the 'pspc' parameter, so their order is part of the
// message.
struct PropertyName {
  OSType propertyClass, property;
};

// Sends a request and keeps the message, for its answer.
OSErr ask(KMObjectToken object, OSType messageClass, OSType id, const Parameters& parameters,
          Owned<ComponentMessage>* message) {
  // When the message cannot be created, nothing is sent.
  const OSErr error = KMCreateMessage(message->out(), 0, nullptr, messageClass, id, parameters.data(),
                                      static_cast<std::int32_t>(parameters.size()), 0);
  return error != noErr ? error : KMSendMessageToObject(*message, object, 0);
}

// An object that answers noObject has handled the request but found nothing, which becomes
// noSuchObject here. Callers therefore need not compare the result with noObject after noErr.
OSErr askForObject(KMObjectToken object, OSType messageClass, OSType id, const Parameters& parameters,
                   KMObjectToken* result) {
  Owned<ComponentMessage> message;
  OSErr error = ask(object, messageClass, id, parameters, &message);
  if (error == noErr) error = getParameter(message, 'rslt', 'mobj', result);
  return error == noErr && *result == noObject ? noSuchObject : error;
}

// The code is taken by reference because its address goes into the list; a copy would be gone when
// the message is created. Zero means no restriction, and the parameter is left out.
void addCode(Parameters* parameters, OSType name, const OSType& code) {
  if (code != 0) parameters->push_back({name, 'code', sizeof code, 0, &code});
}

// A request about a property, with the client's own parameters in front.
Parameters aboutProperty(const PropertyName& name, const ComponentMsgParam* parameters, std::int32_t count) {
  // The address of `name` goes into the list, so the caller must keep it alive until the request
  // is over.
  Parameters all;
  if (parameters && count > 0) all.assign(parameters, parameters + count);
  all.push_back({'pspc', 'pspc', sizeof name, parameterByPointer, &name});
  return all;
}

}  // namespace

// The form is also the ID of the message, and decides the type of 'valu'. Form 'indx' with number
// 2 sends 'kids', 'indx' with a 'long' of 2. A name goes with its length and needs no terminator
// here.
OSErr findChild(KMObjectToken* child, KMObjectToken object, const ChildQuery& query) {
  Parameters parameters;
  if (query.form == 'name') {
    parameters.push_back({'valu', 'cbuf', query.nameLength, 0, query.name});
  } else if (query.form == 'indx') {
    parameters.push_back({'valu', 'long', 4, 0, &query.number});
  } else if (query.form == 'ID  ' || query.form == 'rele') {
    parameters.push_back({'valu', 'ui32', 4, 0, &query.number});
  } else {
    // An unknown form ends here, before anything is sent.
    return unknownChildForm;
  }
  addCode(&parameters, 'clas', query.childClass);
  addCode(&parameters, 'modi', query.subclass);
  return askForObject(object, 'kids', query.form, parameters, child);
}

OSErr KMGetObjectParent(KMObjectToken* parent, KMObjectToken object) {
  return withoutExceptions([&]() -> OSErr {
    // The result is set to noObject before the object is checked, so after an error other than a
    // null pointer the caller does not read an old token.
    if (!parent) return paramErr;
    *parent = noObject;
    if (!isObject(object)) return paramErr;
    // The temporary property name lives to the end of this statement, and so through sending and
    // reading the answer.
    return askForObject(object, 'prop', 'get ', aboutProperty({'objt', 'momy'}, nullptr, 0), parent);
  });
}

OSErr KMGetObjectChild(KMObjectToken* child, KMObjectToken object, OSType childClass, OSType subclass,
                       OSType form, Word value) {
  return withoutExceptions([&]() -> OSErr {
    if (!child) return paramErr;
    *child = noObject;
    ChildQuery query{childClass, subclass, form, value.to<std::uint32_t>(), nullptr, 0};
    // For this form `value` holds a pointer to a zero-terminated string, which is checked before
    // its length is taken. For the others the number is enough.
    if (form == 'name') {
      query.name = value.to<const char*>();
      if (!query.name) return paramErr;
      query.nameLength = static_cast<std::uint32_t>(std::strlen(query.name));
    }
    return findChild(child, object, query);
  });
}

OSErr KMGetObjectChildCount(std::uint32_t* count, KMObjectToken object, OSType childClass, OSType subclass) {
  return withoutExceptions([&]() -> OSErr {
    if (!count) return paramErr;
    *count = 0;
    // The class goes along here even when it is zero, unlike in findChild; just the subclass is
    // left out then.
    Parameters parameters{{'clas', 'code', sizeof childClass, 0, &childClass}};
    addCode(&parameters, 'modi', subclass);
    Owned<ComponentMessage> message;
    const OSErr error = ask(object, 'kids', 'cont', parameters, &message);
    return error != noErr ? error : getParameter(message, 'rslt', 'ui32', count);
  });
}

// Takes two messages: the object is asked for its parent, and the parent for a child by `form`,
// with the object as the reference in 'reff'. The form is passed on unchecked.
OSErr KMGetObjectSibling(KMObjectToken* sibling, KMObjectToken object, OSType form) {
  return withoutExceptions([&]() -> OSErr {
    if (!sibling) return paramErr;
    *sibling = noObject;
    KMObjectToken parent = noObject;
    if (const OSErr error = KMGetObjectParent(&parent, object); error != noErr) return error;
    // An answer of noObject has already become an error, but the empty token comes through and is
    // stopped here.
    if (!isObject(parent)) return noSuchObject;
    return askForObject(parent, 'kids', form, {{'reff', 'mobj', sizeof object, 0, &object}}, sibling);
  });
}

OSErr KMGetObjectToken(Word, KMObjectToken object) {
  ObjectRecord record;
  const OSErr error = KMGetObjectTokenPriv(object, &record);
  return error != noErr ? error : notImplementedYet;
}

OSErr KMGetObjectProperty(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
                          void* buffer, std::uint32_t bufferSize, std::uint32_t* actualSize,
                          const ComponentMsgParam* parameters, std::int32_t parameterCount) {
  return getObjectProperty(object, propertyClass, property, type, buffer, bufferSize, nullptr, actualSize,
                           parameters, parameterCount);
}

OSErr getObjectProperty(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
                        void* buffer, std::uint32_t bufferSize, OSType* actualType, std::uint32_t* actualSize,
                        const ComponentMsgParam* parameters, std::int32_t parameterCount) {
  return withoutExceptions([&]() -> OSErr {
    if (!buffer || bufferSize == 0 || !isObject(object)) return paramErr;
    Owned<ComponentMessage> message;
    const PropertyName name{propertyClass, property};
    OSErr error = ask(object, 'prop', 'get ', aboutProperty(name, parameters, parameterCount), &message);
    if (error != noErr) return error;
    error = GetNamedComponentMessageParameter(message, 0, 'rslt', type, bufferSize, buffer, actualType,
                                              actualSize, 0);
    // The object took the message but left no 'rslt', so it does not know the property. The caller
    // gets unknownCommand for that, and other errors as they are.
    return error == noSuchParameter ? unknownCommand : error;
  });
}

OSErr KMSetObjectProperty(KMObjectToken object, OSType propertyClass, OSType property, OSType type,
                          const void* value, std::uint32_t size, std::uint32_t valueFlags,
                          const ComponentMsgParam* parameters, std::int32_t parameterCount) {
  return withoutExceptions([&]() -> OSErr {
    if (!isObject(object)) return paramErr;
    const PropertyName name{propertyClass, property};
    Parameters all = aboutProperty(name, parameters, parameterCount);
    // Without a value the request goes out with no 'data' at all, and type, size and flags are not
    // used. No answer is read; the result is that of sending.
    if (value) all.push_back({'data', type, size, valueFlags, value});
    Owned<ComponentMessage> message;
    return ask(object, 'prop', 'set ', all, &message);
  });
}
