// Reading the value that is to be converted.
#pragma once

#include <cstring>
#include <optional>

#include "dataobjects/coercion/coercion.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"

// Values may lie at any address.
template <typename T>
T readValue(const void* source) {
  T value;
  std::memcpy(&value, source, sizeof value);
  return value;
}

// Stores a result and its size.
template <typename T>
[[nodiscard]] OSErr storeValue(void* destination, const T& value, std::uint32_t* actualSize) {
  std::memcpy(destination, &value, sizeof value);
  *actualSize = sizeof value;
  return noErr;
}

// The size of every value of a type; 0 for texts that lie in the value itself and for what is no type.
std::uint32_t sizeOfValueType(OSType type);

// 'pstr', 'cstr', 'cbuf', 'text', 'mrst' and 'mrms'.
bool isTextType(OSType type);

// 'hndl', 'pict', 'kmat' and 'text'.
bool isHandleType(OSType type);

// References to core objects, 'mrst' to 'mrty'.
bool isCoreObjectType(OSType type);

// Nothing unless it is a whole number of up to 32 bits: the integer types, 'mobj', 'tscl', 'code' and 'vers'.
std::optional<std::int64_t> readInteger(OSType type, const void* source);

// 'comp', 'ui64' and the time of a 'trcd'. What is too large for 64 bits with a sign is limited.
std::optional<std::int64_t> readLongInteger(OSType type, const void* source);

// The characters of a text, in Halden Roman, for as long as this lives.
class SourceText {
 public:
  // A core string that does not give its characters away must fit into `room` bytes, with a closing zero.
  SourceText(OSType type, std::uint32_t size, const void* source, std::uint32_t room);

  [[nodiscard]] OSErr error() const {
    return error_;
  }  // bufferTooSmall, or what the handle's size query answers
  const char* begin() const { return begin_; }
  std::uint32_t length() const { return length_; }

 private:
  OSErr error_ = noErr;
  const char* begin_ = "";
  std::uint32_t length_ = 0;
  std::optional<HandleLock> lock_;
  char copy_[512];
};
