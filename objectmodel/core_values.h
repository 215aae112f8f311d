// Core objects from plain values. Without memory they are NULL.
#pragma once

#include <string>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"

inline Owned<MRStringRef> coreString(const std::string& text, TextEncoding encoding = encodingRoman) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encoding, false));
}

// For core objects under core strings.
inline Owned<MRMutableDictionaryRef> newDictionary() {
  return Owned<MRMutableDictionaryRef>(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
}
