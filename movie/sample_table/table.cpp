/*
 * Creates, copies and destroys sample tables, and changes their time scale. The runtime calls the
 * functions named in the class record, which is registered when the type ID is first asked for.
 * Every table made here comes from KMSampleTableCreateMutable; copies and tables from sample
 * references go through create, which fills the new entries and releases the table if that fails.
 * KMSampleTableSetTimeScale converts the times of the entries, while KMSampleTableReplaceTimeScale
 * leaves them and changes what they mean.
 */
#include "movie/sample_table/table.h"

#include <algorithm>
#include <cstring>

#include "host/mirel/instance.h"
#include "kinemo/arithmetic.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "metadata/metadata.h"

namespace {

void kmSampleTableInit(void* object) {
  auto& table = *static_cast<OpaqueKMSampleTable*>(object);
  // Built in place, as the entries are part of a record that already has its memory, and their
  // constructor needs the table's allocator.
  new (&table.entries) SampleTableEntries(table.allocator);
}

void kmSampleTableFinalize(void* object) {
  auto& table = *static_cast<OpaqueKMSampleTable*>(object);
  // The counterpart to the construction in place: no delete ever runs for the record, so the
  // destructor must be called by hand.
  table.entries.~SampleTableEntries();
  disposeHandles(table, table.descriptions);
  disposeHandles(table, table.dataRefs);
  KMMetaDataRelease_priv(table.metaData);
}

constexpr MRRuntimeClass sampleTableClass{.name = "KMSampleTable",
                                          .init = kmSampleTableInit,
                                          .finalize = kmSampleTableFinalize,
                                          .copyFormattingDescription = kmSampleTableCopyFormattingDesc,
                                          .copyDebugDescription = kmSampleTableCopyDebugDesc};

// A new table that `fill` gives its entries; none after an error.
template <typename Fill>
OSErr create(MRAllocatorRef allocator, TimeScale scale, KMSampleTable* table, Fill fill) {
  KMSampleTable made = nullptr;
  if (const OSErr error = KMSampleTableCreateMutable(allocator, scale, nullptr, &made)) return error;
  // The caller's variable is set only after this has worked; after an error it keeps its old
  // value.
  const OSErr error = fill(made->entries);
  if (error) {
    KMSampleTableRelease(made);
    return error;
  }
  *table = made;
  return noErr;
}

}  // namespace

MRTypeID KMSampleTableGetTypeID() {
  // A local static is set up once, even with several threads, so the class is registered a single
  // time and every table has the same type.
  static const MRTypeID type = MRRuntimeRegisterClass(&sampleTableClass);
  return type;
}

OSErr KMSampleTableCreateMutable(MRAllocatorRef allocator, TimeScale scale, const void*,
                                 KMSampleTable* table) {
  // A scale of 0 must not get in, as KMSampleTableSetTimeScale later divides by it.
  if (!table || scale < 1) return paramErr;
  *table = createInstance<OpaqueKMSampleTable>(allocator, KMSampleTableGetTypeID());
  if (!*table) return memFullErr;
  (*table)->timeScale = scale;
  return noErr;
}

OSErr KMSampleTableCreateMutableCopy(MRAllocatorRef allocator, KMSampleTable source, const void* hints,
                                     KMSampleTable* table) {
  // A null source counts 0 entries here and is then refused by the range copy. An empty source
  // passes, as a range of 0 entries from 1 on is valid, and gives an empty table.
  return KMSampleTableCreateMutableCopyFromRange(allocator, source, hints, 1,
                                                 KMSampleTableGetNumberOfEntries(source), table);
}

OSErr KMSampleTableCreateMutableCopyFromRange(MRAllocatorRef allocator, KMSampleTable source, const void*,
                                              std::uint32_t firstEntry, std::uint32_t entryCount,
                                              KMSampleTable* table) {
  if (!source || !table || !source->hasEntries(firstEntry, entryCount)) return paramErr;
  return create(allocator, source->timeScale, table, [=](SampleTableEntries& entries) {
    return entries.addFrom(source->entries, firstEntry - 1, entryCount);
  });
}

OSErr KMSampleTableCreateMutableFromSampleRefs(MRAllocatorRef allocator, TimeScale scale, std::uint32_t count,
                                               const SampleRefRecord* references, KMSampleTable* table) {
  if (!references || !table) return paramErr;
  return create(allocator, scale, table, [=](SampleTableEntries& entries) {
    OSErr error = noErr;
    for (std::uint32_t i = 0; i < count && !error; ++i) error = entries.add(entryFor(references[i]));
    return error;
  });
}

KMSampleTable KMSampleTableRetain(KMSampleTable table) { return MRRetain(table); }
void KMSampleTableRelease(KMSampleTable table) { MRRelease(table); }

// Converts durations and display offsets: from 600 to 90000, a duration of 20 becomes 20 * 90000 /
// 600 = 3000. The table keeps its old scale until all entries are done, because the conversion
// divides by it, and after an error it stays in force.
OSErr KMSampleTableSetTimeScale(KMSampleTable table, TimeScale scale) {
  if (!table || scale < 1) return paramErr;
  const OSErr error =
      changeEntries(*table, 1, table->entries.count(), [=](KMSampleTableEntry& entry, std::uint32_t) {
        wide duration = entry.decodeDuration, offset = entry.displayOffset;
        CompMulDiv(&duration, scale, table->timeScale);
        CompMulDiv(&offset, scale, table->timeScale);
        // No sample may end up without a duration, so the least is 1, even for one that had 0.
        // Display offsets have no such limit, as 0 and negative ones are valid.
        entry.decodeDuration = std::max<wide>(duration, 1);
        entry.displayOffset = offset;
      });
  if (error) return error;
  table->timeScale = scale;
  // Decode times add up from the durations, so those worked out before the change no longer hold.
  table->entries.markAsStale();
  return noErr;
}

// Changes the speed instead of the numbers: a duration of 600 lasts one second at a scale of 600
// and two at 300.
OSErr KMSampleTableReplaceTimeScale(KMSampleTable table, TimeScale scale) {
  if (!table || scale < 1) return paramErr;
  table->timeScale = scale;
  return noErr;
}

TimeScale KMSampleTableGetTimeScale(KMSampleTable table) { return table ? table->timeScale : 0; }

KMSampleTableEntry entryFor(const SampleRefRecord& reference) {
  // Fields not named here become 0. Of the flags just the lowest two bits are kept, so 6 becomes
  // 2.
  return {.dataOffset = reference.dataOffset,
          .dataSize = reference.dataSize,
          .decodeDuration = reference.durationPerSample,
          .numberOfSamples = reference.numberOfSamples,
          .sampleFlags = reference.flags & 3u};
}
