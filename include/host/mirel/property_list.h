// Property lists: trees of dictionaries, arrays and plain values, kept as XML text.
#pragma once

#include "host/mirel/data.h"
#include "host/mirel/object.h"
#include "host/mirel/string.h"

// What of a list that was read can be changed.
enum MRPropertyListOptions : std::uint32_t {
  kMRPropertyListImmutable = 0,
  kMRPropertyListMutableContainers = 1,
  kMRPropertyListMutableContainersAndLeaves = 2,  // strings and data too
};

extern "C" {

// Reads a property list: strings, numbers, Booleans, data, dates, arrays and dictionaries with string keys.
// Whole numbers come back as 32-bit numbers when they fit, else as 64-bit ones, real numbers as 64-bit
// floats.
//
// Anything else gives NULL, and a string that says what is wrong if an address for it is given; the caller
// releases it. Lists that are nested more than 512 deep are refused. Nothing is fetched for a document type.
// Where the host was built without expat, as on the 32-bit machine, every list is refused.
MRTypeRef MRPropertyListCreateFromXMLData(MRAllocatorRef allocator, MRDataRef xml, std::uint32_t options,
                                          MRStringRef* error);

// The list as XML text in UTF-8, or NULL when it is not valid.
MRDataRef MRPropertyListCreateXMLData(MRAllocatorRef allocator, MRTypeRef list);

// Whether a tree can be written: only the kinds of value above, only strings as keys, at most 512 deep.
bool MRPropertyListIsValid(MRTypeRef list);
}
