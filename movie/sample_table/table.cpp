#include "movie/sample_table/table.h"

#include <algorithm>
#include <cstring>

#include "host/mirel/instance.h"
#include "kinemo/arithmetic.h"
#include "metadata/metadata.h"

namespace {

void kmSampleTableFinalize(void* object) {
  auto& table = *static_cast<OpaqueKMSampleTable*>(object);
  MRAllocatorDeallocate(table.allocator, table.entries);
  disposeHandles(table, table.descriptions);
  disposeHandles(table, table.dataRefs);
  KMMetaDataRelease_priv(table.metaData);
}

constexpr MRRuntimeClass sampleTableClass{.name = "KMSampleTable",
                                          .finalize = kmSampleTableFinalize,
                                          .copyFormattingDescription = kmSampleTableCopyFormattingDesc,
                                          .copyDebugDescription = kmSampleTableCopyDebugDesc};

// Rounded up in steps of 100 entries, and of more in a large table, so that adding one entry after the other
// does not copy the whole table time and again.
std::uint64_t capacityFor(std::uint64_t count) {
  std::uint64_t step = 100;
  while (step * 8 < count) step *= 2;
  return std::max(step, (count + step - 1) / step * step);
}

// A new table with that many entries, all 0.
OSErr create(MRAllocatorRef allocator, TimeScale scale, std::uint32_t entryCount, KMSampleTable* table) {
  KMSampleTable made = nullptr;
  if (const OSErr error = KMSampleTableCreateMutable(allocator, scale, nullptr, &made)) return error;
  const OSErr error = kmResizeSampleTable(made, entryCount);
  if (error) {
    KMSampleTableRelease(made);
    return error;
  }
  made->isStale = true;
  *table = made;
  return noErr;
}

}  // namespace

MRTypeID KMSampleTableGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&sampleTableClass);
  return type;
}

OSErr KMSampleTableCreateMutable(MRAllocatorRef allocator, TimeScale scale, const void*,
                                 KMSampleTable* table) {
  if (!table || scale < 1) return paramErr;
  *table = createInstance<OpaqueKMSampleTable>(allocator, KMSampleTableGetTypeID());
  if (!*table) return memFullErr;
  (*table)->timeScale = scale;
  (*table)->displayOffsetsKnown = (*table)->timesNeverFall = true;
  return noErr;
}

OSErr KMSampleTableCreateMutableCopy(MRAllocatorRef allocator, KMSampleTable source, const void* hints,
                                     KMSampleTable* table) {
  return KMSampleTableCreateMutableCopyFromRange(allocator, source, hints, 1,
                                                 KMSampleTableGetNumberOfEntries(source), table);
}

OSErr KMSampleTableCreateMutableCopyFromRange(MRAllocatorRef allocator, KMSampleTable source, const void*,
                                              std::uint32_t firstEntry, std::uint32_t entryCount,
                                              KMSampleTable* table) {
  if (!source || !table || !source->hasEntries(firstEntry, entryCount)) return paramErr;
  const OSErr error = create(allocator, source->timeScale, entryCount, table);
  if (!error) std::copy_n(source->entries + (firstEntry - 1), entryCount, (*table)->entries);
  return error;
}

OSErr KMSampleTableCreateMutableFromSampleRefs(MRAllocatorRef allocator, TimeScale scale, std::uint32_t count,
                                               const SampleRefRecord* references, KMSampleTable* table) {
  if (!references || !table) return paramErr;
  const OSErr error = create(allocator, scale, count, table);
  if (!error) std::transform(references, references + count, (*table)->entries, entryFor);
  return error;
}

KMSampleTable KMSampleTableRetain(KMSampleTable table) { return MRRetain(table); }
void KMSampleTableRelease(KMSampleTable table) { MRRelease(table); }

OSErr KMSampleTableSetTimeScale(KMSampleTable table, TimeScale scale) {
  if (!table || scale < 1) return paramErr;
  for (KMSampleTableEntry& entry : *table) {
    wide duration = entry.decodeDuration, offset = entry.displayOffset;
    CompMulDiv(&duration, scale, table->timeScale);
    CompMulDiv(&offset, scale, table->timeScale);
    entry.decodeDuration = std::max<wide>(duration, 1);
    entry.displayOffset = offset;
  }
  table->timeScale = scale;
  table->isStale = true;
  return noErr;
}

TimeScale KMSampleTableGetTimeScale(KMSampleTable table) { return table ? table->timeScale : 0; }

OSErr kmResizeSampleTable(KMSampleTable table, std::uint64_t count) {
  const std::uint64_t before = table ? table->entryCount : 0;
  const OSErr error = resizeWithoutClearing(table, count);
  if (!error && count > before) std::fill(table->entries + before, table->end(), KMSampleTableEntry{});
  return error;
}

OSErr resizeWithoutClearing(KMSampleTable table, std::uint64_t count) {
  if (!table) return paramErr;
  const std::uint64_t capacity = std::max<std::uint64_t>(capacityFor(count), table->reservedEntries);
  const std::uint32_t kept = static_cast<std::uint32_t>(std::min<std::uint64_t>(table->entryCount, count));
  const bool hasRoom = table->entries && count <= table->entryCapacity && table->entryCapacity <= capacity;
  if (!hasRoom) {
    if (capacity > std::min<std::uint64_t>(UINT32_MAX, PTRDIFF_MAX / sizeof(KMSampleTableEntry))) {
      return memFullErr;
    }
    constexpr Size entrySize = sizeof(KMSampleTableEntry);
    auto* entries = static_cast<KMSampleTableEntry*>(resizeBlock(table->allocator, table->entries,
                                                                 static_cast<Size>(kept) * entrySize,
                                                                 static_cast<Size>(capacity) * entrySize));
    if (!entries) return memFullErr;
    table->entries = entries;
    table->entryCapacity = static_cast<std::uint32_t>(capacity);
  }
  table->entryCount = static_cast<std::uint32_t>(count);
  table->lastEntryIndex = 0;
  return noErr;
}

void renumber(OpaqueKMSampleTable& table) {
  std::int64_t sampleNum = 1, decodeTime = 0;
  bool anyEmpty = false, anyOffset = false, anyNegative = false;
  for (KMSampleTableEntry& entry : table) {
    entry.firstSampleNum = sampleNum;
    entry.firstDecodeTime = decodeTime;
    if (entry.numberOfSamples == 0) {
      anyEmpty = true;
      continue;
    }
    anyOffset |= entry.displayOffset != 0;
    anyNegative |= entry.decodeDuration < 0;
    sampleNum += entry.numberOfSamples;
    decodeTime = limitedSum(decodeTime, durationOf(entry));
  }
  table.totalSampleCount = sampleNum - 1;
  table.totalDecodeDuration = decodeTime;
  table.displayOffsetsKnown = !anyEmpty;
  table.anyNonZeroDisplayOffsets = anyOffset;
  table.timesNeverFall = !anyNegative;
  table.isStale = false;
}

KMSampleTableEntry entryFor(const SampleRefRecord& reference) {
  return {.dataOffset = reference.dataOffset,
          .dataSize = reference.dataSize,
          .decodeDuration = reference.durationPerSample,
          .numberOfSamples = reference.numberOfSamples,
          .sampleFlags = reference.flags & 3u};
}
