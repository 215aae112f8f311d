// Adding entries.
#include <algorithm>
#include <utility>

#include "kinemo/own_plug_ins/sample_table_filling.h"
#include "movie/sample_table/table.h"

namespace {

// Numbers the entries from `first` on, which have just been added behind numbered ones.
void numberFrom(OpaqueKMSampleTable& table, KMSampleTableEntry* first) {
  if (table.isStale) {
    renumber(table);
    return;
  }
  for (KMSampleTableEntry* entry = first; entry != table.end(); ++entry) {
    entry->firstSampleNum = table.totalSampleCount + 1;
    entry->firstDecodeTime = table.totalDecodeDuration;
    table.totalSampleCount += entry->numberOfSamples;
    table.totalDecodeDuration = limitedSum(table.totalDecodeDuration, durationOf(*entry));
    if (entry->decodeDuration < 0) table.timesNeverFall = false;
  }
}

}  // namespace

OSErr KMSampleTableReserveEntries(KMSampleTable table, std::uint32_t count) {
  if (!table) return paramErr;
  const std::uint32_t before = std::exchange(table->reservedEntries, count);
  const OSErr error = kmResizeSampleTable(table, table->entryCount);
  if (error) table->reservedEntries = before;
  return error;
}

OSErr KMSampleTableSetNumberOfEntries(KMSampleTable table, std::uint32_t count) {
  if (!table) return paramErr;
  const std::uint32_t before = table->entryCount;
  const OSErr error = kmResizeSampleTable(table, count);
  if (!error && count != before) table->isStale = true;
  return error;
}

OSErr KMSampleTableAddEntry(KMSampleTable table, std::int64_t dataOffset, std::uint32_t dataSize,
                            std::int64_t decodeDuration, std::int64_t displayOffset,
                            std::uint32_t numberOfSamples, std::uint32_t sampleFlags,
                            std::uint32_t* entryIndex) {
  if (!table) return paramErr;
  if (const OSErr error = resizeWithoutClearing(table, std::uint64_t{table->entryCount} + 1)) return error;
  KMSampleTableEntry& entry = table->end()[-1];
  entry = {.dataOffset = dataOffset,
           .dataSize = dataSize,
           .decodeDuration = decodeDuration,
           .displayOffset = displayOffset,
           .numberOfSamples = numberOfSamples,
           .sampleFlags = sampleFlags};
  table->anyNonZeroDisplayOffsets |= displayOffset != 0;
  numberFrom(*table, &entry);
  if (entryIndex) *entryIndex = table->entryCount;
  return noErr;
}

OSErr KMSampleTableAddEntries(KMSampleTable table, std::uint32_t count, const KMSampleTableEntry* entries,
                              std::uint32_t* firstEntry) {
  if (!table || (count > 0 && !entries)) return paramErr;
  const std::uint32_t before = table->entryCount;
  if (const OSErr error = resizeWithoutClearing(table, std::uint64_t{before} + count)) return error;
  KMSampleTableEntry* const added = table->entries + before;
  std::copy_n(entries, count, added);
  table->anyNonZeroDisplayOffsets |=
      std::any_of(added, added + count, [](const auto& entry) { return entry.displayOffset != 0; });
  numberFrom(*table, added);
  if (firstEntry) *firstEntry = before + 1;
  return noErr;
}

OSErr KMSampleTableAddSampleReferences(KMSampleTable table, std::int64_t dataOffset,
                                       std::uint32_t dataSizePerSample, std::int64_t decodeDurationPerSample,
                                       std::int64_t displayOffset, std::int64_t numberOfSamples,
                                       std::uint32_t sampleFlags, std::int32_t descriptionID,
                                       std::int64_t* firstSampleNum) {
  // One entry has room for 32 bits of samples and of bytes.
  if (numberOfSamples < 0 || numberOfSamples > UINT32_MAX ||
      static_cast<std::uint64_t>(numberOfSamples) * dataSizePerSample > UINT32_MAX) {
    return paramErr;
  }
  const auto count = static_cast<std::uint32_t>(numberOfSamples);
  const OSErr error =
      KMSampleTableAddEntry(table, dataOffset, count * dataSizePerSample, decodeDurationPerSample,
                            displayOffset, count, sampleFlags, nullptr);
  if (error) return error;
  KMSampleTableEntry& entry = table->end()[-1];
  entry.descriptionID = descriptionID;
  if (firstSampleNum) *firstSampleNum = entry.firstSampleNum;
  return noErr;
}

OSErr KMSampleTableAddEntriesFromSampleRefs(KMSampleTable table, std::uint32_t count,
                                            const SampleRefRecord* references, std::uint32_t* firstEntry) {
  if (!table) return paramErr;
  if (count == 0) return noErr;
  if (!references) return paramErr;
  const std::uint32_t before = table->entryCount;
  if (const OSErr error = resizeWithoutClearing(table, std::uint64_t{before} + count)) return error;
  KMSampleTableEntry* added = table->entries + before;
  for (std::uint32_t i = 0; i < count; ++i) added[i] = entryFor(references[i]);
  numberFrom(*table, added);
  if (firstEntry) *firstEntry = before + 1;
  return noErr;
}
