// Types of one's own.
#pragma once

#include <atomic>
#include <cstddef>

#include "host/mirel/object.h"

// What every object begins with. A type's record derives from it and adds its fields:
//
//   struct Session : MRObject { int number; };
//   Session* session = createInstance<Session>(allocator, sessionType);
//
// A reference is the record's address. No constructor or destructor runs; a type with fields that need them
// has `init` and `finalize` call theirs. The three fields here are Mirel's own.
struct alignas(std::max_align_t) MRObject {
  std::atomic<std::int32_t> holds;
  MRTypeID type;
  MRAllocatorRef allocator;
};

// A type. Every procedure may be NULL: then objects start cleared, end without notice, are equal only to
// themselves and describe themselves by name and address.
struct MRRuntimeClass {
  const char* name;

  // Sets up a new object, all of whose own bytes are 0. There is none when this throws for want of memory.
  void (*init)(void* object);

  // A copy from that allocator. Mirel does not call it; see MRRuntimeGetClass.
  MRTypeRef (*copy)(MRAllocatorRef allocator, MRTypeRef object);

  // Gives back what the object holds. Retaining the object here does not save it.
  void (*finalize)(void* object);

  // Called with two different objects of this type.
  bool (*equal)(MRTypeRef a, MRTypeRef b);
  MRHashCode (*hash)(MRTypeRef object);

  // The text for "%@" in a format; without it the debug description.
  MRStringRef (*copyFormattingDescription)(MRTypeRef object, MRDictionaryRef options);

  // The text of MRCopyDescription.
  MRStringRef (*copyDebugDescription)(MRTypeRef object);
};

extern "C" {

// Registers a type for the life of the process; the name and the procedures must last as long. The same
// record, registered twice or by two threads at once, is one type. 0 when there are too many types.
MRTypeID MRRuntimeRegisterClass(const MRRuntimeClass* type);

// The record of a type, or NULL for a number that is none.
const MRRuntimeClass* MRRuntimeGetClass(MRTypeID type);

// A new object of the type with that many bytes after its MRObject. They are cleared and aligned for any
// type, then `init` is called. The caller has the only hold.
void* MRRuntimeCreateInstance(MRAllocatorRef allocator, MRTypeID type, Size extraBytes);
}

template <typename Record>
Record* createInstance(MRAllocatorRef allocator, MRTypeID type) {
  return static_cast<Record*>(MRRuntimeCreateInstance(allocator, type, sizeof(Record) - sizeof(MRObject)));
}
