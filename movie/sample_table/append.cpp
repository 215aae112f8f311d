// Adding entries.
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/table.h"

// The count is the new total, not a difference: with 5 entries, 8 adds 3 empty ones, and 2 keeps
// the first 2. An equal count changes nothing.
OSErr KMSampleTableSetNumberOfEntries(KMSampleTable table, std::uint32_t count) {
  if (!table) return paramErr;
  const std::uint32_t before = table->entries.count();
  if (count > before) return table->entries.addEmpty(count - before);
  if (count < before) table->entries.cut(count);
  return noErr;
}

// The index handed back counts from 1, so the new entry's index is the count after adding. The
// description ID is no parameter here and keeps its default in the entry.
OSErr KMSampleTableAddEntry(KMSampleTable table, std::int64_t dataOffset, std::uint32_t dataSize,
                            std::int64_t decodeDuration, std::int64_t displayOffset,
                            std::uint32_t numberOfSamples, std::uint32_t sampleFlags,
                            std::uint32_t* entryIndex) {
  if (!table) return paramErr;
  const KMSampleTableEntry entry{.dataOffset = dataOffset,
                                 .dataSize = dataSize,
                                 .decodeDuration = decodeDuration,
                                 .displayOffset = displayOffset,
                                 .numberOfSamples = numberOfSamples,
                                 .sampleFlags = sampleFlags};
  const OSErr error = table->entries.add(entry);
  if (!error && entryIndex) *entryIndex = table->entries.count();
  return error;
}

OSErr KMSampleTableAddEntries(KMSampleTable table, std::uint32_t count, const KMSampleTableEntry* entries,
                              std::uint32_t* firstEntry) {
  // A null array is fine as long as the count is 0.
  if (!table || (count > 0 && !entries)) return paramErr;
  const std::uint32_t before = table->entries.count();
  const OSErr error = table->entries.add(entries, count);
  // With 5 entries before and 3 added, the first new one is 6. If none were added, this index lies
  // one past the end.
  if (!error && firstEntry) *firstEntry = before + 1;
  return error;
}

OSErr KMSampleTableAddSampleReferences(KMSampleTable table, std::int64_t dataOffset,
                                       std::uint32_t dataSizePerSample, std::int64_t decodeDurationPerSample,
                                       std::int64_t displayOffset, std::int64_t numberOfSamples,
                                       std::uint32_t sampleFlags, std::int32_t descriptionID,
                                       std::int64_t* firstSampleNum) {
  // One entry has room for 32 bits of samples and of bytes.
  if (numberOfSamples < 0 || numberOfSamples > UINT32_MAX ||
      static_cast<std::uint64_t>(numberOfSamples) * dataSizePerSample > UINT32_MAX) {
    // Negative counts must be ruled out before the cast, which would make them huge. The product
    // cannot overflow in 64 bits, since both factors fit in 32. For example, 70000 samples of
    // 70000 bytes make 4900000000 bytes, more than 4294967295, and are refused.
    return paramErr;
  }
  if (!table) return paramErr;
  const auto count = static_cast<std::uint32_t>(numberOfSamples);
  // Has to be read before adding, as the new entry raises the sample count: with 100 samples in
  // the table, the first new one is number 101.
  const std::int64_t first = table->entries.sampleCount() + 1;
  const OSErr error = table->entries.add({.descriptionID = descriptionID,
                                          .dataOffset = dataOffset,
                                          .dataSize = count * dataSizePerSample,
                                          .decodeDuration = decodeDurationPerSample,
                                          .displayOffset = displayOffset,
                                          .numberOfSamples = count,
                                          .sampleFlags = sampleFlags});
  if (!error && firstSampleNum) *firstSampleNum = first;
  return error;
}

OSErr KMSampleTableAddEntriesFromSampleRefs(KMSampleTable table, std::uint32_t count,
                                            const SampleRefRecord* references, std::uint32_t* firstEntry) {
  if (!table) return paramErr;
  // Nothing to add is a success, but firstEntry is then left untouched.
  if (count == 0) return noErr;
  if (!references) return paramErr;
  const std::uint32_t before = table->entries.count();
  for (std::uint32_t i = 0; i < count; ++i) {
    if (const OSErr error = table->entries.add(entryFor(references[i]))) {
      // All or nothing: if the third reference fails in a table that had 5 entries, the two
      // already added are cut off again.
      table->entries.cut(before);
      return error;
    }
  }
  if (firstEntry) *firstEntry = before + 1;
  return noErr;
}
