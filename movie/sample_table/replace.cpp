// Replacing entries and ranges of samples.
#include <algorithm>

#include "host/memory.h"
#include "movie/sample_table/run_size.h"
#include "movie/sample_table/table.h"
#include "movie/time_scale.h"

namespace {

// A range of samples: the entries that hold its first and its last sample, from 0, and how many samples of
// these two lie before and after the range. An empty range lies before a sample, or at the end of the table.
struct SampleRange {
  std::uint32_t firstEntry, lastEntry;
  std::uint32_t before, after;
};

// Checks a range and finds its entries. With two entries of 10 samples each, first 4 and count 12
// cover samples 4 to 15: firstEntry is 0, lastEntry 1, before 3 and after 21 - 16 = 5.
OSErr locate(OpaqueKMSampleTable& table, std::int64_t first, std::int64_t count, SampleRange* range) {
  const std::int64_t there = table.entries.sampleCount();
  // The count is compared with what is left from first on, so no sum of two unchecked numbers can
  // overflow. A first sample one past the end is refused; KMSampleTableReplaceRange handles
  // appending without this function.
  if (first < 1 || first > there || count < 0 || count > there - first + 1) return noSuchSample;
  const FoundEntry begin = table.entries.findSample(first);
  // An empty range has no last sample, so its first is looked up twice. Before and after then add
  // up to the whole entry: at sample 4 of a first run of 10 they are 3 and 7, which splits the run
  // there.
  const FoundEntry end = table.entries.findSample(count ? first + count - 1 : first);
  *range = {
      begin.index - 1, end.index - 1, static_cast<std::uint32_t>(first - begin.entry.firstSampleNum),
      static_cast<std::uint32_t>(end.entry.firstSampleNum + end.entry.numberOfSamples - (first + count))};
  return noErr;
}

// A count of -1 reaches to the end of the table.
std::int64_t countFrom(OpaqueKMSampleTable& table, std::int64_t first, std::int64_t count) {
  // With 20 samples and a first of 15 this gives 21 - 15 = 6, samples 15 to 20. Other counts pass
  // through unchecked, as locate judges them.
  return count == -1 ? limitedDifference(table.entries.sampleCount() + 1, first) : count;
}

// Moves the offset along with the cut, so that the remaining samples still point at their own
// data. Taking 3 from 10 samples of 1000 bytes at offset 5000 leaves 7 samples of 700 bytes at
// 5300.
void trimFront(KMSampleTableEntry& entry, std::uint32_t samples) {
  if (samples == 0) return;
  // Must come before the count changes, since the share is worked out from the full run.
  const std::uint32_t size = bytesOfFirst(entry, samples);
  entry.numberOfSamples -= samples;
  entry.dataSize -= size;
  entry.dataOffset = limitedSum(entry.dataOffset, size);
}

// The offset stays, as the data that goes lies at the end. The size is computed while the run
// still has its full count. Cutting one run in two loses no byte to rounding: 10 samples in 25
// bytes, split after 3, give 7 bytes here and 25 - 7 = 18 from trimFront.
void trimEnd(KMSampleTableEntry& entry, std::uint32_t samples) {
  if (samples == 0) return;
  entry.dataSize = bytesOfFirst(entry, entry.numberOfSamples - samples);
  entry.numberOfSamples -= samples;
}

// Which description of the table stands for each of the source's, by its ID.
class DescriptionMap {
 public:
  // Gives the table the descriptions that these entries of the source have.
  OSErr carryOver(KMSampleTable table, KMSampleTable source, std::uint32_t first, std::uint32_t count) {
    std::int32_t largest = 0;
    const auto idOf = [=](std::uint32_t i) { return source->entries.unnumbered(first + i).descriptionID; };
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::int32_t id = idOf(i);
      // IDs count from 1, and 0 stands for no description. All are checked before the first is
      // added, so a bad one leaves the table's descriptions as they were.
      if (id < 0 || static_cast<std::uint32_t>(id) > source->descriptions.count)
        return noSuchSampleDescription;
      largest = std::max(largest, id);
    }
    // Without any description no handle is made; looking up ID 0 never touches the slots.
    if (largest == 0) return noErr;
    OSErr error = noErr;
    // One slot for each ID up to the largest, with slot 0 unused: a largest ID of 3 takes 4 slots,
    // 16 bytes. They have to start cleared, because 0 marks a description that is not yet carried
    // over.
    ids_ = OwnedHandle(QRMemNewHandleClear((Size{largest} + 1) * Size{sizeof(std::int32_t)}, &error));
    for (std::uint32_t i = 0; !error && i < count; ++i) {
      const std::int32_t id = idOf(i);
      // Entries often share a description, so one that already has its new ID is not added again.
      if (id != 0 && (*this)[id] == 0) error = add(table, source->descriptions.items[id - 1], id);
    }
    return error;
  }

