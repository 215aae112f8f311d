// The sample table's record, and what its files share.
#pragma once

#include "host/mirel/runtime.h"
#include "kinemo/sample_table.h"
#include "movie/sample_table/limited.h"
#include "movie/sample_table/run_size.h"

// Handles with a number each: the media's own ID of a sample description, or the type of a data reference.
struct NumberedHandle {
  std::uint32_t number;
  Handle handle;
};
struct NumberedHandles {
  std::uint32_t count;
  NumberedHandle* items;
  std::uint32_t capacity;
};

struct OpaqueKMSampleTable : MRObject {
  TimeScale timeScale;

  // Derived from the entries, as are the numbers in these. Whoever changes an entry marks all that as stale,
  // and whoever reads any of it calls upToDate() first.
  bool isStale;
  std::int64_t totalSampleCount, totalDecodeDuration;
  bool displayOffsetsKnown, anyNonZeroDisplayOffsets;
  bool timesNeverFall;  // from one entry to the next: searches by time may halve the table

  std::uint32_t entryCount;
  KMSampleTableEntry* entries;
  std::uint32_t entryCapacity, reservedEntries;
  std::uint32_t lastEntryIndex;  // where the last search for a sample ended, from 1; 0 for none

  NumberedHandles descriptions, dataRefs;
  KMMetaDataContext metaData;

  KMSampleTableEntry* begin() { return entries; }
  KMSampleTableEntry* end() { return entries + entryCount; }

  // NULL for an entry that there is not.
  KMSampleTableEntry* entry(std::uint32_t index) {
    return index >= 1 && index <= entryCount ? entries + (index - 1) : nullptr;
  }
  bool hasEntries(std::uint32_t first, std::uint32_t count) const {
    return first >= 1 && std::uint64_t{first} + count <= std::uint64_t{entryCount} + 1;
  }
};

// --- Operations that only the library itself sees

// The entries are not numbered.
OSErr KMSampleTableCreateMutableFromSampleRefs(MRAllocatorRef allocator, TimeScale scale, std::uint32_t count,
                                               const SampleRefRecord* references, KMSampleTable* table);
OSErr KMSampleTableGetAnyDataOffsetNeeds64Bits(KMSampleTable table, std::uint32_t firstEntry,
                                               std::uint32_t entryCount, bool* result);
void KMSampleTableSetMetaData(KMSampleTable table, KMMetaDataContext metaData);

// --- Shared by the files of this folder

// Gives the table that many entries; new ones are all 0. After an error the table is as it was.
OSErr kmResizeSampleTable(KMSampleTable table, std::uint64_t count);
// The same for a caller who sets all new ones at once.
OSErr resizeWithoutClearing(KMSampleTable table, std::uint64_t count);

// Works out anew what is derived.
void renumber(OpaqueKMSampleTable& table);
inline OpaqueKMSampleTable& upToDate(OpaqueKMSampleTable& table) {
  if (table.isStale) renumber(table);
  return table;
}

// The entry for a run of samples without a number, a description or a display offset.
KMSampleTableEntry entryFor(const SampleRefRecord& reference);

inline std::int64_t durationOf(const KMSampleTableEntry& entry) {
  return limitedProduct(entry.numberOfSamples, entry.decodeDuration);
}
inline std::uint32_t sizePerSample(const KMSampleTableEntry& entry) {
  return entry.dataSize / entry.numberOfSamples;
}

// The entry that holds a sample, and its first sample. `entry` is NULL when there is no such sample.
struct FoundEntry {
  KMSampleTableEntry* entry;
  std::int64_t firstSampleNum;
};
FoundEntry findSample(OpaqueKMSampleTable& table, std::int64_t sampleNum);

// Disposes of the handles and of their list.
void disposeHandles(OpaqueKMSampleTable& table, NumberedHandles& handles);

MRStringRef kmSampleTableCopyFormattingDesc(MRTypeRef table, MRDictionaryRef options);
MRStringRef kmSampleTableCopyDebugDesc(MRTypeRef table);
