// The table's properties, and its texts for developers.
#include <algorithm>
#include <cstring>

#include "host/mirel/string.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "movie/sample_table/table.h"

namespace {

constexpr OSType ownPropertyClass = 'kmst';
constexpr std::uint32_t canReadNow = 8;

// Reads one value; smaller ones too come as 64 bits.
using Read = OSErr (*)(KMSampleTable table, std::int64_t* value);

// A null table reads as 0 entries with noErr, since the getter turns null into 0; the sample count
// behaves the same way. The readers of descriptions and data references answer paramErr instead.
OSErr readEntryCount(KMSampleTable table, std::int64_t* value) {
  *value = KMSampleTableGetNumberOfEntries(table);
  return noErr;
}
OSErr readSampleCount(KMSampleTable table, std::int64_t* value) {
  *value = KMSampleTableGetNumberOfSamples(table);
  return noErr;
}
OSErr readDescriptionCount(KMSampleTable table, std::int64_t* value) {
  // The value stays unwritten for a null table; KMSampleTableGetProperty drops it after an error
  // anyway.
  if (table) *value = table->descriptions.count;
  return table ? noErr : paramErr;
}
OSErr readDataRefCount(KMSampleTable table, std::int64_t* value) {
  if (table) *value = table->dataRefs.count;
  return table ? noErr : paramErr;
}
OSErr readDecodeDuration(KMSampleTable table, std::int64_t* value) {
  // Needs no initial value: the getter writes the error for a null table as well as for a real
  // one.
  OSErr error;
  *value = KMSampleTableGetTotalDecodeDuration(table, &error);
  return error;
}
OSErr readDataSize(KMSampleTable table, std::int64_t* value) {
  if (!table) return paramErr;
  *value = 0;
  // Summed in 64 bits, as the runs of a large film can hold more than 4 GB together.
  for (const KMSampleTableEntry& entry : EntryRange(table)) *value += entry.dataSize;
  return noErr;
}
// An empty table has no shortest duration. Without this check the starting value INT64_MAX would
// go out as if it were one.
OSErr readShortest(KMSampleTable table, std::int64_t* value) {
  if (!table || !table->entries.count()) return paramErr;
  *value = INT64_MAX;
  // The plus makes a temporary value of the field, so that std::min takes no reference to the
  // field itself.
  for (const KMSampleTableEntry& entry : EntryRange(table))
    *value = std::min<std::int64_t>(*value, +entry.decodeDuration);
  return noErr;
}
OSErr readLongest(KMSampleTable table, std::int64_t* value) {
  if (!table || !table->entries.count()) return paramErr;
  *value = INT64_MIN;
  for (const KMSampleTableEntry& entry : EntryRange(table))
    *value = std::max<std::int64_t>(*value, +entry.decodeDuration);
  return noErr;
}
// The getter accepts null for one of its two results but not for both, so each of these two
// readers asks for its own end. A null or empty table comes back as paramErr from there.
OSErr readFirstDisplayTime(KMSampleTable table, std::int64_t* value) {
  return KMSampleTableGetMinAndMaxRelativeDisplayTimes(table, value, nullptr);
}
OSErr readLastDisplayTime(KMSampleTable table, std::int64_t* value) {
  return KMSampleTableGetMinAndMaxRelativeDisplayTimes(table, nullptr, value);
}

// One row makes a property known to both KMSampleTableGetPropertyInfo and
// KMSampleTableGetProperty. The size must be 4 or 8: 4 has the value narrowed, and anything else
// is copied out as 8 bytes. Two rows may share a reader and differ in type alone, as 'tded' and
// 'tdur' do.
constexpr struct Property {
  OSType id, type;
  std::uint32_t size;
  Read read;
} properties[] = {
    {'ent#', 'ui32', 4, readEntryCount},      {'dsc#', 'ui32', 4, readDescriptionCount},
    {'drf#', 'ui32', 4, readDataRefCount},    {'sam#', 'comp', 8, readSampleCount},
    {'tded', 'opaq', 8, readDecodeDuration},  {'tdur', 'comp', 8, readDecodeDuration},
    {'tsiz', 'comp', 8, readDataSize},        {'<ddd', 'opaq', 8, readShortest},
    {'>ddd', 'opaq', 8, readLongest},         {'<dis', 'opaq', 8, readFirstDisplayTime},
    {'>dis', 'opaq', 8, readLastDisplayTime},
};

// The result points into the constant array, so it stays valid and nobody has to free it; null
// means an unknown class or ID.
const Property* findProperty(OSType propertyClass, OSType id) {
  if (propertyClass != ownPropertyClass) return nullptr;
  for (const Property& property : properties) {
    if (property.id == id) return &property;
  }
  return nullptr;
}

// Lines for the first few items of a list.
template <typename Append>
void appendLines(MRMutableStringRef text, std::uint32_t count, std::uint32_t limit, Append appendLine) {
  // An empty list gets no line break either, so the brackets of the debug text close directly, as
  // "()}".
  if (count == 0) return;
  MRStringAppend(text, MRLiteral("\n"));
  // With 41 items and a limit of 40, i runs from 0 to 39 and the mark for the rest follows; with
  // exactly 40 there is no mark.
  for (std::uint32_t i = 0; i < std::min(count, limit); ++i) appendLine(i);
  if (count > limit) MRStringAppend(text, MRLiteral("   (...)\n"));
}

}  // namespace

