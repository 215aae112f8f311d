#include <cstring>

#include "host/mirel/instance.h"

// Eight bytes at a time. Multiplying carries every bit upwards, the shift brings the upper half down again.
MRHashCode hashBytes(const void* bytes, std::size_t length) {
  const auto* next = static_cast<const unsigned char*>(bytes);
  std::uint64_t hash = length;
  while (length > 0) {
    const std::size_t step = length < 8 ? length : 8;
    std::uint64_t piece = 0;
    std::memcpy(&piece, next, step);
    hash = (hash ^ piece) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
    next += step;
    length -= step;
  }
  return static_cast<MRHashCode>(hash);
}
