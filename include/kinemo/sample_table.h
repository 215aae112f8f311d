// Sample tables: where the samples of a stretch of media lie, how long they last and when they are shown.
//
// A table is a list of entries. An entry is a run of samples whose data lie back to back and that are alike
// in size, duration, display offset, description and flags. Samples, entries, descriptions and data
// references count from 1. All times are in the table's own time scale. A sample is decoded at its decode
// time, the sum of the durations before it, and shown at its display time, which is that plus its display
// offset.
//
// From its entries a table derives the number of samples, the total duration, where each entry begins, and
// whether any sample has a display offset. All answers go by the entries as they are now.
//
// A table belongs to one thread at a time, for reading too. Unless a call says otherwise it answers paramErr
// for a table of NULL, for a missing output that it needs, and for entries that the table does not have; a
// call that answers a value then answers 0. No call records a movies error.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

#pragma pack(push, 1)
struct KMSampleTableEntry {
  std::int64_t firstSampleNum;   // derived
  std::int64_t firstDecodeTime;  // derived
  std::int32_t descriptionID;    // 0 for none
  std::int64_t dataOffset;       // of the first sample
  std::uint32_t dataSize;        // of all samples together
  std::int64_t decodeDuration;   // of each sample
  std::int64_t displayOffset;    // may be negative
  std::uint32_t numberOfSamples;
  std::uint32_t sampleFlags;
};

// A run of samples without a display offset.
struct SampleRefRecord {
  std::int64_t dataOffset;
  std::uint32_t dataSize;  // of all samples together
  std::int32_t durationPerSample;
  std::uint32_t numberOfSamples;
  std::uint16_t flags;
};
#pragma pack(pop)
static_assert(sizeof(KMSampleTableEntry) == 56 && sizeof(SampleRefRecord) == 22);

struct STSampleInfo {
  std::uint32_t sampleNum;
  std::int64_t decodeTime, decodeDuration, displayOffset;
};

// What KMSampleTableGetNextAttributeChange compares.
enum KMSampleTableAttributes : std::uint32_t {
  kmSampleTableContiguity = 0x01,  // a sample's data begin where the data of the one before end
  kmSampleTableSizePerSample = 0x02,
  kmSampleTableDecodeDuration = 0x04,
  kmSampleTableDisplayOffset = 0x08,
  kmSampleTableDescriptionID = 0x10,
  kmSampleTableSampleFlags = 0x20,
};

extern "C" {

MRTypeID KMSampleTableGetTypeID();

// --- Making tables. The caller releases what it gets. The hints are not read. The copies have the entries of
// the source, but not its descriptions, data references and metadata.

OSErr KMSampleTableCreateMutable(MRAllocatorRef allocator, TimeScale scale, const void* hints,
                                 KMSampleTable* table);
OSErr KMSampleTableCreateMutableCopy(MRAllocatorRef allocator, KMSampleTable source, const void* hints,
                                     KMSampleTable* table);
OSErr KMSampleTableCreateMutableCopyFromRange(MRAllocatorRef allocator, KMSampleTable source,
                                              const void* hints, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, KMSampleTable* table);
KMSampleTable KMSampleTableRetain(KMSampleTable table);
void KMSampleTableRelease(KMSampleTable table);

// --- The whole table

// Converts durations and display offsets; a duration stays at least 1.
OSErr KMSampleTableSetTimeScale(KMSampleTable table, TimeScale scale);
TimeScale KMSampleTableGetTimeScale(KMSampleTable table);

std::uint32_t KMSampleTableGetNumberOfEntries(KMSampleTable table);
std::int64_t KMSampleTableGetNumberOfSamples(KMSampleTable table);

// Added up anew from the entries.
std::int64_t KMSampleTableGetTotalDecodeDuration(KMSampleTable table, OSErr* error);

// All entries in a row, until the table changes; NULL for none, and without memory. `format` receives 1.
const KMSampleTableEntry* KMSampleTableGetEntriesPtr(KMSampleTable table, std::uint32_t* format);

// Either output may be NULL. An empty table has neither: paramErr.
OSErr KMSampleTableGetMinAndMaxDisplayOffsets(KMSampleTable table, std::int64_t* minimum,
                                              std::int64_t* maximum);
// Display times from the table's beginning. The larger one is when the sample shown last appears, not its
// end.
OSErr KMSampleTableGetMinAndMaxRelativeDisplayTimes(KMSampleTable table, std::int64_t* minimum,
                                                    std::int64_t* maximum);

// Whether any of these entries lies beyond 4 GB, has a display offset, or has one of the flags.
OSErr KMSampleTableGetAny64BitDataOffsetsExist(KMSampleTable table, std::uint32_t firstEntry,
                                               std::uint32_t entryCount, bool* result);
OSErr KMSampleTableGetAnyNonZeroDisplayOffsetsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                    std::uint32_t entryCount, bool* result);
OSErr KMSampleTableGetAnyMatchingSampleFlagsExist(KMSampleTable table, std::uint32_t firstEntry,
                                                  std::uint32_t entryCount, std::uint32_t flags,
                                                  bool* result);

