// How arrays and dictionaries hold what is in them.
#pragma once

#include "host/mirel/object.h"

// The procedures for a collection's elements, each called with the collection's allocator. Any may be NULL.
// Without a record, or with an empty one, elements are plain words that are compared by value.
struct MRElementProcedures {
  // What this answers is what the collection keeps: the element itself, or a copy in a block of its own.
  const void* (*retain)(MRAllocatorRef allocator, const void* element);

  // Called with what `retain` answered when the element leaves the collection.
  void (*release)(MRAllocatorRef allocator, const void* element);

  MRStringRef (*copyDescription)(MRAllocatorRef allocator, const void* element);
  bool (*equal)(MRAllocatorRef allocator, const void* a, const void* b);

  // For keys only. Keys that are equal must have the same hash; a record with `equal` but without `hash`
  // works, slowly.
  MRHashCode (*hash)(MRAllocatorRef allocator, const void* element);
};

// Elements that are objects: retained, released, and compared with MREqual.
extern "C" const MRElementProcedures kMRObjectElements;
