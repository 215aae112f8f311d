// Numbers and other values in dictionaries and attachments, where anything may lie under a key.
#pragma once

#include <optional>

#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

// The type is compared before the cast, as static_cast checks nothing: a string found where a
// number is expected comes back as nullptr, just like a missing value.
inline MRNumberRef asNumber(MRTypeRef value) {
  return value && MRGetTypeID(value) == MRNumberGetTypeID() ? static_cast<MRNumberRef>(value) : nullptr;
}
inline MRDictionaryRef asDictionary(MRTypeRef value) {
  return value && MRGetTypeID(value) == MRDictionaryGetTypeID() ? static_cast<MRDictionaryRef>(value)
                                                                : nullptr;
}
inline MRArrayRef asArray(MRTypeRef value) {
  return value && MRGetTypeID(value) == MRArrayGetTypeID() ? static_cast<MRArrayRef>(value) : nullptr;
}
inline MRStringRef asString(MRTypeRef value) {
  return value && MRGetTypeID(value) == MRStringGetTypeID() ? static_cast<MRStringRef>(value) : nullptr;
}

inline MRNumberRef numberIn(MRDictionaryRef dictionary, MRStringRef key) {
  return dictionary ? asNumber(MRDictionaryGetValue(dictionary, key)) : nullptr;
}

// The number must not be null; wholeNumberIn tests for that first.
inline std::int32_t wholeNumber(MRNumberRef number) {
  std::int32_t value = 0;
  MRNumberGetValue(number, kMRNumberSInt32, &value);
  return value;
}
// Read as 64 bits and cut to the lower 32, so a code with its top bit set comes out the same
// whether it was stored as negative or positive: -1 and 4294967295 both give 0xFFFFFFFF.
inline OSType formatOf(MRNumberRef number) {
  std::int64_t value = 0;
  MRNumberGetValue(number, kMRNumberSInt64, &value);
  return static_cast<OSType>(value);
}
inline double realNumber(MRNumberRef number) {
  double value = 0;
  MRNumberGetValue(number, kMRNumberFloat64, &value);
  return value;
}
// An empty optional means no dictionary, no such key or no number there, which a plain 0 could not
// tell from a stored 0.
inline std::optional<std::int32_t> wholeNumberIn(MRDictionaryRef dictionary, MRStringRef key) {
  const MRNumberRef number = numberIn(dictionary, key);
  return number ? std::optional(wholeNumber(number)) : std::nullopt;
}

inline Owned<MRNumberRef> newNumber(std::int32_t value) {
  return Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &value));
}
inline Owned<MRNumberRef> newNumber(double value) {
  return Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberFloat64, &value));
}
