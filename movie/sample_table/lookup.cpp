// Finding samples by their number.
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/run_size.h"
#include "movie/sample_table/table.h"

namespace {

// A value of the entry that holds the sample, or 0.
template <typename Read>
auto ofSample(KMSampleTable table, std::int64_t sampleNum, Read read) {
  // The entry is copied, because the reference from findSample holds only until the next search.
  // Without a table the empty FoundEntry has index 0, just like a sample that wasn't found.
  const FoundEntry found = table ? table->entries.findSample(sampleNum) : FoundEntry{};
  return found.index ? read(found.entry) : 0;
}

// Compares only the attributes whose bits are set. Contiguity is left to the caller, since it
// depends on where the data before an entry ends and not on two entries alone.
bool differ(const KMSampleTableEntry& a, const KMSampleTableEntry& b, std::uint32_t attributes) {
  return ((attributes & kmSampleTableSizePerSample) && sizePerSample(a) != sizePerSample(b)) ||
         ((attributes & kmSampleTableDecodeDuration) && a.decodeDuration != b.decodeDuration) ||
         ((attributes & kmSampleTableDisplayOffset) && a.displayOffset != b.displayOffset) ||
         ((attributes & kmSampleTableDescriptionID) && a.descriptionID != b.descriptionID) ||
         ((attributes & kmSampleTableSampleFlags) && a.sampleFlags != b.sampleFlags);
}

}  // namespace

// Adds the bytes of the samples that precede this one in its entry. If the entry starts with
// sample 11 at offset 1000 and each sample has 100 bytes, sample 13 has two before it and lies at
// 1200.
std::int64_t KMSampleTableGetDataOffset(KMSampleTable table, std::int64_t sampleNum) {
  const FoundEntry found = table ? table->entries.findSample(sampleNum) : FoundEntry{};
  if (!found.index) return 0;
  return limitedSum(found.entry.dataOffset,
                    bytesOfFirst(found.entry, sampleNum - found.entry.firstSampleNum));
}
std::uint32_t KMSampleTableGetDataSizePerSample(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, sizePerSample);
}
std::int64_t KMSampleTableGetDecodeDuration(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return +entry.decodeDuration; });
}
std::int64_t KMSampleTableGetDisplayOffset(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return +entry.displayOffset; });
}
std::int32_t KMSampleTableGetSampleDescriptionID(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.descriptionID; });
}
std::uint32_t KMSampleTableGetSampleFlags(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.sampleFlags; });
}

// Walks on from the entry that holds the sample until one differs from it, and answers the first
// sample number there. If none differs, that is the number after the last sample. With entries of
// 5, 5 and 3 samples, of which only the third differs, sample 2 gives 6, then 11.
OSErr KMSampleTableGetNextAttributeChange(KMSampleTable table, std::int64_t sampleNum,
                                          std::uint32_t attributes, std::int64_t* nextSampleNum) {
  if (nextSampleNum) *nextSampleNum = 0;
  const FoundEntry found = table ? table->entries.findSample(sampleNum) : FoundEntry{};
  if (!found.index) return noSuchSample;
  std::int64_t next = found.entry.firstSampleNum + found.entry.numberOfSamples;
  // Without attributes every entry counts as a change, so the end of this one is the answer.
  if (attributes != 0) {
    std::int64_t dataEnd = limitedSum(found.entry.dataOffset, found.entry.dataSize);
    for (const KMSampleTableEntry& entry : EntryRange(table, found.index + 1)) {
      // An entry without samples can't be where a sample changes, so neither its fields nor its
      // offset end the run.
      if (entry.numberOfSamples == 0) continue;
      // Compared with the entry found at the start, not with the one before.
      if (differ(found.entry, entry, attributes)) break;
      // Data from 1000 with 500 bytes has to go on at exactly 1500.
      if ((attributes & kmSampleTableContiguity) && entry.dataOffset != dataEnd) break;
      dataEnd = limitedSum(dataEnd, entry.dataSize);
      next += entry.numberOfSamples;
    }
  }
  if (nextSampleNum) *nextSampleNum = next;
  return noErr;
}

// A sample that no entry holds is no error here: the answer is noErr with index 0, which callers
// have to look for.
OSErr KMSampleTableSampleNumToEntryIndex(KMSampleTable table, std::int64_t sampleNum,
                                         std::uint32_t* entryIndex, std::int64_t* firstSampleNum) {
  if (!table) return paramErr;
  const FoundEntry& found = table->entries.findSample(sampleNum);
  if (entryIndex) *entryIndex = found.index;
  if (firstSampleNum) *firstSampleNum = found.entry.firstSampleNum;
  return noErr;
}

OSErr KMSampleTableEntryIndexToSampleNum(KMSampleTable table, std::uint32_t entryIndex,
                                         std::int64_t* sampleNum) {
  const bool isThere = table && table->hasEntry(entryIndex);
  // The subscript numbers a stale table first, which `unnumbered` would not do.
  if (sampleNum) *sampleNum = isThere ? table->entries[entryIndex - 1].firstSampleNum : 0;
  return isThere ? noErr : paramErr;
}

OSErr KMSampleTableEntryRangeToSampleNumRange(KMSampleTable table, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, std::int64_t* firstSampleNum,
                                              std::int64_t* lastSampleNum) {
  // This writes the first number even if the range as a whole turns out to be invalid below.
  const OSErr error = KMSampleTableEntryIndexToSampleNum(table, firstEntry, firstSampleNum);
  const bool valid = !error && entryCount > 0 && table->hasEntries(firstEntry, entryCount);
  if (lastSampleNum) {
    // Entries 2 to 4 have their last one at 2 + 3 - 2 = 3, counted from 0. The substitute for an
    // invalid range gives 1 + 0 - 1 = 0.
    const KMSampleTableEntry last =
        valid ? table->entries[firstEntry + entryCount - 2] : KMSampleTableEntry{.firstSampleNum = 1};
    *lastSampleNum = last.firstSampleNum + last.numberOfSamples - 1;
  }
  return valid ? noErr : paramErr;
}

OSErr KMSampleTableFindEntry(KMSampleTable table, std::int64_t sampleNum, KMSampleTableEntry* entry,
                             std::uint32_t* entryIndex) {
  if (!table || !entry || !entryIndex) return paramErr;
  // Both results are written even when nothing is found; the index is 0 then.
  const FoundEntry& found = table->entries.findSample(sampleNum);
  *entry = found.entry;
  *entryIndex = found.index;
  return found.index ? noErr : noSuchSample;
}
