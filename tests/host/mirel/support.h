// Short ways between Mirel's strings and those of C++.
#pragma once

#include <string>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

inline Owned<MRStringRef> str(const char* utf8) {
  return Owned<MRStringRef>(MRStringCreateWithCString(nullptr, utf8, encodingUTF8));
}

inline std::string text(MRStringRef string) {
  if (!string) return "NULL";
  const MRRange all{0, MRStringGetLength(string)};
  std::string bytes(static_cast<std::size_t>(all.length) * 3, '\0');
  MRIndex used = 0;
  MRStringGetBytes(string, all, encodingUTF8, '?', false, bytes.data(), static_cast<MRIndex>(bytes.size()),
                   &used);
  bytes.resize(static_cast<std::size_t>(used));
  return bytes;
}

// For a string that the caller has just created.
inline std::string textOf(MRStringRef created) { return text(Owned<MRStringRef>(created)); }
