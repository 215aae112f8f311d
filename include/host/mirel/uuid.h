// UUIDs: 16 bytes that name a thing once and for all.
#pragma once

#include "host/mirel/object.h"

struct MRUUIDBytes {
  std::uint8_t bytes[16];
  constexpr bool operator==(const MRUUIDBytes&) const = default;
};

extern "C" {

MRUUIDRef MRUUIDCreate(MRAllocatorRef allocator);  // a new random one
MRUUIDRef MRUUIDCreateFromBytes(MRAllocatorRef allocator, MRUUIDBytes bytes);
MRUUIDBytes MRUUIDGetUUIDBytes(MRUUIDRef uuid);

// 36 characters: "68753A44-4D6F-1226-9C60-0050E4C00067".
MRStringRef MRUUIDCreateString(MRAllocatorRef allocator, MRUUIDRef uuid);
}