// Type and size depend on the ID alone, so the table is not looked at and may be null. Each result
// is optional.
OSErr KMSampleTableGetPropertyInfo(KMSampleTable, OSType propertyClass, OSType id, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags) {
  const Property* property = findProperty(propertyClass, id);
  if (!property) return noSuchProperty;
  if (type) *type = property->type;
  if (size) *size = property->size;
  if (flags) *flags = canReadNow;
  return noErr;
}

OSErr KMSampleTableGetProperty(KMSampleTable table, OSType propertyClass, OSType id, std::uint32_t size,
                               void* value, std::uint32_t* sizeUsed) {
  if (!value) return paramErr;
  const Property* property = findProperty(propertyClass, id);
  if (!property) return noSuchProperty;
  // A larger buffer is fine: for 'ent#' and 8 bytes, the first 4 are written and sizeUsed says 4.
  if (size < property->size) return bufferTooSmall;
  std::int64_t number = 0;
  // The reader fills a local number, so the caller's buffer stays untouched after an error.
  if (const OSErr error = property->read(table, &number)) return error;
  // Narrowed before it is copied: the first 4 bytes of the 64-bit number would be its upper half
  // on a big-endian machine. Copying with memcpy also allows a buffer that is not aligned.
  if (property->size == 4) {
    const auto small = static_cast<std::uint32_t>(number);
    std::memcpy(value, &small, sizeof small);
  } else {
    std::memcpy(value, &number, sizeof number);
  }
  if (sizeUsed) *sizeUsed = property->size;
  return noErr;
}

// No property can be written, so even those that can be read give noSuchProperty here.
OSErr KMSampleTableSetProperty(KMSampleTable, OSType, OSType, std::uint32_t, const void*) {
  return noSuchProperty;
}

MRStringRef kmSampleTableCopyFormattingDesc(MRTypeRef object, MRDictionaryRef) {
  const auto& table = *static_cast<const OpaqueKMSampleTable*>(object);
  return MRStringCreateWithFormat(table.allocator, nullptr,
                                  MRLiteral("[KMSampleTable: timescale %ld, %ld entries]"),
                                  long{table.timeScale}, static_cast<long>(table.entries.count()));
}

MRStringRef kmSampleTableCopyDebugDesc(MRTypeRef object) {
  const auto& table = *static_cast<const OpaqueKMSampleTable*>(object);
  const MRMutableStringRef text = MRStringCreateMutable(table.allocator, 0);
  if (!text) return nullptr;
  MRStringAppendFormat(
      text, nullptr,
      MRLiteral(
          "<KMSampleTable %p [%p]>{timescale:%ld, %d entries stored at %#lx (space for %d allocated): ("),
      object, static_cast<const void*>(table.allocator), long{table.timeScale}, table.entries.count(),
      reinterpret_cast<unsigned long>(table.entries.place()), table.entries.room());
  // Lists at most 40 entries, and below at most 5 descriptions and 5 data references, so that the
  // text of a long film stays readable. The index counts from 0, the printed number from 1.
  appendLines(text, table.entries.count(), 40, [&](std::uint32_t i) {
    const KMSampleTableEntry entry = table.entries.unnumbered(i);
    MRStringAppendFormat(
        text, nullptr,
        MRLiteral("   %ld : <offset:%lld, size:%ld, decodeDuration:%lld, displayOffset:%lld, "
                  "numberOfSamples:%ld, descID:%ld, sampleFlags:0x%x>\n"),
        static_cast<long>(i) + 1, static_cast<long long>(entry.dataOffset), static_cast<long>(entry.dataSize),
        static_cast<long long>(entry.decodeDuration), static_cast<long long>(entry.displayOffset),
        static_cast<long>(entry.numberOfSamples), static_cast<long>(entry.descriptionID),
        static_cast<unsigned>(entry.sampleFlags));
  });
  MRStringAppend(text, MRLiteral(")}"));
  appendLines(text, table.descriptions.count, 5, [&](std::uint32_t i) {
    // The number is stored unsigned but shown as a signed ID, so 0xFFFFFFFF prints as -1.
    const NumberedHandle& description = table.descriptions.items[i];
    MRStringAppendFormat(text, nullptr, MRLiteral("   %ld : <descriptionH:0x%lx, mediaDescID: %ld>\n"),
                         static_cast<long>(i) + 1, reinterpret_cast<unsigned long>(description.handle),
                         static_cast<long>(static_cast<std::int32_t>(description.number)));
  });
  appendLines(text, table.dataRefs.count, 5, [&](std::uint32_t i) {
    const NumberedHandle& dataRef = table.dataRefs.items[i];
    const Big<OSType> type = dataRef.number;
    // The fifth byte stays 0 and ends the string for %s, as the type fills just the first four. A
    // type of 0 therefore prints as nothing.
    char characters[5] = {};
    std::memcpy(characters, &type, sizeof type);
    MRStringAppendFormat(text, nullptr, MRLiteral("   %ld : <dataRef:%p, dataRefType: %s>\n"),
                         static_cast<long>(i) + 1, static_cast<const void*>(dataRef.handle), characters);
  });
  return text;
}
