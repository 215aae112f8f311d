// Core objects from plain values, and back. Without memory they are NULL.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"

inline Owned<MRStringRef> coreString(std::string_view text, TextEncoding encoding = encodingRoman) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), encoding, false));
}

inline std::string bytesOf(MRDataRef data) {
  return {reinterpret_cast<const char*>(MRDataGetBytes(data)),
          static_cast<std::size_t>(MRDataGetLength(data))};
}

// The text as bytes; nothing when the encoding lacks a character.
inline std::optional<std::string> encode(MRStringRef text, TextEncoding encoding) {
  const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, text, encoding, 0));
  return data ? std::optional(bytesOf(data)) : std::nullopt;
}

// For core objects under core strings.
inline Owned<MRMutableDictionaryRef> newDictionary() {
  return Owned<MRMutableDictionaryRef>(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
}
