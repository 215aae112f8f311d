// What lies in a handle, to be read like any other text or list. It stays there until the handle is resized or disposed
// of. Nothing for NULL, and for a handle that is gone.
#pragma once

#include <cstring>
#include <span>
#include <string_view>

#include "host/memory.h"

inline std::string_view bytesIn(Handle handle) {
  if (!handle || !*handle) return {};
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}

// Up to its zero, which a handle from outside may lack.
inline std::string_view textUpToZeroIn(Handle handle) {
  const std::string_view bytes = bytesIn(handle);
  return bytes.substr(0, bytes.find('\0'));
}

// One behind the other; what is left at the end is none.
template <typename Row>
std::span<Row> rowsIn(Handle handle) {
  const std::string_view bytes = bytesIn(handle);
  return {reinterpret_cast<Row*>(const_cast<char*>(bytes.data())), bytes.size() / sizeof(Row)};
}
