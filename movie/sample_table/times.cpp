// Sample numbers and times of a table.
#include <algorithm>

#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/display_search.h"
#include "movie/sample_table/table.h"

OSErr KMSampleTableFindEntryAtDecodeTime(KMSampleTable table, std::int64_t decodeTime,
                                         KMSampleTableEntry* entry, std::uint32_t* entryIndex) {
  if (!table || !entry || !entryIndex) return paramErr;
  // Index 0 means that no entry was found. Both results are written even then, so the caller has
  // to go by the error and not by the entry.
  const FoundEntry& found = table->entries.findDecodeTime(decodeTime);
  *entry = found.entry;
  *entryIndex = found.index;
  return found.index ? noErr : noSampleAtTime;
}

OSErr KMSampleTableDecodeTimeToSampleNum(KMSampleTable table, std::int64_t decodeTime, STSampleInfo* info) {
  if (!table || !info) return paramErr;
  const auto& [index, entry] = table->entries.findDecodeTime(decodeTime);
  if (index == 0) return noSampleAtTime;
  // The run's samples all last equally long, so a division finds the one in question. In a run
  // from sample 5 and time 1000 with durations of 100, time 1250 gives position 2: sample 7, which
  // starts at 1200. A duration of 0 would divide by zero, so it gives the first sample.
  const std::int64_t duration = entry.decodeDuration;
  const std::int64_t position =
      duration ? limitedDifference(decodeTime, entry.firstDecodeTime) / duration : 0;
  *info = {static_cast<std::uint32_t>(entry.firstSampleNum + position),
           entry.firstDecodeTime + position * duration, duration, entry.displayOffset};
  return noErr;
}

OSErr KMSampleTableSampleNumToDecodeTime(KMSampleTable table, std::int64_t sampleNum, STSampleInfo* info) {
  if (!table || !info) return paramErr;
  // Written before the search, so after noSuchSample it holds the number asked for, while the
  // other fields are untouched.
  info->sampleNum = static_cast<std::uint32_t>(sampleNum);
  const FoundEntry& found = table->entries.findSample(sampleNum);
  if (!found.index) return noSuchSample;
  const std::int64_t duration = found.entry.decodeDuration;
  // The way back from KMSampleTableDecodeTimeToSampleNum: sample 7 of a run from sample 5 and time
  // 1000, with durations of 100, starts at 1000 + 2 * 100 = 1200. The limited operations guard
  // against overflow with extreme times.
  info->decodeTime = limitedSum(found.entry.firstDecodeTime,
                                limitedProduct(sampleNum - found.entry.firstSampleNum, duration));
  info->decodeDuration = duration;
  info->displayOffset = found.entry.displayOffset;
  return noErr;
}

OSErr KMSampleTableSampleNumRangeToDisplayTimeRange(KMSampleTable table, std::int64_t firstSample,
                                                    std::int64_t sampleCount, std::int64_t* minDisplayTime,
                                                    std::int64_t* maxDisplayTime,
                                                    std::int64_t* endDisplayTime,
                                                    std::int64_t* earliestSample,
                                                    std::int64_t* latestSample) {
  STContext context = displaySearch(table);
  // The search counts samples in 32 bits.
  const auto limited = [](std::int64_t value) {
    // A plain cast would wrap, so that 4294967297 would turn into sample 1. Clamped, it becomes
    // 4294967295, and -1 becomes 0.
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(value, 0, UINT32_MAX));
  };
  // The search writes 32 bits and the caller expects 64, so these stand in between. They start at
  // 0, which is what the caller gets if the search fails without setting them.
  std::uint32_t earliest = 0, latest = 0;
  const OSErr error = STContextSampleNumRangeToDisplayTimeRange(
      &context, limited(firstSample), limited(sampleCount), minDisplayTime, maxDisplayTime, endDisplayTime,
      &earliest, latestSample ? &latest : nullptr);
  if (earliestSample) *earliestSample = earliest;
  if (latestSample) *latestSample = latest;
  return error;
}
