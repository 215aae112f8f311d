// Filling a sample table with many entries at once, for media handlers. See kinemo/sample_table.h.
#pragma once

#include "kinemo/sample_table.h"

extern "C" {

// Lets the table have that many entries without moving, until this is called with 0.
OSErr KMSampleTableReserveEntries(KMSampleTable table, std::uint32_t count);

// Adds copies of entries, with the numbers of their descriptions. What is derived is worked out anew. They
// must not lie in the table itself.
OSErr KMSampleTableAddEntries(KMSampleTable table, std::uint32_t count, const KMSampleTableEntry* entries,
                              std::uint32_t* firstEntry);
}
