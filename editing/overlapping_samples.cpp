/*
 * Finds out how much of a media's data its samples use more than once. findSharedData() gathers
 * the byte stretches of the samples by data reference, sorts them by start, and joins those that
 * overlap while it counts distinct and repeated bytes. overlapAt() then looks a stretch up among
 * the joined ones and relies on their order.
 */
#include "editing/overlapping_samples.h"

#include <algorithm>

#include "editing/enough_memory.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "movie/records.h"

namespace {

// Of all samples, in their order.
std::map<std::int16_t, std::vector<DataStretch>> dataOf(Media media) {
  constexpr std::int32_t mostEntries = 1 << 16;
  std::map<std::int16_t, std::vector<DataStretch>> all;
  const ComponentInstance handler = (*media)->handler;
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  withEnoughMemory(error);
  // Ends where a sample number has no decode time, as behind the last one. What was read until
  // then is the answer, after a failure too.
  for (std::int32_t first = 1;;) {
    TimeValue64 time = 0;
    std::int32_t index = 0;
    Owned<KMSampleTable> table;
    if (MediaSampleNumToDecodeTime(handler, first, &time, nullptr) != noErr ||
        withEnoughMemory(MediaCopyMutableSampleTable(handler, &time, nullptr, Handle{owned}, &index, 0,
                                                     nullptr, mostEntries, table.out())) != noErr)
      return all;
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
    std::vector<DataStretch>& stretches = all[std::max<std::int16_t>((*description)->dataRefIndex, 1)];
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      const std::int64_t start = entry.dataOffset;
      std::int64_t end = 0;
      // The sample size is at least 1, as findSharedData() divides by it: 4000 bytes of 1000
      // samples give 4.
      if (!__builtin_add_overflow(start, entry.dataSize, &end) && end > start)
        stretches.push_back({start, end, std::max(entry.dataSize / std::max(entry.numberOfSamples, 1U), 1U)});
    }
    const std::int64_t count = KMSampleTableGetNumberOfSamples(table);
    if (count < 1 || __builtin_add_overflow(first, count, &first)) return all;
  }
}

}  // namespace

DataStretch* SharedData::overlapAt(std::int16_t dataRefIndex, std::int64_t offset, std::int64_t size) {
  const auto known = overlaps.find(dataRefIndex);
  if (known == overlaps.end()) return nullptr;
  // The one before this is the last that starts at or before the offset. With one from 100 to 500,
  // 100 bytes at 200 are found, but not at 450, as they end at 550.
  const auto behind = std::ranges::upper_bound(known->second, offset, {}, &DataStretch::start);
  return behind != known->second.begin() && behind[-1].end >= offset + size ? &behind[-1] : nullptr;
}

SharedData findSharedData(Media media) {
  SharedData shared;
  for (auto& [index, stretches] : dataOf(media)) {
    if (!std::ranges::is_sorted(stretches, {}, &DataStretch::start))
      std::ranges::sort(stretches, {}, &DataStretch::start);
    std::vector<DataStretch> overlaps;
    for (std::size_t i = 0; i < stretches.size();) {
      DataStretch whole = stretches[i];
      bool overlap = false;
      // Stretches from 0 to 100 and from 50 to 150 give 50 repeated and 150 distinct bytes. One
      // that only touches the end begins a new whole.
      for (++i; i < stretches.size() && stretches[i].start < whole.end; ++i) {
        const DataStretch& next = stretches[i];
        shared.repeated += std::min(next.end, whole.end) - next.start;
        shared.areWholeSamples &=
            next.sampleSize == whole.sampleSize && (next.start - whole.start) % whole.sampleSize == 0;
        // A stretch that lies wholly inside counts as repeated, but makes no overlap by itself.
        overlap = overlap || next.end > whole.end;
        whole.end = std::max(next.end, whole.end);
      }
      shared.distinct += whole.end - whole.start;
      if (overlap) overlaps.push_back(whole);
    }
    if (!overlaps.empty()) shared.overlaps.emplace(index, std::move(overlaps));
  }
  return shared;
}
