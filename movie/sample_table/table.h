// The sample table's record, and what its files share.
#pragma once

#include "host/limited.h"
#include "host/mirel/runtime.h"
#include "kinemo/sample_table.h"
#include "movie/sample_table/entries.h"
#include "movie/sample_table/run_size.h"

// Handles with a number each: the media's own ID of a sample description, or the type of a data reference.
struct NumberedHandle {
  std::uint32_t number;
  Handle handle;
  std::size_t hash;  // of what equal ones have in common: a film can have thousands
};
struct NumberedHandles {
  std::uint32_t count;
  NumberedHandle* items;
  std::uint32_t capacity;
};

struct OpaqueKMSampleTable : MRObject {
  TimeScale timeScale;
  SampleTableEntries entries;

  NumberedHandles descriptions, dataRefs;
  KMMetaDataContext metaData;

  // Of entries from 1 on.
  bool hasEntries(std::uint32_t first, std::uint32_t count) const {
    return first >= 1 && std::uint64_t{first} + count <= std::uint64_t{entries.count()} + 1;
  }
  bool hasEntry(std::uint32_t index) const { return index >= 1 && index <= entries.count(); }
};

// --- Operations that only the library itself sees

// The entries are not numbered.
[[nodiscard]] OSErr KMSampleTableCreateMutableFromSampleRefs(MRAllocatorRef allocator, TimeScale scale,
                                                             std::uint32_t count,
                                                             const SampleRefRecord* references,
                                                             KMSampleTable* table);
[[nodiscard]] OSErr KMSampleTableGetAnyDataOffsetNeeds64Bits(KMSampleTable table, std::uint32_t firstEntry,
                                                             std::uint32_t entryCount, bool* result);
void KMSampleTableSetMetaData(KMSampleTable table, KMMetaDataContext metaData);

// --- Shared by the files of this folder

// The entry for a run of samples without a number, a description or a display offset.
KMSampleTableEntry entryFor(const SampleRefRecord& reference);

inline std::uint32_t sizePerSample(const KMSampleTableEntry& entry) {
  return entry.dataSize / entry.numberOfSamples;
}

// Lets `change(entry, i)` write to entries, of which the first one counts from 1 and has an i of 0. After an error
// none has changed.
template <typename Change>
[[nodiscard]] OSErr changeEntries(OpaqueKMSampleTable& table, std::uint32_t first, std::uint32_t count,
                                  Change change) {
  const std::uint32_t begin = first - 1, end = begin + count;
  if (count == 0) return noErr;
  const std::uint32_t start = SampleTableEntries::blockStart(begin);
  if (start == SampleTableEntries::blockStart(end - 1)) {
    KMSampleTableEntry* const entry = table.entries.change(begin);
    for (std::uint32_t i = 0; entry && i < count; ++i) change(entry[i], i);
    return entry ? noErr : memFullErr;
  }
  SampleTableEntries changed(table.allocator);
  const std::uint32_t wholeEnd = std::min(
      table.entries.count(), SampleTableEntries::blockStart(end - 1) + SampleTableEntries::blockSize);
  for (std::uint32_t i = start; i < wholeEnd; ++i) {
    KMSampleTableEntry entry = table.entries.unnumbered(i);
    if (i >= begin && i < end) change(entry, i - begin);
    if (const OSErr error = changed.add(entry)) return error;
  }
  return table.entries.replace(start, false, changed);
}

// Disposes of the handles and of their list.
void disposeHandles(OpaqueKMSampleTable& table, NumberedHandles& handles);

MRStringRef kmSampleTableCopyFormattingDesc(MRTypeRef table, MRDictionaryRef options);
MRStringRef kmSampleTableCopyDebugDesc(MRTypeRef table);
