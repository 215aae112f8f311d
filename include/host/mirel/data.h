// Data: bytes as an object.
#pragma once

#include "host/mirel/object.h"

extern "C" {

MRTypeID MRDataGetTypeID();

// A copy of the bytes; object and bytes are one block of the allocator.
MRDataRef MRDataCreate(MRAllocatorRef allocator, const void* bytes, MRIndex length);

// Uses the bytes where they are. The deallocator frees them at the end: NULL is the default allocator,
// kMRAllocatorNull leaves them alone. When NULL is answered they are still the caller's.
MRDataRef MRDataCreateWithBytesNoCopy(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                                      MRAllocatorRef deallocator);

// Empty data that can change. The capacity says how long it will get; it may get longer. 0: not known.
MRMutableDataRef MRDataCreateMutable(MRAllocatorRef allocator, MRIndex capacity);

MRIndex MRDataGetLength(MRDataRef data);
const std::uint8_t* MRDataGetBytes(MRDataRef data);

// Where the bytes lie until the length changes.
std::uint8_t* MRDataGetMutableBytes(MRMutableDataRef data);

// New bytes are 0. Both leave the data as it was when there is no memory: compare the length.
void MRDataSetLength(MRMutableDataRef data, MRIndex length);
void MRDataAppendBytes(MRMutableDataRef data, const void* bytes, MRIndex length);
}
