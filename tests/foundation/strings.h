// Short ways between text, strings and handles.
#pragma once

#include <string>

#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "tests/support/bytes.h"

inline Owned<MRStringRef> string(const char* utf8) {
  return Owned<MRStringRef>(MRStringCreateWithCString(nullptr, utf8, encodingUTF8));
}

inline std::string textOf(MRStringRef string) {
  char text[4096] = "(none)";
  if (string) MRStringGetCString(string, text, sizeof text, encodingUTF8);
  return text;
}

// All bytes, with a closing zero where there is one.
inline std::string bytesOf(Handle handle) {
  return handle ? std::string(*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))) : "(none)";
}
inline OwnedHandle urlHandle(const char* url) { return handleOf(std::string(url) + '\0'); }