// --- Adding and replacing. An output that says where the new things are may be NULL.

// New entries are all 0; fill them in.
OSErr KMSampleTableSetNumberOfEntries(KMSampleTable table, std::uint32_t count);

// `dataSize` is that of all samples, and the new entry has no description.
OSErr KMSampleTableAddEntry(KMSampleTable table, std::int64_t dataOffset, std::uint32_t dataSize,
                            std::int64_t decodeDuration, std::int64_t displayOffset,
                            std::uint32_t numberOfSamples, std::uint32_t sampleFlags,
                            std::uint32_t* entryIndex);
OSErr KMSampleTableAddSampleReferences(KMSampleTable table, std::int64_t dataOffset,
                                       std::uint32_t dataSizePerSample, std::int64_t decodeDurationPerSample,
                                       std::int64_t displayOffset, std::int64_t numberOfSamples,
                                       std::uint32_t sampleFlags, std::int32_t descriptionID,
                                       std::int64_t* firstSampleNum);
// Of a record's flags the lowest two bits are kept.
OSErr KMSampleTableAddEntriesFromSampleRefs(KMSampleTable table, std::uint32_t count,
                                            const SampleRefRecord* references, std::uint32_t* firstEntry);

// Copies entries over others, with the numbers of their descriptions as they are. With `grow` they may reach
// beyond the table's end.
OSErr KMSampleTableReplaceEntries(KMSampleTable table, std::uint32_t firstEntry, KMSampleTable source,
                                  std::uint32_t firstSourceEntry, std::uint32_t entryCount, bool grow);

// Replaces samples by samples of another table, with their descriptions and in this table's time scale. A
// count of -1 means up to the end, a first sample of -1 appends. Without a source the samples are removed.
// noSuchSample for samples that a table does not have.
OSErr KMSampleTableReplaceRange(KMSampleTable table, std::int64_t firstSample, std::int64_t sampleCount,
                                KMSampleTable source, std::int64_t firstSourceSample,
                                std::int64_t sourceSampleCount);

// --- Samples. The values that are answered are 0 for a sample that the table does not have.

std::int64_t KMSampleTableGetDataOffset(KMSampleTable table, std::int64_t sampleNum);
std::uint32_t KMSampleTableGetDataSizePerSample(KMSampleTable table, std::int64_t sampleNum);
std::int64_t KMSampleTableGetDecodeDuration(KMSampleTable table, std::int64_t sampleNum);
std::int64_t KMSampleTableGetDisplayOffset(KMSampleTable table, std::int64_t sampleNum);
std::int32_t KMSampleTableGetSampleDescriptionID(KMSampleTable table, std::int64_t sampleNum);
std::uint32_t KMSampleTableGetSampleFlags(KMSampleTable table, std::int64_t sampleNum);

// The first sample after this one that differs from it in one of the attributes, or one more than there are
// samples. Without attributes it is the first sample of the next entry. noSuchSample for a sample that there
// is not, also without a table.
OSErr KMSampleTableGetNextAttributeChange(KMSampleTable table, std::int64_t sampleNum,
                                          std::uint32_t attributes, std::int64_t* nextSampleNum);

// The entry that holds a sample, and that entry's first sample; 0 and 0 for a sample that there is not.
OSErr KMSampleTableSampleNumToEntryIndex(KMSampleTable table, std::int64_t sampleNum,
                                         std::uint32_t* entryIndex, std::int64_t* firstSampleNum);
