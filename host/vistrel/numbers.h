// Whole numbers in dictionaries.
#pragma once

#include <algorithm>
#include <cstdint>

#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"

inline bool isNumber(MRTypeRef value) { return value && MRGetTypeID(value) == MRNumberGetTypeID(); }

// The type isn't checked here, so callers ask isNumber first.
inline std::int64_t wholeNumber(MRTypeRef number) {
  std::int64_t value = 0;
  MRNumberGetValue(static_cast<MRNumberRef>(number), kMRNumberSInt64, &value);
  return value;
}

// The default when there is no such number.
inline std::int64_t numberIn(MRDictionaryRef dictionary, MRStringRef key, std::int64_t otherwise) {
  // A NULL dictionary counts as an empty one, and a value of another type as a missing one.
  // Callers can therefore pass optional attributes straight through.
  const MRTypeRef value = dictionary ? MRDictionaryGetValue(dictionary, key) : nullptr;
  return isNumber(value) ? wholeNumber(value) : otherwise;
}
