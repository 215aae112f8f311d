// Numbers and atoms as codecs put them into their resources: big-endian.
#pragma once

#include <initializer_list>
#include <string>

#include "host/big.h"
#include "host/types.h"

// Big has its bytes in big-endian order in memory, so they can be copied as they are: 8 is
// appended as 00 00 00 08.
inline void append(std::string* bytes, std::uint32_t number) {
  const Big<std::uint32_t> stored = number;
  bytes->append(reinterpret_cast<const char*>(&stored), sizeof stored);
}

inline std::string words(std::initializer_list<std::uint32_t> numbers) {
  std::string bytes;
  for (const std::uint32_t number : numbers) append(&bytes, number);
  return bytes;
}

inline std::string atom(OSType type, const std::string& contents) {
  // The size includes the 8 bytes of size and type: contents of 4 bytes give 12.
  return words({static_cast<std::uint32_t>(8 + contents.size()), type}) + contents;
}
