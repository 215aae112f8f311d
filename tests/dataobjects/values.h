// Values of all types for the tests of their conversion.
#pragma once

#include <memory>
#include <string>

#include "kinemo/values.h"

// A value with what it refers to.
struct Value {
  OSType type;
  std::string bytes;
  std::shared_ptr<const void> owner;
};

std::string typeName(OSType type);  // its four characters

template <typename T>
Value valueOf(OSType type, const T& value) {
  return {type, {reinterpret_cast<const char*>(&value), sizeof value}, nullptr};
}
Value textValue(OSType type, const std::string& text);        // any type of text
Value handleValue(OSType type, const std::string& contents);  // 'hndl', 'pict', 'kmat', 'text'
Value objectValue(OSType type, const void* object);           // takes over the reference
Value numberObject(double number);

// Converts a value and shows the result: a number, "1, 2" for records, the characters of a text, "kind:value"
// for objects, "=" for bytes that are those of the source. "-" stands for unsupportedConversion, "!" for
// bufferTooSmall, and another error for itself. A wrong size is shown too.
std::string converted(const Value& value, OSType to, std::uint32_t room = 600);
