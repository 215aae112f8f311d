// Many entries of a sample table at once, for media handlers. See kinemo/sample_table.h; whoever goes through
// all entries has entry_range.h.
#pragma once

#include "kinemo/sample_table.h"

extern "C" {

// Adds copies of entries, with the numbers of their descriptions. What is derived is worked out anew. They
// must not lie in the table itself.
OSErr KMSampleTableAddEntries(KMSampleTable table, std::uint32_t count, const KMSampleTableEntry* entries,
                              std::uint32_t* firstEntry);

// Copies entries out of the table.
OSErr KMSampleTableCopyEntries(KMSampleTable table, std::uint32_t firstEntry, std::uint32_t count,
                               KMSampleTableEntry* entries);

// The entry that holds a sample, or a decode time, and its number.
OSErr KMSampleTableFindEntry(KMSampleTable table, std::int64_t sampleNum, KMSampleTableEntry* entry,
                             std::uint32_t* entryIndex);
OSErr KMSampleTableFindEntryAtDecodeTime(KMSampleTable table, std::int64_t decodeTime,
                                         KMSampleTableEntry* entry, std::uint32_t* entryIndex);

// Lets all times count in another scale, with the same numbers.
OSErr KMSampleTableReplaceTimeScale(KMSampleTable table, TimeScale scale);
}
