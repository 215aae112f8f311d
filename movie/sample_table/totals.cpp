// What a table says of all or some of its entries.
#include <algorithm>

#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/table.h"

namespace {

// Stores whether any entry of the range fits the condition.
template <typename Condition>
OSErr anyEntry(KMSampleTable table, std::uint32_t first, std::uint32_t count, bool* result,
               Condition condition) {
  // Tests the table first, as a null one has no entries to check the range against.
  const bool valid = table && table->hasEntries(first, count);
  // A bad range stores false as well as giving paramErr, so the result is never left unset. An
  // empty range is valid and gives false. The search ends at the first entry that fits.
  if (result) *result = valid && std::ranges::any_of(EntryRange(table, first, count), condition);
  return valid ? noErr : paramErr;
}

}  // namespace

// Null counts as empty, without an error; KMSampleTableCreateMutableCopy relies on this when it
// passes its source on unchecked.
std::uint32_t KMSampleTableGetNumberOfEntries(KMSampleTable table) {
  return table ? table->entries.count() : 0;
}
std::int64_t KMSampleTableGetNumberOfSamples(KMSampleTable table) {
  return table ? table->entries.sampleCount() : 0;
}

// The error is what tells a null table from one whose duration really is 0; it may be null if the
// caller doesn't care.
std::int64_t KMSampleTableGetTotalDecodeDuration(KMSampleTable table, OSErr* error) {
  if (error) *error = table ? noErr : paramErr;
  return table ? table->entries.decodeDuration() : 0;
}

const KMSampleTableEntry* KMSampleTableGetEntriesPtr(KMSampleTable table, std::uint32_t* format) {
  // The format is written even for a null table, where the pointer returned is null.
  if (format) *format = 1;
  return table ? table->entries.inARow() : nullptr;
}

// The caller's array needs room for count entries. Entries count from 1 here and from 0 inside of
// the table.
OSErr KMSampleTableCopyEntries(KMSampleTable table, std::uint32_t firstEntry, std::uint32_t count,
                               KMSampleTableEntry* entries) {
  if (!table || !entries || !table->hasEntries(firstEntry, count)) return paramErr;
  table->entries.copy(firstEntry - 1, count, entries);
  return noErr;
}

OSErr KMSampleTableGetMinAndMaxDisplayOffsets(KMSampleTable table, std::int64_t* minimum,
                                              std::int64_t* maximum) {
  // Either result may be left out, but not both. An empty table has no offsets, and without this
  // check the starting values below would go out as results.
  if (!table || (!minimum && !maximum) || !table->entries.count()) return paramErr;
  std::int64_t least = INT64_MAX, most = INT64_MIN;
  // Goes by entries and not by samples, so the offset of a run without samples counts too, unlike
  // in the display times below.
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    least = std::min<std::int64_t>(least, entry.displayOffset);
    most = std::max<std::int64_t>(most, entry.displayOffset);
  }
  if (minimum) *minimum = least;
  if (maximum) *maximum = most;
  return noErr;
}

// Walks the runs with a decode time that starts at 0. Within a run the display times rise evenly,
// so its first and last sample are enough. Three samples of duration 10 with offset 5 show at 5 to
// 25; two more from decode time 30 with offset -28 show at 2 to 12. The results are 2 and 25. The
// maximum is when the last sample starts to show, not when it ends.
OSErr KMSampleTableGetMinAndMaxRelativeDisplayTimes(KMSampleTable table, std::int64_t* minimum,
                                                    std::int64_t* maximum) {
  if (!table || (!minimum && !maximum) || !table->entries.count()) return paramErr;
  std::int64_t decodeTime = 0, earliest = 0, latest = 0;
  bool any = false;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    // A run without samples shows nothing, and one less than its count would be no valid number of
    // steps.
    if (entry.numberOfSamples == 0) continue;
    const std::int64_t toLast = limitedProduct(entry.numberOfSamples - 1, entry.decodeDuration);
    const std::int64_t first = limitedSum(decodeTime, entry.displayOffset), last = limitedSum(first, toLast);
    earliest = any ? std::min(earliest, first) : first;
    // The first run has to replace the starting 0, which would otherwise win over later times
    // above it. If all runs are empty, both results stay 0, with noErr.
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
  // True from an offset of 4294967296 on, the first that 32 bits can't hold.
  return anyEntry(table, firstEntry, entryCount, result,
                  [](const auto& entry) { return entry.dataOffset >> 32 != 0; });
}

OSErr KMSampleTableGetAnyDataOffsetNeeds64Bits(KMSampleTable table, std::uint32_t firstEntry,
                                               std::uint32_t entryCount, bool* result) {
  return KMSampleTableGetAny64BitDataOffsetsExist(table, firstEntry, entryCount, result);
}

OSErr KMSampleTableGetAnyNonZeroDisplayOffsetsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                    std::uint32_t entryCount, bool* result) {
  return anyEntry(table, firstEntry, entryCount, result,
                  [](const auto& entry) { return entry.displayOffset != 0; });
}

OSErr KMSampleTableGetAnyMatchingSampleFlagsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                  std::uint32_t entryCount, std::uint32_t flags,
                                                  bool* result) {
  // One bit in common is enough for a match, so flags of 0 match no entry.
  return anyEntry(table, firstEntry, entryCount, result,
                  [=](const auto& entry) { return (entry.sampleFlags & flags) != 0; });
}
