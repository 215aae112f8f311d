// The tables of movie properties. Each row says what one property is, and how it is read and set.
#pragma once

#include <cstring>
#include <span>

#include "host/component_call.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "kinemo/types.h"

struct PropertyInfo {
  OSType type;
  std::uint32_t size, flags;
};

// A request to read a value. The buffer has room for what the property's information says.
struct PropertyRead {
  Movie movie;
  OSType propertyClass, property;
  std::uint32_t size;
  void* value;
  std::uint32_t* sizeUsed;  // may be NULL

  template <typename T>
  OSErr put(T answer) const {
    std::memcpy(value, &answer, sizeof answer);
    return noErr;
  }
  // The same, telling the size.
  template <typename T>
  OSErr answer(T answer) const {
    if (sizeUsed) *sizeUsed = sizeof answer;
    return put(answer);
  }
};

// A request to set a value of the property's size.
struct PropertyWrite {
  Movie movie;
  OSType propertyClass, property;
  std::uint32_t size;
  const void* value;

  template <typename T>
  T as() const {
    T result;
    std::memcpy(&result, value, sizeof result);
    return result;
  }
  bool isTrue() const { return as<std::uint8_t>() != 0; }
};

struct MovieProperty {
  OSType propertyClass, property;  // property 0: all others of the class
  PropertyInfo info;
  OSErr (*get)(const PropertyRead& read);
  OSErr (*set)(const PropertyWrite& write);
  bool notifiesItself = false;     // else the listeners are told after every successful set
  bool valueMayBeMissing = false;  // for setting, NULL will do
  // Puts right what depends on the movie; `info` comes filled from the row.
  OSErr (*inform)(Movie movie, OSType property, PropertyInfo* info) = nullptr;
};

inline constexpr std::uint32_t readOnly = propertyIsReadable,
                               readWrite = propertyIsReadable | propertyIsWritable,
                               newObject = propertyIsRetained | propertyIsObject;

// 'moov', 'chap' and 'kdbg': the movie itself.
std::span<const MovieProperty> ownProperties();
// 'ctxt', 'cach', 'netw', 'pkey', 'wire', and those above that lie in the work context.
std::span<const MovieProperty> keptProperties();
std::span<const MovieProperty> performanceProperties();  // 'perf'
std::span<const MovieProperty> pictureProperties();      // 'visu'
std::span<const MovieProperty> soundProperties();        // 'audi' and 'auch'

// For components that have nothing to say about a property.
inline bool isUnknownProperty(ComponentResult result) {
  return notImplemented(result) || result == noSuchProperty;
}

// Tells the media handlers of all tracks. The first error is recorded; a handler that does not know the
// property is passed over.
void setMediaProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                      const void* value);