  std::int32_t operator[](std::int32_t id) const { return id ? slots()[id] : 0; }

 private:
  // Fetched again for each use instead of being kept, as a handle's block can move when memory is
  // allocated.
  std::int32_t* slots() const { return reinterpret_cast<std::int32_t*>(*static_cast<Handle>(ids_)); }

  OSErr add(KMSampleTable table, const NumberedHandle& description, std::int32_t id) {
    // A description without a handle keeps 0 in its slot, so its entries arrive without a
    // description.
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
  // A duration that the conversion brings down to 0 becomes 1, so that a sample with a duration
  // doesn't lose it in a coarser scale.
  if (value == 0 || from == to) return value;
  const std::int64_t converted = convertedToScale(value, from, to);
  return converted ? converted : 1;
}

// Adds the entries as they are, with nothing derived.
OSErr addPlain(SampleTableEntries& to, const SampleTableEntries& from, std::uint32_t first,
               std::uint32_t end) {
  OSErr error = noErr;
  for (std::uint32_t i = first; i < end && !error; ++i) error = to.add(from.unnumbered(i));
  return error;
}

}  // namespace

// Builds the affected blocks anew on the side and swaps them in at the end. Nothing here maps
// description IDs or converts times, as KMSampleTableReplaceRange does. The source may be the
// table itself, since its entries are read before the swap.
OSErr KMSampleTableReplaceEntries(KMSampleTable table, std::uint32_t firstEntry, KMSampleTable source,
                                  std::uint32_t firstSourceEntry, std::uint32_t entryCount, bool grow) {
  if (!table || !source || firstEntry == 0 || !source->hasEntries(firstSourceEntry, entryCount)) {
    return paramErr;
  }
  if (entryCount == 0) return noErr;
  const std::uint32_t first = firstEntry - 1, before = table->entries.count();
  // Added in 64 bits, as the sum of two 32-bit numbers could wrap and pass the checks below.
  const std::uint64_t end = std::uint64_t{first} + entryCount;
  if (end > before && !grow) return paramErr;
  if (end > UINT32_MAX) return memFullErr;
  // Fills a gap up to the first new entry: with 5 entries and firstEntry 9, three empty ones are
  // added.
  OSErr error = first > before ? table->entries.addEmpty(first - before) : noErr;

  // With what lies beside them in their blocks.
  SampleTableEntries made(table->allocator);
  // If a block held 100 entries, replacing those at 150 to 249 would rebuild 100 to 299, or up to
  // the table's end if that came first.
  const std::uint32_t start = SampleTableEntries::blockStart(first);
  const auto last = static_cast<std::uint32_t>(end - 1), there = table->entries.count();
  const std::uint64_t wholeEnd =
      std::uint64_t{SampleTableEntries::blockStart(last)} + SampleTableEntries::blockSize;
  if (!error) error = addPlain(made, table->entries, start, first);
  if (!error) error = made.addFrom(source->entries, firstSourceEntry - 1, entryCount);
  if (!error) {
    error = addPlain(made, table->entries, last + 1,
                     static_cast<std::uint32_t>(std::min<std::uint64_t>(there, wholeEnd)));
  }
  if (!error) error = table->entries.replace(start, false, made);
  // Takes back the empty entries that filled the gap, so that a failed call leaves the table at
  // its former length.
  if (error && there > before) table->entries.cut(before);
  return error;
}

