// Atoms as the bytes of a file.
#pragma once

#include <string>

#include "host/big.h"
#include "host/memory.h"

template <typename T>
std::string bytesOf(T value) {
  // Big-endian on every machine, so a type such as 'free' comes out as its letters in reading
  // order.
  const Big<T> big(value);
  return {reinterpret_cast<const char*>(&big), sizeof big};
}

inline std::string atom(OSType type, const std::string& contents = "") {
  // The size counts its own four bytes and those of the type: one byte of contents makes 9.
  return bytesOf(static_cast<std::uint32_t>(contents.size() + 8)) + bytesOf(type) + contents;
}

inline OwnedHandle handleOf(const std::string& bytes) {
  OwnedHandle handle;
  QRMemPtrToHand(bytes.data(), handle.out(), static_cast<Size>(bytes.size()));
  return handle;
}
inline std::string contentsOf(Handle handle) {
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}