OSErr KMSampleTableEntryIndexToSampleNum(KMSampleTable table, std::uint32_t entryIndex,
                                         std::int64_t* sampleNum);
OSErr KMSampleTableEntryRangeToSampleNumRange(KMSampleTable table, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, std::int64_t* firstSampleNum,
                                              std::int64_t* lastSampleNum);

// --- Times. noSampleAtTime for a time outside the samples, noSuchSample for a sample that there is not.

OSErr KMSampleTableDecodeTimeToSampleNum(KMSampleTable table, std::int64_t decodeTime, STSampleInfo* info);
OSErr KMSampleTableSampleNumToDecodeTime(KMSampleTable table, std::int64_t sampleNum, STSampleInfo* info);

// When a run of samples is shown: when the first and the last of them appear, when the last one ends, and
// which they are. Every output may be NULL.
OSErr KMSampleTableSampleNumRangeToDisplayTimeRange(KMSampleTable table, std::int64_t firstSample,
                                                    std::int64_t sampleCount, std::int64_t* minDisplayTime,
                                                    std::int64_t* maxDisplayTime,
                                                    std::int64_t* endDisplayTime,
                                                    std::int64_t* earliestSample, std::int64_t* latestSample);

// --- Sample descriptions. The table keeps copies, and hands out copies that the caller disposes of. The
// media description ID is a number of the caller's own. noSuchSampleDescription for a description that there
// is not.

// A description that the table has already is not added again; its ID is answered.
OSErr KMSampleTableAddSampleDescription(KMSampleTable table, SampleDescriptionHandle description,
                                        std::int32_t mediaDescriptionID, std::int32_t* descriptionID);
OSErr KMSampleTableSetSampleDescription(KMSampleTable table, std::int32_t descriptionID,
                                        SampleDescriptionHandle description, std::int32_t mediaDescriptionID);
OSErr KMSampleTableCopySampleDescription(KMSampleTable table, std::int32_t descriptionID,
                                         std::int32_t* mediaDescriptionID,
                                         SampleDescriptionHandle* description);

// --- Data references, kept in the same way. noSuchDataRef for one that there is not.

OSErr KMSampleTableAddDataRef(KMSampleTable table, Handle dataRef, OSType type, std::int16_t* index);
OSErr KMSampleTableSetDataRef(KMSampleTable table, std::int16_t index, Handle dataRef, OSType type);
OSErr KMSampleTableCopyDataRef(KMSampleTable table, std::int16_t index, Handle* dataRef, OSType* type);

// The metadata attached to the table, or NULL. The caller releases it.
OSErr KMSampleTableCopyMetaData(KMSampleTable table, KMMetaDataContext* metaData);

// --- Properties, all of class 'kmst'. They can only be read.
//
//   'ent#' 'dsc#' 'drf#'   32 bits   entries, descriptions, data references
//   'sam#'                 64 bits   samples (derived)
//   'tded' 'tdur'          64 bits   total decode duration
//   'tsiz'                 64 bits   bytes of all samples
//   '<ddd' '>ddd'          64 bits   shortest and longest decode duration
//   '<dis' '>dis'          64 bits   as KMSampleTableGetMinAndMaxRelativeDisplayTimes answers them

OSErr KMSampleTableGetPropertyInfo(KMSampleTable table, OSType propertyClass, OSType property, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags);
OSErr KMSampleTableGetProperty(KMSampleTable table, OSType propertyClass, OSType property, std::uint32_t size,
                               void* value, std::uint32_t* sizeUsed);
OSErr KMSampleTableSetProperty(KMSampleTable table, OSType propertyClass, OSType property, std::uint32_t size,
                               const void* value);

// --- One field of one entry. The error of the second group may be NULL.

OSErr KMSampleTableSetEntryDataOffset(KMSampleTable table, std::uint32_t entry, std::int64_t value);
OSErr KMSampleTableSetEntryDataSize(KMSampleTable table, std::uint32_t entry, std::uint32_t value);
OSErr KMSampleTableSetEntryDecodeDuration(KMSampleTable table, std::uint32_t entry, std::int64_t value);
OSErr KMSampleTableSetEntryDisplayOffset(KMSampleTable table, std::uint32_t entry, std::int64_t value);
OSErr KMSampleTableSetEntryNumberOfSamples(KMSampleTable table, std::uint32_t entry, std::uint32_t value);
OSErr KMSampleTableSetEntrySampleFlags(KMSampleTable table, std::uint32_t entry, std::uint32_t value);
OSErr KMSampleTableSetEntryDescriptionID(KMSampleTable table, std::uint32_t entry, std::int32_t value);

