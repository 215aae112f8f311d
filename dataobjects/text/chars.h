// The characters of a text in any of its forms, so that a routine for buffers can read them.
#pragma once

#include <optional>

#include "dataobjects/text/strings.h"
#include "host/memory.h"

// A handle is locked as long as this lives; one that is gone has no characters.
struct Chars {
  Chars(const char* string) : text(string), length(mmstrlen(string)) {}
  Chars(ConstStr255Param string) : text(reinterpret_cast<const char*>(string) + 1), length(string[0]) {}
  Chars(Handle handle) : text(""), length(static_cast<std::uint32_t>(QRMemGetHandleSize(handle))) {
    if (length == 0) return;
    lock.emplace(handle);
    text = *handle;
  }

  const char* text;
  std::uint32_t length;
  std::optional<HandleLock> lock;
};
