// Parameters of component messages as plain values.
#pragma once

#include <cstring>
#include <string>
#include <type_traits>

#include "dataobjects/message.h"
#include "host/mirel/owned.h"
#include "kinemo/messages.h"

// The type of parameter that an object is, when all that was said is 'mrty', any object; 0 for other kinds.
OSType typeOfCoreObject(MRTypeRef object);

// Reads a parameter, converted to the type. The value stays as it was after an error.
template <typename T>
[[nodiscard]] OSErr getParameter(ComponentMessage message, OSType name, OSType type, T* value) {
  static_assert(std::is_trivially_copyable_v<T>, "read a reference through out()");
  T read{};
  const OSErr error =
      GetNamedComponentMessageParameter(message, 0, name, type, sizeof read, &read, nullptr, nullptr, 0);
  if (error == noErr) std::memcpy(value, &read, sizeof read);
  return error;
}
// A core object, which is held for the reader, also when the sender kept the only hold.
template <typename T>
[[nodiscard]] OSErr getParameter(ComponentMessage message, OSType name, OSType type, Owned<T>* object) {
  T value = nullptr;
  const OSErr error = getParameter(message, name, type, &value);
  if (error == noErr) object->reset(isReadParameterPassedOn(message, name, type) ? MRRetain(value) : value);
  return error;
}
// The same for a parameter that the message need not have.
template <typename T>
[[nodiscard]] OSErr getOptionalParameter(ComponentMessage message, OSType name, OSType type, T* value) {
  const OSErr error = getParameter(message, name, type, value);
  return error == noSuchParameter ? noErr : error;
}

// An answer that the receiver leaves in the message.
template <typename T>
[[nodiscard]] OSErr setReplyParameter(ComponentMessage message, OSType name, OSType type, const T& value) {
  return SetNamedComponentMessageParameter(message, 0, name, type, sizeof value, &value, replyParameter);
}

// The result, 'rslt'.
template <typename T>
[[nodiscard]] OSErr setResult(ComponentMessage message, OSType type, const T& value) {
  return setReplyParameter(message, 'rslt', type, value);
}
// A core object, of which the message gets a hold of its own.
template <typename T>
[[nodiscard]] OSErr setResult(ComponentMessage message, OSType type, const Owned<T>& object) {
  const T value = object;
  return SetNamedComponentMessageParameter(message, 0, 'rslt', type, sizeof value, &value,
                                           replyParameter | coreObjectParameter);
}
// Text, with a closing zero.
[[nodiscard]] inline OSErr setResult(ComponentMessage message, const std::string& text) {
  return SetNamedComponentMessageParameter(
      message, 0, 'rslt', 'cstr', static_cast<std::uint32_t>(text.size() + 1), text.c_str(), replyParameter);
}
