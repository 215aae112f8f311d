// Replacing entries and ranges of samples.
#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "movie/sample_table/table.h"
#include "movie/time_scale.h"

namespace {

// A range of samples: the entries that hold its first and its last sample, from 0, and how many samples of
// these two lie before and after the range. An empty range lies before a sample, or at the end of the table.
struct SampleRange {
  std::uint32_t firstEntry, lastEntry;
  std::uint32_t before, after;
};

OSErr locate(OpaqueKMSampleTable& table, std::int64_t first, std::int64_t count, SampleRange* range) {
  if (first < 1 || first > table.totalSampleCount || count < 0 ||
      count > table.totalSampleCount - first + 1) {
    return noSuchSample;
  }
  const FoundEntry begin = findSample(table, first);
  const FoundEntry end = findSample(table, count ? first + count - 1 : first);
  if (!begin.entry || !end.entry) return noSuchSample;
  *range = {static_cast<std::uint32_t>(begin.entry - table.entries),
            static_cast<std::uint32_t>(end.entry - table.entries),
            static_cast<std::uint32_t>(first - begin.firstSampleNum),
            static_cast<std::uint32_t>(end.firstSampleNum + end.entry->numberOfSamples - (first + count))};
  return noErr;
}

// A count of -1 reaches to the end of the table.
std::int64_t countFrom(const OpaqueKMSampleTable& table, std::int64_t first, std::int64_t count) {
  return count == -1 ? limitedDifference(table.totalSampleCount + 1, first) : count;
}

void trimFront(KMSampleTableEntry& entry, std::uint32_t samples) {
  if (samples == 0) return;
  const std::uint32_t size = bytesOfFirst(entry, samples);
  entry.numberOfSamples -= samples;
  entry.dataSize -= size;
  entry.dataOffset = limitedSum(entry.dataOffset, size);
}

void trimEnd(KMSampleTableEntry& entry, std::uint32_t samples) {
  if (samples == 0) return;
  entry.dataSize = bytesOfFirst(entry, entry.numberOfSamples - samples);
  entry.numberOfSamples -= samples;
}

// Which description of the table stands for each of the source's, by its ID.
class DescriptionMap {
 public:
  // Gives the table the descriptions that these entries of the source have.
  OSErr carryOver(KMSampleTable table, KMSampleTable source, const KMSampleTableEntry* first,
                  const KMSampleTableEntry* end) {
    std::int32_t largest = 0;
    for (const KMSampleTableEntry* entry = first; entry != end; ++entry) {
      const std::int32_t id = entry->descriptionID;
      if (id < 0 || static_cast<std::uint32_t>(id) > source->descriptions.count)
        return noSuchSampleDescription;
      largest = std::max(largest, id);
    }
    if (largest == 0) return noErr;
    OSErr error = noErr;
    ids_ = OwnedHandle(QRMemNewHandleClear((Size{largest} + 1) * Size{sizeof(std::int32_t)}, &error));
    for (const KMSampleTableEntry* entry = first; !error && entry != end; ++entry) {
      const std::int32_t id = entry->descriptionID;
      if (id != 0 && (*this)[id] == 0) error = add(table, source->descriptions.items[id - 1], id);
    }
    return error;
  }

  std::int32_t operator[](std::int32_t id) const { return id ? slots()[id] : 0; }

 private:
  std::int32_t* slots() const { return reinterpret_cast<std::int32_t*>(*static_cast<Handle>(ids_)); }

  OSErr add(KMSampleTable table, const NumberedHandle& description, std::int32_t id) {
    if (!description.handle) return noErr;
    std::int32_t newID = 0;
    const OSErr error = KMSampleTableAddSampleDescription(
        table, reinterpret_cast<SampleDescriptionHandle>(description.handle),
        static_cast<std::int32_t>(description.number), &newID);
    slots()[id] = newID;
    return error;
  }

