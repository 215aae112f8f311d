// What a table says of all or some of its entries.
#include <algorithm>

#include "movie/sample_table/table.h"

namespace {

// Stores whether any entry of the range fits the condition.
template <typename Condition>
OSErr anyEntry(KMSampleTable table, std::uint32_t first, std::uint32_t count, bool* result,
               Condition condition) {
  const bool valid = table && table->hasEntries(first, count);
  if (result) {
    *result =
        valid && std::any_of(table->entries + (first - 1), table->entries + (first - 1) + count, condition);
  }
  return valid ? noErr : paramErr;
}

}  // namespace

std::uint32_t KMSampleTableGetNumberOfEntries(KMSampleTable table) { return table ? table->entryCount : 0; }
std::int64_t KMSampleTableGetNumberOfSamples(KMSampleTable table) {
  return table ? upToDate(*table).totalSampleCount : 0;
}

std::int64_t KMSampleTableGetTotalDecodeDuration(KMSampleTable table, OSErr* error) {
  if (error) *error = table ? noErr : paramErr;
  std::int64_t total = 0;
  if (table) {
    for (const KMSampleTableEntry& entry : *table) total = limitedSum(total, durationOf(entry));
  }
  return total;
}

const KMSampleTableEntry* KMSampleTableGetEntriesPtr(KMSampleTable table, std::uint32_t* format) {
  if (format) *format = 1;
  return table && table->entryCount ? upToDate(*table).entries : nullptr;
}

OSErr KMSampleTableGetMinAndMaxDisplayOffsets(KMSampleTable table, std::int64_t* minimum,
                                              std::int64_t* maximum) {
  if (!table || (!minimum && !maximum) || !table->entryCount) return paramErr;
  const auto [least, most] =
      std::minmax_element(table->begin(), table->end(),
                          [](const auto& a, const auto& b) { return a.displayOffset < b.displayOffset; });
  if (minimum) *minimum = least->displayOffset;
  if (maximum) *maximum = most->displayOffset;
  return noErr;
}

OSErr KMSampleTableGetMinAndMaxRelativeDisplayTimes(KMSampleTable table, std::int64_t* minimum,
                                                    std::int64_t* maximum) {
  if (!table || (!minimum && !maximum) || !table->entryCount) return paramErr;
  std::int64_t decodeTime = 0, earliest = 0, latest = 0;
  bool any = false;
  for (const KMSampleTableEntry& entry : *table) {
    if (entry.numberOfSamples == 0) continue;
    const std::int64_t toLast = limitedProduct(entry.numberOfSamples - 1, entry.decodeDuration);
    const std::int64_t first = limitedSum(decodeTime, entry.displayOffset), last = limitedSum(first, toLast);
    earliest = any ? std::min(earliest, first) : first;
    latest = any ? std::max(latest, last) : last;
    any = true;
    decodeTime = limitedSum(decodeTime, durationOf(entry));
  }
  if (minimum) *minimum = earliest;
  if (maximum) *maximum = latest;
  return noErr;
}

OSErr KMSampleTableGetAny64BitDataOffsetsExist(KMSampleTable table, std::uint32_t firstEntry,
                                               std::uint32_t entryCount, bool* result) {
  return anyEntry(table, firstEntry, entryCount, result,
                  [](const auto& entry) { return entry.dataOffset >> 32 != 0; });
}

OSErr KMSampleTableGetAnyDataOffsetNeeds64Bits(KMSampleTable table, std::uint32_t firstEntry,
                                               std::uint32_t entryCount, bool* result) {
  return KMSampleTableGetAny64BitDataOffsetsExist(table, firstEntry, entryCount, result);
}

OSErr KMSampleTableGetAnyNonZeroDisplayOffsetsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                    std::uint32_t entryCount, bool* result) {
  if (table && firstEntry == 1 && entryCount == table->entryCount && upToDate(*table).displayOffsetsKnown) {
    if (result) *result = table->anyNonZeroDisplayOffsets;
    return noErr;
  }
  return anyEntry(table, firstEntry, entryCount, result,
                  [](const auto& entry) { return entry.displayOffset != 0; });
}

OSErr KMSampleTableGetAnyMatchingSampleFlagsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                  std::uint32_t entryCount, std::uint32_t flags,
                                                  bool* result) {
  return anyEntry(table, firstEntry, entryCount, result,
                  [=](const auto& entry) { return (entry.sampleFlags & flags) != 0; });
}
