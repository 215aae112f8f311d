// Mirel's objects: reference-counted, of a type that is known at run time.
#pragma once

#include "host/types.h"

// A reference to any object. Each type has a reference type of its own, a pointer that converts to this one.
using MRTypeRef = const void*;
using MRTypeID = std::uint32_t;  // 0 is no type
using MRIndex = std::int32_t;
using MRHashCode = std::uintptr_t;

struct MRRange {
  MRIndex location, length;
  constexpr bool operator==(const MRRange&) const = default;
};

using MRAllocatorRef = const struct MRAllocator*;
using MRStringRef = const struct MRString*;
using MRMutableStringRef = struct MRString*;
using MRArrayRef = const struct MRArray*;
using MRMutableArrayRef = struct MRArray*;
using MRDictionaryRef = const struct MRDictionary*;
using MRMutableDictionaryRef = struct MRDictionary*;
using MRNumberRef = const struct MRNumber*;
using MRBooleanRef = const struct MRBoolean*;
using MRDataRef = const struct MRData*;
using MRMutableDataRef = struct MRData*;
using MRDateRef = const struct MRDate*;
using MRUUIDRef = const struct MRUUID*;
using MRLocaleRef = const struct MRLocale*;

// What holds everywhere in Mirel:
// - A call with Create or Copy in its name answers an object that the caller must release. What a Get call
//   answers belongs to the object that was asked; retain it to keep it.
// - An allocator of NULL is the default one.
// - A value that cannot be made is NULL.
// - The objects that a call works on must be there, unless it says what it does without.
// - Objects that are not mutable may be read by all threads at once; a mutable one belongs to one thread at a
//   time. Any thread may retain and release.
extern "C" {

// Adds a hold on the object and answers it. NULL is ignored.
MRTypeRef MRRetain(MRTypeRef object);

// Gives up a hold. The last one ends the object. NULL is ignored.
void MRRelease(MRTypeRef object);

// Retains the object unless its last release has begun. Meant for lists of live objects that their own
// finalizer takes them off: hold the list's lock, so that the memory is still there.
bool MRTryRetain(MRTypeRef object);

// The number of holds; INT32_MAX for an object that lives for ever.
MRIndex MRGetRetainCount(MRTypeRef object);

MRTypeID MRGetTypeID(MRTypeRef object);  // 0 for NULL
MRAllocatorRef MRGetAllocator(MRTypeRef object);

// Whether both are the same object, or are of one type that finds them equal. Equal objects have equal
// hashes.
bool MREqual(MRTypeRef a, MRTypeRef b);
MRHashCode MRHash(MRTypeRef object);

// A text for developers: the type's own, else "<Name address>".
MRStringRef MRCopyDescription(MRTypeRef object);

// Prints that text and a line end to standard error.
void MRShow(MRTypeRef object);
}

// The same, keeping the type of the reference: `field = MRRetain(name)`.
template <typename T>
T* MRRetain(T* object) {
  MRRetain(static_cast<MRTypeRef>(object));
  return object;
}
