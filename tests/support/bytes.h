// Bytes as tests write and compare them: of handles, of files, and of atoms as they lie there.
#pragma once

#include <filesystem>
#include <fstream>
#include <initializer_list>
#include <iterator>
#include <string>
#include <string_view>

#include "host/big.h"
#include "host/memory.h"

inline OwnedHandle handleOf(std::string_view bytes) {
  OwnedHandle handle;
  QRMemPtrToHand(bytes.data(), handle.out(), static_cast<Size>(bytes.size()));
  return handle;
}
inline std::string contentsOf(Handle handle) {
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}
inline std::string contentsOf(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

template <typename T>
std::string bigEndian(T value) {
  const Big<T> big(value);
  return {reinterpret_cast<const char*>(&big), sizeof big};
}
template <typename T>
std::string bigEndian(std::initializer_list<T> values) {
  std::string all;
  for (const T value : values) all += bigEndian(value);
  return all;
}
inline std::string atom(OSType type, const std::string& contents = "") {
  return bigEndian(static_cast<std::uint32_t>(contents.size() + 8)) + bigEndian(type) + contents;
}
