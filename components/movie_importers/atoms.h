// What atoms hold: numbers, whose first byte counts most, and other atoms.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "host/types.h"

constexpr std::size_t atomHeadSize = 8;

// Numbers one after the other. Behind the end there are only zeros, and it is no longer valid.
class Fields {
 public:
  explicit Fields(std::string_view bytes) : rest_(bytes) {}
  std::uint64_t next(std::size_t size) {
    isValid_ = isValid_ && size <= rest_.size();
    const std::size_t there = isValid_ ? size : 0;
    std::uint64_t value = 0;
    for (const char byte : rest_.substr(0, there)) value = value << 8 | static_cast<std::uint8_t>(byte);
    rest_.remove_prefix(there);
    return value;
  }
  std::uint32_t next() { return static_cast<std::uint32_t>(next(4)); }
  bool isValid() const { return isValid_; }
  std::string_view rest() const { return rest_; }

 private:
  std::string_view rest_;
  bool isValid_ = true;
};

// Calls see(type, contents) for each atom, until it answers false. The last atom may be there in part. False
// when an atom is none.
template <typename See>
bool forEachAtom(std::string_view atoms, See see) {
  while (atoms.size() >= atomHeadSize) {
    Fields head(atoms);
    const std::size_t size = head.next();
    const OSType type = head.next();
    if (size < atomHeadSize) return false;
    if (!see(type, atoms.substr(0, size).substr(atomHeadSize))) return false;
    atoms.remove_prefix(std::min(size, atoms.size()));
  }
  return true;
}

// Whether each ends where the next one begins, and the last one with them. A size that is wrong hides what follows.
inline bool areWhole(std::string_view atoms) {
  bool isCutOff = false;
  const bool areAtoms = forEachAtom(atoms, [&](OSType, std::string_view contents) {
    const std::size_t size = Fields({contents.data() - atomHeadSize, atomHeadSize}).next();
    isCutOff |= size > contents.size() + atomHeadSize;
    return true;
  });
  return areAtoms && !isCutOff;
}

// The contents of the first atom of this type; empty without one.
inline std::string_view contentsOf(std::string_view atoms, OSType wanted) {
  std::string_view found;
  forEachAtom(atoms, [&](OSType type, std::string_view contents) {
    if (type == wanted) found = contents;
    return type != wanted;
  });
  return found;
}

inline std::string bytesOf(std::uint64_t number, int size = 4) {
  std::string bytes;
  for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}
inline std::string makeAtom(OSType type, std::string_view contents) {
  return (bytesOf(contents.size() + atomHeadSize) + bytesOf(type)).append(contents);
}