// Removes a range of samples and puts a range of the source in its place. A null source just
// removes; a removal count of 0 just inserts, splitting an entry if need be.
OSErr KMSampleTableReplaceRange(KMSampleTable table, std::int64_t firstSample, std::int64_t sampleCount,
                                KMSampleTable source, std::int64_t firstSourceSample,
                                std::int64_t sourceSampleCount) {
  if (!table || table == source) return paramErr;
  const std::int64_t copyCount = source ? countFrom(*source, firstSourceSample, sourceSampleCount) : 0;
  // Both -1 and the number after the last sample mean the end of the table; sampleCount is then
  // ignored, as nothing lies there to remove.
  const bool append = firstSample == -1 || firstSample == table->entries.sampleCount() + 1;
  const std::int64_t removeCount = append ? 0 : countFrom(*table, firstSample, sampleCount);
  if (copyCount == 0 && removeCount == 0) return noErr;

  // The values for appending: an index one past the last entry and no samples to keep on either
  // side, so the last block is carried over and the new entries follow it.
  SampleRange from{}, at{table->entries.count(), table->entries.count(), 0, 0};
  OSErr error = copyCount ? locate(*source, firstSourceSample, copyCount, &from) : noErr;
  // Both ranges are checked before the table gets any descriptions.
  if (!error && !append) error = locate(*table, firstSample, removeCount, &at);
  if (error) return error;

  const std::uint32_t copied = copyCount ? from.lastEntry - from.firstEntry + 1 : 0;
  DescriptionMap descriptions;
  if (copied) error = descriptions.carryOver(table, source, from.firstEntry, copied);
  if (error) return error;

  // What changes, from the beginning of a block on, and all that lies behind.
  SampleTableEntries made(table->allocator);
  const std::uint32_t start = SampleTableEntries::blockStart(at.firstEntry);
  error = addPlain(made, table->entries, start, at.firstEntry);
  // The entries at both ends of the range keep the samples outside it; they may be one and the same.
  if (!error && at.before) {
    // A copy of the table's entry, cut down to the samples before the range; the table still has
    // the whole one for the back part below.
    KMSampleTableEntry front = table->entries.unnumbered(at.firstEntry);
    trimEnd(front, front.numberOfSamples - at.before);
    error = made.add(front);
  }
  for (std::uint32_t i = 0; i < copied && !error; ++i) {
    KMSampleTableEntry entry = source->entries.unnumbered(from.firstEntry + i);
    // A single entry can be cut at both ends: samples 4 to 7 of 10 have 3 before and 3 after, so
    // 10 becomes 7 and then 4. The second cut stays right because it counts from the end.
    if (i == 0) trimFront(entry, from.before);
    if (i == copied - 1) trimEnd(entry, from.after);
    entry.decodeDuration = inScale(entry.decodeDuration, source->timeScale, table->timeScale);
    entry.displayOffset = inScale(entry.displayOffset, source->timeScale, table->timeScale);
    entry.descriptionID = descriptions[entry.descriptionID];
    error = made.add(entry);
  }
  if (!error && at.after) {
    // When the range lies inside one entry, this reads the same entry as the front did. Removing
    // samples 4 to 6 of 10 leaves 3 in front and 4 here, with 10 - 4 = 6 trimmed off.
    KMSampleTableEntry back = table->entries.unnumbered(at.lastEntry);
    trimFront(back, back.numberOfSamples - at.after);
    error = made.add(back);
  }
  if (!error && !append) error = addPlain(made, table->entries, at.lastEntry + 1, table->entries.count());
  // The table's entries change just here, so an earlier error leaves them as they were. Unlike in
  // KMSampleTableReplaceEntries, made reaches to the end of the table, as the number of entries
  // may have changed.
  return error ? error : table->entries.replace(start, true, made);
}
