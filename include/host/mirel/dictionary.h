// Dictionaries: values under keys. Keys and values are as wide as an address.
#pragma once

#include "host/mirel/elements.h"

using MRDictionaryVisitor = void (*)(const void* key, const void* value, void* context);

// Entries are visited and listed in the order in which their keys were added.
extern "C" {

MRTypeID MRDictionaryGetTypeID();

// `&kMRObjectElements` makes it hold objects, NULL plain words. Of two equal keys the first one counts.
MRDictionaryRef MRDictionaryCreate(MRAllocatorRef allocator, const void* const* keys,
                                   const void* const* values, MRIndex count,
                                   const MRElementProcedures* keyProcedures,
                                   const MRElementProcedures* valueProcedures);
MRDictionaryRef MRDictionaryCreateCopy(MRAllocatorRef allocator, MRDictionaryRef dictionary);

// The capacity says how many entries will come; there is room for more. 0: not known.
MRMutableDictionaryRef MRDictionaryCreateMutable(MRAllocatorRef allocator, MRIndex capacity,
                                                 const MRElementProcedures* keyProcedures,
                                                 const MRElementProcedures* valueProcedures);
MRMutableDictionaryRef MRDictionaryCreateMutableCopy(MRAllocatorRef allocator, MRDictionaryRef dictionary);

MRIndex MRDictionaryGetCount(MRDictionaryRef dictionary);
const void* MRDictionaryGetValue(MRDictionaryRef dictionary, const void* key);  // NULL when absent

// Whether the key is there, for values that may be 0. `value` may be NULL.
bool MRDictionaryGetValueIfPresent(MRDictionaryRef dictionary, const void* key, const void** value);

// All entries, into arrays with room for GetCount of them. Either may be NULL.
void MRDictionaryGetKeysAndValues(MRDictionaryRef dictionary, const void** keys, const void** values);

// Calls the visitor for each entry. It may change the dictionary: an entry that it removes is not visited any
// more, one that it adds is not visited yet.
void MRDictionaryApply(MRDictionaryRef dictionary, MRDictionaryVisitor visitor, void* context);

void MRDictionaryAddValue(MRMutableDictionaryRef dictionary, const void* key,
                          const void* value);  // keeps an old one
void MRDictionarySetValue(MRMutableDictionaryRef dictionary, const void* key,
                          const void* value);  // adds or replaces
void MRDictionaryReplaceValue(MRMutableDictionaryRef dictionary, const void* key,
                              const void* value);  // only an old one
void MRDictionaryRemoveValue(MRMutableDictionaryRef dictionary, const void* key);
}
