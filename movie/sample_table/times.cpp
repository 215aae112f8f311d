// Sample numbers and times of a table.
#include <algorithm>

#include "movie/sample_table/display_search.h"
#include "movie/sample_table/table.h"

namespace {

// The entry with this decode time, or NULL. Entries without samples have none.
const KMSampleTableEntry* entryAtDecodeTime(OpaqueKMSampleTable& table, std::int64_t time) {
  if (time < 0 || time >= upToDate(table).totalDecodeDuration) return nullptr;
  if (table.timesNeverFall) {
    return std::upper_bound(table.begin(), table.end(), time,
                            [](std::int64_t t, const auto& entry) { return t < entry.firstDecodeTime; }) -
           1;
  }
  const KMSampleTableEntry* found = nullptr;
  for (const KMSampleTableEntry& entry : table) {
    if (entry.numberOfSamples == 0) continue;
    if (entry.firstDecodeTime > time) break;
    found = &entry;
  }
  return found;
}

}  // namespace

OSErr KMSampleTableDecodeTimeToSampleNum(KMSampleTable table, std::int64_t decodeTime, STSampleInfo* info) {
  if (!table || !info) return paramErr;
  const KMSampleTableEntry* entry = entryAtDecodeTime(*table, decodeTime);
  if (!entry) return noSampleAtTime;
  const std::int64_t duration = entry->decodeDuration;
  const std::int64_t position =
      duration ? limitedDifference(decodeTime, entry->firstDecodeTime) / duration : 0;
  *info = {static_cast<std::uint32_t>(entry->firstSampleNum + position),
           entry->firstDecodeTime + position * duration, duration, entry->displayOffset};
  return noErr;
}

OSErr KMSampleTableSampleNumToDecodeTime(KMSampleTable table, std::int64_t sampleNum, STSampleInfo* info) {
  if (!table || !info) return paramErr;
  info->sampleNum = static_cast<std::uint32_t>(sampleNum);
  const FoundEntry found = findSample(*table, sampleNum);
  if (!found.entry) return noSuchSample;
  const std::int64_t duration = found.entry->decodeDuration;
  info->decodeTime =
      limitedSum(found.entry->firstDecodeTime, limitedProduct(sampleNum - found.firstSampleNum, duration));
  info->decodeDuration = duration;
  info->displayOffset = found.entry->displayOffset;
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
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(value, 0, UINT32_MAX));
  };
  std::uint32_t earliest = 0, latest = 0;
  const OSErr error = STContextSampleNumRangeToDisplayTimeRange(
      &context, limited(firstSample), limited(sampleCount), minDisplayTime, maxDisplayTime, endDisplayTime,
      &earliest, latestSample ? &latest : nullptr);
  if (earliestSample) *earliestSample = earliest;
  if (latestSample) *latestSample = latest;
  return error;
}
