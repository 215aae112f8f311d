// Finding samples by their number.
#include <algorithm>

#include "movie/sample_table/table.h"

namespace {

// A value of the entry that holds the sample, or 0.
template <typename Read>
auto ofSample(KMSampleTable table, std::int64_t sampleNum, Read read) {
  const FoundEntry found = table ? findSample(*table, sampleNum) : FoundEntry{};
  return found.entry ? read(*found.entry) : 0;
}

bool differ(const KMSampleTableEntry& a, const KMSampleTableEntry& b, std::uint32_t attributes) {
  return ((attributes & kmSampleTableSizePerSample) && sizePerSample(a) != sizePerSample(b)) ||
         ((attributes & kmSampleTableDecodeDuration) && a.decodeDuration != b.decodeDuration) ||
         ((attributes & kmSampleTableDisplayOffset) && a.displayOffset != b.displayOffset) ||
         ((attributes & kmSampleTableDescriptionID) && a.descriptionID != b.descriptionID) ||
         ((attributes & kmSampleTableSampleFlags) && a.sampleFlags != b.sampleFlags);
}

}  // namespace

FoundEntry findSample(OpaqueKMSampleTable& table, std::int64_t sampleNum) {
  if (sampleNum < 1 || sampleNum > upToDate(table).totalSampleCount) {
    table.lastEntryIndex = 0;
    return {};
  }
  // Most searches are for the next sample.
  for (const std::uint32_t index : {table.lastEntryIndex, table.lastEntryIndex + 1}) {
    KMSampleTableEntry* entry = table.entry(index);
    if (entry && sampleNum >= entry->firstSampleNum &&
        sampleNum - entry->firstSampleNum < entry->numberOfSamples) {
      table.lastEntryIndex = index;
      return {entry, entry->firstSampleNum};
    }
  }
  KMSampleTableEntry* const next =
      std::upper_bound(table.begin(), table.end(), sampleNum,
                       [](std::int64_t number, const auto& entry) { return number < entry.firstSampleNum; });
  table.lastEntryIndex = static_cast<std::uint32_t>(next - table.entries);
  return {next - 1, next[-1].firstSampleNum};
}

std::int64_t KMSampleTableGetDataOffset(KMSampleTable table, std::int64_t sampleNum) {
  const FoundEntry found = table ? findSample(*table, sampleNum) : FoundEntry{};
  if (!found.entry) return 0;
  return limitedSum(found.entry->dataOffset, bytesOfFirst(*found.entry, sampleNum - found.firstSampleNum));
}
std::uint32_t KMSampleTableGetDataSizePerSample(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, sizePerSample);
}
std::int64_t KMSampleTableGetDecodeDuration(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.decodeDuration; });
}
std::int64_t KMSampleTableGetDisplayOffset(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.displayOffset; });
}
std::int32_t KMSampleTableGetSampleDescriptionID(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.descriptionID; });
}
std::uint32_t KMSampleTableGetSampleFlags(KMSampleTable table, std::int64_t sampleNum) {
  return ofSample(table, sampleNum, [](const auto& entry) { return entry.sampleFlags; });
}

OSErr KMSampleTableGetNextAttributeChange(KMSampleTable table, std::int64_t sampleNum,
                                          std::uint32_t attributes, std::int64_t* nextSampleNum) {
  if (nextSampleNum) *nextSampleNum = 0;
  const FoundEntry found = table ? findSample(*table, sampleNum) : FoundEntry{};
  if (!found.entry) return noSuchSample;
  std::int64_t next = found.firstSampleNum + found.entry->numberOfSamples;
  if (attributes != 0) {
    std::int64_t dataEnd = limitedSum(found.entry->dataOffset, found.entry->dataSize);
    const KMSampleTableEntry* entry = found.entry + 1;
    for (; entry != table->end(); ++entry) {
      if (entry->numberOfSamples == 0) continue;
      if (differ(*found.entry, *entry, attributes)) break;
      if ((attributes & kmSampleTableContiguity) && entry->dataOffset != dataEnd) break;
      dataEnd = limitedSum(dataEnd, entry->dataSize);
      next += entry->numberOfSamples;
    }
    if (entry == table->end()) next = table->totalSampleCount + 1;
  }
  if (nextSampleNum) *nextSampleNum = next;
  return noErr;
}

OSErr KMSampleTableSampleNumToEntryIndex(KMSampleTable table, std::int64_t sampleNum,
                                         std::uint32_t* entryIndex, std::int64_t* firstSampleNum) {
  if (!table) return paramErr;
  const FoundEntry found = findSample(*table, sampleNum);
  if (entryIndex) *entryIndex = table->lastEntryIndex;
  if (firstSampleNum) *firstSampleNum = found.firstSampleNum;
  return noErr;
}

OSErr KMSampleTableEntryIndexToSampleNum(KMSampleTable table, std::uint32_t entryIndex,
                                         std::int64_t* sampleNum) {
  const KMSampleTableEntry* entry = table ? upToDate(*table).entry(entryIndex) : nullptr;
  if (sampleNum) *sampleNum = entry ? entry->firstSampleNum : 0;
  return entry ? noErr : paramErr;
}

OSErr KMSampleTableEntryRangeToSampleNumRange(KMSampleTable table, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, std::int64_t* firstSampleNum,
                                              std::int64_t* lastSampleNum) {
  const OSErr error = KMSampleTableEntryIndexToSampleNum(table, firstEntry, firstSampleNum);
  const bool valid = !error && entryCount > 0 && table->hasEntries(firstEntry, entryCount);
  if (lastSampleNum) {
    const KMSampleTableEntry* last = valid ? table->entry(firstEntry + entryCount - 1) : nullptr;
    *lastSampleNum = last ? last->firstSampleNum + last->numberOfSamples - 1 : 0;
  }
  return valid ? noErr : paramErr;
}
