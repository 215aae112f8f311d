// The fields of single entries and of ranges of entries.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "movie/sample_table/table.h"

namespace {

// A field by its place, because the fields of a packed record cannot be referred to.
template <typename Value>
struct Field {
  std::size_t offset;
  // Takes as many bytes as Value has, so Value must be the field's own type: a wider one would
  // take in bytes of the neighbouring field.
  Value read(const KMSampleTableEntry& entry) const {
    Value value;
    std::memcpy(&value, reinterpret_cast<const char*>(&entry) + offset, sizeof value);
    return value;
  }
  // Writes the bytes of this field and leaves the rest of the record alone, whatever its
  // alignment.
  void store(KMSampleTableEntry& entry, Value value) const {
    std::memcpy(reinterpret_cast<char*>(&entry) + offset, &value, sizeof value);
  }
};

// The type in the brackets has to agree with the one in the record; nothing here compares them.
// The derived firstSampleNum and firstDecodeTime are not in this list, because they follow from
// the other fields and are not set one at a time.
constexpr Field<std::int64_t> dataOffset{offsetof(KMSampleTableEntry, dataOffset)};
constexpr Field<std::uint32_t> dataSize{offsetof(KMSampleTableEntry, dataSize)};
constexpr Field<std::int64_t> decodeDuration{offsetof(KMSampleTableEntry, decodeDuration)};
constexpr Field<std::int64_t> displayOffset{offsetof(KMSampleTableEntry, displayOffset)};
constexpr Field<std::uint32_t> numberOfSamples{offsetof(KMSampleTableEntry, numberOfSamples)};
constexpr Field<std::uint32_t> sampleFlags{offsetof(KMSampleTableEntry, sampleFlags)};
constexpr Field<std::int32_t> descriptionID{offsetof(KMSampleTableEntry, descriptionID)};

// Writes one field in `count` entries, numbered from 1. When there are fewer values than entries,
// the last value serves for all that remain: with 5 entries and the values 10 and 20, they get 10,
// 20, 20, 20, 20. Values beyond `count` are not used.
template <typename Value>
OSErr setEntries(KMSampleTable table, Field<Value> field, std::uint32_t first, std::uint32_t count,
                 std::uint32_t valueCount, const Value* values) {
  // Without values, `valueCount - 1` below would wrap to 4294967295, and the minimum would no
  // longer keep `i` inside the array.
  if (!table || !values || valueCount == 0 || !table->hasEntries(first, count)) return paramErr;
  bool isStale = false;
  // `i` is taken as the distance from `first`, so that it picks the value that belongs to the
  // entry.
  const OSErr error = changeEntries(*table, first, count, [&](KMSampleTableEntry& entry, std::uint32_t i) {
    const KMSampleTableEntry before = entry;
    field.store(entry, values[std::min(i, valueCount - 1)]);
    // Sample numbers and decode times are sums of these two fields, so a change in any other field
    // leaves them right and saves numbering the table again. One entry that really changed is
    // enough, and writing the value that was there already does not count.
    isStale |=
        entry.numberOfSamples != before.numberOfSamples || entry.decodeDuration != before.decodeDuration;
  });
  // Looked at before the error is returned, so that entries changed ahead of a failure are not
  // left with old numbers. The numbering itself waits until a reader asks for something derived.
  if (isStale) table->entries.markAsStale();
  return error;
}

// Reads one field of `count` entries into `values`, which must have room for that many. Nothing is
// written to it when the arguments are refused.
template <typename Value>
OSErr getEntries(KMSampleTable table, Field<Value> field, std::uint32_t first, std::uint32_t count,
                 Value* values) {
  if (!table || !values || !table->hasEntries(first, count)) return paramErr;
  // Stale numbers do no harm here, since no Field constant stands for a derived one; `unnumbered`
  // therefore spares a pass over the table. Entries count from 0 inside: `first` 3 and `count` 2
  // read the entries at 2 and 3.
  for (std::uint32_t i = 0; i < count; ++i) values[i] = field.read(table->entries.unnumbered(first - 1 + i));
  return noErr;
}

// A range of one entry with one value, so single setters follow the same checks and the same rule
// for staleness as those for ranges.
template <typename Value>
OSErr setEntry(KMSampleTable table, Field<Value> field, std::uint32_t index, Value value) {
  return setEntries(table, field, index, 1, 1, &value);
}

// A refused call leaves `value` at 0, which may also be what the entry holds. Only `error` tells
// these apart, and callers who don't care may pass NULL for it.
template <typename Value>
Value getEntry(KMSampleTable table, Field<Value> field, std::uint32_t index, OSErr* error) {
  Value value = 0;
  const OSErr result = getEntries(table, field, index, 1, &value);
  if (error) *error = result;
  return value;
}

}  // namespace