  OwnedHandle ids_;
};

// Never 0, unless it was 0 before.
std::int64_t inScale(std::int64_t value, TimeScale from, TimeScale to) {
  if (value == 0 || from == to) return value;
  const std::int64_t converted = convertedToScale(value, from, to);
  return converted ? converted : 1;
}

// Moves the entries from one place on to another, which may need more room.
OSErr moveTail(OpaqueKMSampleTable& table, std::uint32_t from, std::uint64_t to) {
  const std::uint32_t count = table.entryCount - from;
  if (to + count > table.entryCapacity) {
    if (const OSErr error = kmResizeSampleTable(&table, to + count)) return error;
  }
  std::memmove(table.entries + to, table.entries + from, count * sizeof(KMSampleTableEntry));
  table.entryCount = static_cast<std::uint32_t>(to + count);
  return noErr;
}

}  // namespace

OSErr KMSampleTableReplaceEntries(KMSampleTable table, std::uint32_t firstEntry, KMSampleTable source,
                                  std::uint32_t firstSourceEntry, std::uint32_t entryCount, bool grow) {
  if (!table || !source || firstEntry == 0 || !source->hasEntries(firstSourceEntry, entryCount)) {
    return paramErr;
  }
  if (entryCount == 0) return noErr;
  const std::uint64_t end = std::uint64_t{firstEntry} + entryCount - 1;
  if (end > table->entryCount) {
    if (!grow) return paramErr;
    if (const OSErr error = kmResizeSampleTable(table, end)) return error;
  }
  std::memmove(table->entries + (firstEntry - 1), source->entries + (firstSourceEntry - 1),
               entryCount * sizeof(KMSampleTableEntry));
  table->isStale = true;
  return noErr;
}

OSErr KMSampleTableReplaceRange(KMSampleTable table, std::int64_t firstSample, std::int64_t sampleCount,
                                KMSampleTable source, std::int64_t firstSourceSample,
                                std::int64_t sourceSampleCount) {
  if (!table || table == source) return paramErr;
  upToDate(*table);
  if (source) upToDate(*source);
  const std::int64_t copyCount = source ? countFrom(*source, firstSourceSample, sourceSampleCount) : 0;
  const bool append = firstSample == -1 || firstSample == table->totalSampleCount + 1;
  const std::int64_t removeCount = append ? 0 : countFrom(*table, firstSample, sampleCount);
  if (copyCount == 0 && removeCount == 0) return noErr;

  SampleRange from{}, at{table->entryCount, table->entryCount, 0, 0};
  OSErr error = copyCount ? locate(*source, firstSourceSample, copyCount, &from) : noErr;
  if (!error && !append) error = locate(*table, firstSample, removeCount, &at);
  if (error) return error;

  const std::uint32_t copied = copyCount ? from.lastEntry - from.firstEntry + 1 : 0;
  const KMSampleTableEntry* sourceEntries = copied ? source->entries + from.firstEntry : nullptr;
  DescriptionMap descriptions;
  if (copied) error = descriptions.carryOver(table, source, sourceEntries, sourceEntries + copied);
  if (error) return error;

  // The entries at both ends of the range keep the samples outside it; they may be one and the same.
  KMSampleTableEntry front{}, back{};
  if (at.before) {
    front = table->entries[at.firstEntry];
    trimEnd(front, front.numberOfSamples - at.before);
  }
  if (at.after) {
    back = table->entries[at.lastEntry];
    trimFront(back, back.numberOfSamples - at.after);
  }

  const std::uint32_t oldTail = append ? table->entryCount : at.lastEntry + 1;
  error =
      moveTail(*table, oldTail, std::uint64_t{at.firstEntry} + (at.before != 0) + copied + (at.after != 0));
  if (error) return error;
  KMSampleTableEntry* next = table->entries + at.firstEntry;
  if (at.before) *next++ = front;
  for (std::uint32_t i = 0; i < copied; ++i, ++next) {
    *next = sourceEntries[i];
    if (i == 0) trimFront(*next, from.before);
    if (i == copied - 1) trimEnd(*next, from.after);
    next->decodeDuration = inScale(next->decodeDuration, source->timeScale, table->timeScale);
    next->displayOffset = inScale(next->displayOffset, source->timeScale, table->timeScale);
    next->descriptionID = descriptions[next->descriptionID];
  }
  if (at.after) *next = back;

  table->lastEntryIndex = 0;
  renumber(*table);
  return noErr;
}