std::int64_t KMSampleTableGetEntryDataOffset(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::uint32_t KMSampleTableGetEntryDataSize(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::int64_t KMSampleTableGetEntryDecodeDuration(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::int64_t KMSampleTableGetEntryDisplayOffset(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::uint32_t KMSampleTableGetEntryNumberOfSamples(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::uint32_t KMSampleTableGetEntrySampleFlags(KMSampleTable table, std::uint32_t entry, OSErr* error);
std::int32_t KMSampleTableGetEntryDescriptionID(KMSampleTable table, std::uint32_t entry, OSErr* error);

// --- One whole entry. Every output may be NULL. Setting it takes its description away.

OSErr KMSampleTableGetEntryInfo(KMSampleTable table, std::uint32_t entry, std::int64_t* dataOffset,
                                std::uint32_t* dataSize, std::int64_t* decodeDuration,
                                std::int64_t* displayOffset, std::uint32_t* numberOfSamples,
                                std::uint32_t* sampleFlags);
OSErr KMSampleTableSetEntryInfo(KMSampleTable table, std::uint32_t entry, std::int64_t dataOffset,
                                std::uint32_t dataSize, std::int64_t decodeDuration,
                                std::int64_t displayOffset, std::uint32_t numberOfSamples,
                                std::uint32_t sampleFlags);

// --- One field of several entries. When there are fewer values than entries, the last value serves for the
// rest; at least one is needed.

OSErr KMSampleTableSetEntriesDataOffsets(KMSampleTable table, std::uint32_t firstEntry,
                                         std::uint32_t entryCount, std::uint32_t valueCount,
                                         const std::int64_t* values);
OSErr KMSampleTableSetEntriesDataSizes(KMSampleTable table, std::uint32_t firstEntry,
                                       std::uint32_t entryCount, std::uint32_t valueCount,
                                       const std::uint32_t* values);
OSErr KMSampleTableSetEntriesDecodeDurations(KMSampleTable table, std::uint32_t firstEntry,
                                             std::uint32_t entryCount, std::uint32_t valueCount,
                                             const std::int64_t* values);
OSErr KMSampleTableSetEntriesDisplayOffsets(KMSampleTable table, std::uint32_t firstEntry,
                                            std::uint32_t entryCount, std::uint32_t valueCount,
                                            const std::int64_t* values);
OSErr KMSampleTableSetEntriesNumbersOfSamples(KMSampleTable table, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, std::uint32_t valueCount,
                                              const std::uint32_t* values);
OSErr KMSampleTableSetEntriesSampleFlags(KMSampleTable table, std::uint32_t firstEntry,
                                         std::uint32_t entryCount, std::uint32_t valueCount,
                                         const std::uint32_t* values);

OSErr KMSampleTableGetEntriesDataOffsets(KMSampleTable table, std::uint32_t firstEntry,
                                         std::uint32_t entryCount, std::int64_t* values);
OSErr KMSampleTableGetEntriesDataSizes(KMSampleTable table, std::uint32_t firstEntry,
                                       std::uint32_t entryCount, std::uint32_t* values);
OSErr KMSampleTableGetEntriesDecodeDurations(KMSampleTable table, std::uint32_t firstEntry,
                                             std::uint32_t entryCount, std::int64_t* values);
OSErr KMSampleTableGetEntriesDisplayOffsets(KMSampleTable table, std::uint32_t firstEntry,
                                            std::uint32_t entryCount, std::int64_t* values);
OSErr KMSampleTableGetEntriesNumbersOfSamples(KMSampleTable table, std::uint32_t firstEntry,
                                              std::uint32_t entryCount, std::uint32_t* values);
OSErr KMSampleTableGetEntriesSampleFlags(KMSampleTable table, std::uint32_t firstEntry,
                                         std::uint32_t entryCount, std::uint32_t* values);

}  // extern "C"