// In all these setters Value is deduced from the field and from the argument, so a pair whose
// types disagree does not compile.
OSErr KMSampleTableSetEntryDataOffset(KMSampleTable table, std::uint32_t entry, std::int64_t value) {
  return setEntry(table, dataOffset, entry, value);
}
OSErr KMSampleTableSetEntryDataSize(KMSampleTable table, std::uint32_t entry, std::uint32_t value) {
  return setEntry(table, dataSize, entry, value);
}
// A new duration moves the decode times of the entries behind this one, so the table becomes stale
// if the value differs.
OSErr KMSampleTableSetEntryDecodeDuration(KMSampleTable table, std::uint32_t entry, std::int64_t value) {
  return setEntry(table, decodeDuration, entry, value);
}
OSErr KMSampleTableSetEntryDisplayOffset(KMSampleTable table, std::uint32_t entry, std::int64_t value) {
  return setEntry(table, displayOffset, entry, value);
}
// This shifts the sample numbers of all entries behind it, and their decode times too unless the
// duration is 0.
OSErr KMSampleTableSetEntryNumberOfSamples(KMSampleTable table, std::uint32_t entry, std::uint32_t value) {
  return setEntry(table, numberOfSamples, entry, value);
}
OSErr KMSampleTableSetEntrySampleFlags(KMSampleTable table, std::uint32_t entry, std::uint32_t value) {
  return setEntry(table, sampleFlags, entry, value);
}
OSErr KMSampleTableSetEntryDescriptionID(KMSampleTable table, std::uint32_t entry, std::int32_t value) {
  return setEntry(table, descriptionID, entry, value);
}

// The getters for single entries answer 0 for a table or an entry that isn't there, with paramErr
// in `error` if that is given.
std::int64_t KMSampleTableGetEntryDataOffset(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, dataOffset, entry, error);
}
std::uint32_t KMSampleTableGetEntryDataSize(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, dataSize, entry, error);
}
std::int64_t KMSampleTableGetEntryDecodeDuration(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, decodeDuration, entry, error);
}
std::int64_t KMSampleTableGetEntryDisplayOffset(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, displayOffset, entry, error);
}
std::uint32_t KMSampleTableGetEntryNumberOfSamples(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, numberOfSamples, entry, error);
}
std::uint32_t KMSampleTableGetEntrySampleFlags(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, sampleFlags, entry, error);
}
std::int32_t KMSampleTableGetEntryDescriptionID(KMSampleTable table, std::uint32_t entry, OSErr* error) {
  return getEntry(table, descriptionID, entry, error);
}

