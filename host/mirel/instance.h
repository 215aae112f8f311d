// What Mirel's own types share: their numbers, objects that exist from the start, and blocks that grow.
//
// Types outside this list register themselves with MRRuntimeRegisterClass (host/mirel/runtime.h).
#pragma once

#include <cstdint>

#include "host/mirel/allocator.h"
#include "host/mirel/runtime.h"

enum : MRTypeID {
  allocatorType = 1,
  stringType,
  arrayType,
  dictionaryType,
  numberType,
  booleanType,
  dataType,
  dateType,
  uuidType,
  localeType,
  firstRegisteredType,
};
extern const MRRuntimeClass allocatorClass, stringClass, arrayClass, dictionaryClass, numberClass,
    booleanClass, dataClass, dateClass, uuidClass, localeClass;

// Values of MRObject::holds that are not counts. Retain and release leave negative ones alone.
inline constexpr std::int32_t endless = INT32_MIN;  // an object that is never freed
inline constexpr std::int32_t ending = -1;          // one whose finalizer runs

struct MRAllocator : MRObject {
  MRAllocatorContext context;
};
extern MRAllocator defaultAllocator;

// The head of an object that exists from the start.
#define ENDLESS_OBJECT(type) \
  { endless, type, &defaultAllocator }

// Gives a block a new size and keeps what is in it. NULL, and the old block as it was, without memory.
void* resizeBlock(MRAllocatorRef allocator, void* block, Size oldSize, Size newSize);

// The size that the allocator would rather give when asked for this one.
Size preferredSize(MRAllocatorRef allocator, Size size);

// A hash of bytes, the same in every process.
MRHashCode hashBytes(const void* bytes, std::size_t length);
