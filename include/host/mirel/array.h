// Arrays: values in order, each as wide as an address.
#pragma once

#include "host/mirel/elements.h"

// -1, 0 or 1 (or any number of that sign): how a stands to b.
using MRComparison = std::int32_t (*)(const void* a, const void* b, void* context);

// An index that is not in the array changes nothing and reads as NULL; a range is cut to the array.
extern "C" {

MRTypeID MRArrayGetTypeID();

// `&kMRObjectElements` makes it hold objects, NULL plain words.
MRArrayRef MRArrayCreate(MRAllocatorRef allocator, const void* const* values, MRIndex count,
                         const MRElementProcedures* procedures);
MRArrayRef MRArrayCreateCopy(MRAllocatorRef allocator, MRArrayRef array);

// The capacity says how many values will come; there is room for more. 0: not known.
MRMutableArrayRef MRArrayCreateMutable(MRAllocatorRef allocator, MRIndex capacity,
                                       const MRElementProcedures* procedures);
MRMutableArrayRef MRArrayCreateMutableCopy(MRAllocatorRef allocator, MRArrayRef array);

MRIndex MRArrayGetCount(MRArrayRef array);
const void* MRArrayGetValueAtIndex(MRArrayRef array, MRIndex index);
void MRArrayGetValues(MRArrayRef array, MRRange range, const void** out);

// The place of the first value in the whole array that equals this one, or -1.
MRIndex MRArrayGetFirstIndexOfValue(MRArrayRef array, const void* value);

void MRArrayAppendValue(MRMutableArrayRef array, const void* value);
void MRArrayInsertValueAtIndex(MRMutableArrayRef array, MRIndex index, const void* value);

// Replaces a value; the index after the last one appends.
void MRArraySetValueAtIndex(MRMutableArrayRef array, MRIndex index, const void* value);
void MRArrayRemoveValueAtIndex(MRMutableArrayRef array, MRIndex index);
void MRArrayRemoveAllValues(MRMutableArrayRef array);
void MRArrayExchangeValues(MRMutableArrayRef array, MRIndex a, MRIndex b);

// Sorts a range. Equal values keep their order; all do when memory is short.
void MRArraySortValues(MRMutableArrayRef array, MRRange range, MRComparison comparison, void* context);

// Searches a sorted range: the index of the first value that is not less than this one, which is the value's
// own or the place where it belongs.
MRIndex MRArrayBinarySearch(MRArrayRef array, MRRange range, const void* value, MRComparison comparison,
                            void* context);
}