// The setters for ranges hand their values on unchanged; a single value with `valueCount` 1 sets
// the whole range to it.
OSErr KMSampleTableSetEntriesDataOffsets(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                         std::uint32_t valueCount, const std::int64_t* values) {
  return setEntries(table, dataOffset, first, count, valueCount, values);
}
OSErr KMSampleTableSetEntriesDataSizes(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                       std::uint32_t valueCount, const std::uint32_t* values) {
  return setEntries(table, dataSize, first, count, valueCount, values);
}
OSErr KMSampleTableSetEntriesDecodeDurations(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                             std::uint32_t valueCount, const std::int64_t* values) {
  return setEntries(table, decodeDuration, first, count, valueCount, values);
}
OSErr KMSampleTableSetEntriesDisplayOffsets(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                            std::uint32_t valueCount, const std::int64_t* values) {
  return setEntries(table, displayOffset, first, count, valueCount, values);
}
// Here and with the decode durations a range can make the table stale, but the numbering is done
// once for the whole range, not once for each entry.
OSErr KMSampleTableSetEntriesNumbersOfSamples(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                              std::uint32_t valueCount, const std::uint32_t* values) {
  return setEntries(table, numberOfSamples, first, count, valueCount, values);
}
OSErr KMSampleTableSetEntriesSampleFlags(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                         std::uint32_t valueCount, const std::uint32_t* values) {
  return setEntries(table, sampleFlags, first, count, valueCount, values);
}

// The getters for ranges have no `valueCount`: they write one value for each entry.
OSErr KMSampleTableGetEntriesDataOffsets(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                         std::int64_t* values) {
  return getEntries(table, dataOffset, first, count, values);
}
OSErr KMSampleTableGetEntriesDataSizes(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                       std::uint32_t* values) {
  return getEntries(table, dataSize, first, count, values);
}
OSErr KMSampleTableGetEntriesDecodeDurations(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                             std::int64_t* values) {
  return getEntries(table, decodeDuration, first, count, values);
}
OSErr KMSampleTableGetEntriesDisplayOffsets(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                            std::int64_t* values) {
  return getEntries(table, displayOffset, first, count, values);
}
OSErr KMSampleTableGetEntriesNumbersOfSamples(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                              std::uint32_t* values) {
  return getEntries(table, numberOfSamples, first, count, values);
}
OSErr KMSampleTableGetEntriesSampleFlags(KMSampleTable table, std::uint32_t first, std::uint32_t count,
                                         std::uint32_t* values) {
  return getEntries(table, sampleFlags, first, count, values);
}

// Any of the pointers may be NULL for a value that isn't wanted. On paramErr none of them is
// written to.
OSErr KMSampleTableGetEntryInfo(KMSampleTable table, std::uint32_t index, std::int64_t* offset,
                                std::uint32_t* size, std::int64_t* duration, std::int64_t* displayed,
                                std::uint32_t* count, std::uint32_t* flags) {
  if (!table || !table->hasEntry(index)) return paramErr;
  // One copy of the record serves all the values, so a packed entry is unpacked only once.
  const KMSampleTableEntry entry = table->entries.unnumbered(index - 1);
  if (offset) *offset = entry.dataOffset;
  if (size) *size = entry.dataSize;
  if (duration) *duration = entry.decodeDuration;
  if (displayed) *displayed = entry.displayOffset;
  if (count) *count = entry.numberOfSamples;
  if (flags) *flags = entry.sampleFlags;
  return noErr;
}

// Replaces the entry as a whole, where the setters above change one field of it.
OSErr KMSampleTableSetEntryInfo(KMSampleTable table, std::uint32_t index, std::int64_t offset,
                                std::uint32_t size, std::int64_t duration, std::int64_t displayed,
                                std::uint32_t count, std::uint32_t flags) {
  if (!table || !table->hasEntry(index)) return paramErr;
  // The pointer is good until the next call to the entries, so the record is written at once. If
  // there is no memory for making it writable, the table stays as it was.
  KMSampleTableEntry* const entry = table->entries.change(index - 1);
  if (!entry) return memFullErr;
  *entry = {0, 0, 0, offset, size, duration, displayed, count, flags};
  // Not conditional as in setEntries: the assignment has also set the entry's derived numbers to
  // 0, so they have to be made anew even if count and duration are the same as before.
  table->entries.markAsStale();
  return noErr;
}
