// Numbers and Booleans as objects.
#pragma once

#include "host/mirel/object.h"

enum MRNumberKind : std::int32_t {
  kMRNumberSInt8 = 1,
  kMRNumberSInt16 = 2,
  kMRNumberSInt32 = 3,
  kMRNumberSInt64 = 4,
  kMRNumberFloat32 = 5,
  kMRNumberFloat64 = 6,
};

extern "C" {

// Numbers with equal values are equal, whatever their kind.
MRTypeID MRNumberGetTypeID();
MRNumberRef MRNumberCreate(MRAllocatorRef allocator, MRNumberKind kind, const void* value);
MRNumberKind MRNumberGetType(MRNumberRef number);
MRIndex MRNumberGetByteSize(MRNumberRef number);

// Stores the value in that kind. False when the kind cannot hold it exactly: then the nearest value towards
// zero is stored, or the kind's limit. What is no number reads as 0 in the whole kinds.
bool MRNumberGetValue(MRNumberRef number, MRNumberKind kind, void* out);

// Booleans are a type of their own and equal to no number. These two are all there are.
extern const MRBooleanRef kMRBooleanTrue, kMRBooleanFalse;
MRTypeID MRBooleanGetTypeID();
bool MRBooleanGetValue(MRBooleanRef boolean);
}
