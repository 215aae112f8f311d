// The samples of a media: adding them, reading them back, and finding them by number and by time.
//
// A media's handler keeps its samples, and most calls hand their arguments on to it. Samples and descriptions
// count from 1, times are in the media's time scale. A sample is decoded at its decode time, the sum of the
// durations before it, and shown at its display time, which is that plus its display offset.
//
// Calls that answer an error record it as well; those that answer a number answer 0 after an error. NULL, and
// a media that was disposed of, are invalidMedia. Where a call answers several things, every address may be
// NULL unless said otherwise.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/sample_table.h"
#include "kinemo/types.h"

// What a sample is. Without a flag it is a sync sample: it is decoded without any other.
enum MediaSampleFlags : std::uint32_t { sampleIsNotSync = 0x1, sampleIsPartialSync = 0x2 };

// A run of samples below 4 GB; SampleRefRecord is the same with 64-bit offsets.
#pragma pack(push, 2)
struct SampleRef32Record {
  std::uint32_t dataOffset;
  std::uint32_t dataSize;  // of all samples together
  std::int32_t durationPerSample;
  std::uint32_t numberOfSamples;
  std::uint16_t flags;
};
#pragma pack(pop)
static_assert(sizeof(SampleRef32Record) == 18);

extern "C" {

std::int32_t GetMediaSampleCount(Media media);
std::int32_t GetMediaSyncSampleCount(Media media);

// --- Sample descriptions: what the samples are made of. They are copied from and into the caller's handle.

std::int32_t GetMediaSampleDescriptionCount(Media media);
OSErr GetMediaSampleDescription(Media media, std::int32_t index, SampleDescriptionHandle description);
OSErr SetMediaSampleDescription(Media media, std::int32_t index, SampleDescriptionHandle description);

// --- Finding samples. The older calls have 32-bit times and no display offsets.

OSErr SampleNumToMediaTime(Media media, std::int32_t sampleNum, TimeValue* time, TimeValue* duration);
OSErr MediaTimeToSampleNum(Media media, TimeValue time, std::int32_t* sampleNum, TimeValue* sampleTime,
                           TimeValue* sampleDuration);
OSErr SampleNumToMediaDecodeTime(Media media, std::int64_t sampleNum, TimeValue64* time,
                                 TimeValue64* duration);
OSErr SampleNumToMediaDisplayTime(Media media, std::int64_t sampleNum, TimeValue64* time,
                                  TimeValue64* duration);
OSErr MediaDecodeTimeToSampleNum(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                 TimeValue64* sampleTime, TimeValue64* sampleDuration);
OSErr MediaDisplayTimeToSampleNum(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                  TimeValue64* sampleTime, TimeValue64* sampleDuration);

// --- Adding samples with their data, between BeginMediaEdits and EndMediaEdits (kinemo/media_data.h). They
// go behind the samples that are there. `size` is that of all samples together; a duration of 0 is
// badDuration. A description that names no data reference stands for one with the media's default. One that
// was read from a media names its data reference there: set its `dataRefIndex` to 0 before you add it to
// another.

OSErr AddMediaSample(Media media, Handle data, Size offset, Size size, TimeValue durationPerSample,
                     SampleDescriptionHandle description, std::int32_t numberOfSamples, std::int16_t flags,
                     TimeValue* sampleTime);
OSErr AddMediaSample2(Media media, const void* data, Size size, TimeValue64 decodeDurationPerSample,
                      TimeValue64 displayOffset, SampleDescriptionHandle description,
                      std::int32_t numberOfSamples, std::uint32_t flags, TimeValue64* sampleDecodeTime);
// What a compression session made, with the times and the description that the frame carries.
OSErr AddMediaSampleFromEncodedFrame(Media media, ICMEncodedFrame frame, TimeValue64* sampleDecodeTime);

// --- Adding samples whose data lie in the media's data already

OSErr AddMediaSampleReference(Media media, std::int32_t dataOffset, Size size, TimeValue durationPerSample,
                              SampleDescriptionHandle description, std::int32_t numberOfSamples,
                              std::int16_t flags, TimeValue* sampleTime);
OSErr AddMediaSampleReferences(Media media, SampleDescriptionHandle description, std::int32_t count,
                               const SampleRef32Record* references, TimeValue* sampleTime);
OSErr AddMediaSampleReferences64(Media media, SampleDescriptionHandle description, std::int32_t count,
                                 const SampleRefRecord* references, TimeValue* sampleTime);

// Whole entries of a table, all with this description.
OSErr AddSampleTableEntriesToMedia(Media media, SampleDescriptionHandle description, KMSampleTable table,
                                   std::uint32_t firstEntry, std::uint32_t entryCount,
                                   TimeValue64* sampleDecodeTime);
// Samples with the descriptions that the table has for them. The decode time is -1 when nothing was added;
// after an error in the middle, what was added before stays.
OSErr AddSampleTableToMedia(Media media, KMSampleTable table, std::int64_t firstSample,
                            std::int64_t sampleCount, TimeValue64* sampleDecodeTime);

// --- Reading samples with their data: the one at a time and those behind it that are like it, as many as the
// caller wants; 0 stands for all. The description is copied into the caller's handle. bufferTooSmall when the
// data is larger than `maxSize`; `size` receives what is needed.

// The handle takes the size of the data. A `maxSize` of 0 is no limit.
OSErr GetMediaSample(Media media, Handle data, Size maxSize, Size* size, TimeValue time,
                     TimeValue* sampleTime, TimeValue* durationPerSample, SampleDescriptionHandle description,
                     std::int32_t* descriptionIndex, std::int32_t maxSamples, std::int32_t* numberOfSamples,
                     std::int16_t* flags);
// With a buffer of `maxSize` bytes, or NULL to learn the size only. 0 samples stand for as many as fit.
OSErr GetMediaSample2(Media media, void* data, Size maxSize, Size* size, TimeValue64 decodeTime,
                      TimeValue64* sampleDecodeTime, TimeValue64* decodeDurationPerSample,
                      TimeValue64* displayOffset, SampleDescriptionHandle description,
                      std::int32_t* descriptionIndex, std::int32_t maxSamples, std::int32_t* numberOfSamples,
                      std::uint32_t* flags);

// --- Reading where samples lie. Data beyond 4 GB is needs64BitCall, except for the 64-bit call.

OSErr GetMediaSampleReference(Media media, std::int32_t* dataOffset, Size* size, TimeValue time,
                              TimeValue* sampleTime, TimeValue* durationPerSample,
                              SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                              std::int32_t maxSamples, std::int32_t* numberOfSamples, std::int16_t* flags);
// Fills in as many records as there is room for, all of one description.
OSErr GetMediaSampleReferences(Media media, TimeValue time, TimeValue* sampleTime,
                               SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                               std::int32_t maxRecords, std::int32_t* recordCount,
                               SampleRef32Record* references);
OSErr GetMediaSampleReferences64(Media media, TimeValue time, TimeValue* sampleTime,
                                 SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                 std::int32_t maxRecords, std::int32_t* recordCount,
                                 SampleRefRecord* references);

// New tables, which the caller releases, from the sample at a decode time on. A limit of 0 is none; the last
// sample may reach beyond the limit of duration. The first form answers samples of one description, in at
// most `maxEntries` entries without a description; the second puts pieces together until the media ends or a
// limit is reached, with their descriptions.
OSErr CopyMutableSampleTableFromMediaEntries(Media media, TimeValue64 startDecodeTime,
                                             TimeValue64* sampleDecodeTime,
                                             SampleDescriptionHandle description,
                                             std::int32_t* descriptionIndex, std::int64_t maxSamples,
                                             TimeValue64 maxDuration, std::int32_t maxEntries,
                                             KMSampleTable* table);
OSErr CopyMediaMutableSampleTable(Media media, TimeValue64 startDecodeTime, TimeValue64* sampleDecodeTime,
                                  std::int64_t maxSamples, TimeValue64 maxDuration, KMSampleTable* table);

// --- How long the media is. A media with display offsets may show its last sample for longer than its
// samples take to decode, or end before: these calls make the two ends agree. `changed` tells whether they
// had to.

OSErr ExtendMediaDecodeDurationToDisplayEndTime(Media media, bool* changed);
OSErr AdjustMediaDisplayEndTimeToDecodeDuration(Media media, bool* changed);

// The decode times that have to be copied, so that a range of display times can be shown from the copy.
// `flags` is 0.
OSErr KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange(Media media, TimeValue64 displayStart,
                                                      TimeValue64 displayDuration, std::uint32_t flags,
                                                      TimeValue64* decodeStart, TimeValue64* decodeDuration);

// --- Sync samples that stand in for samples that are not, for media whose handler keeps any. The library's
// own handlers do not: plugInLacksCall.

OSErr SetMediaShadowSync(Media media, std::int32_t sampleNum, std::int32_t syncSampleNum);
OSErr GetMediaShadowSync(Media media, std::int32_t sampleNum, std::int32_t* syncSampleNum);

// --- Metadata of single samples, for media whose handler keeps any. The caller releases what it copies; what
// the other arguments mean is the handler's matter.

OSErr KMCopySampleMetaData(Media media, KMMetaDataContext* metaData);
OSErr KMSetSampleMetaDataAssociation(Media media, Word, Word, Word, Word, Word, Word);
OSErr KMGetSampleMetaDataAssociation(Media media, Word, Word, Word, Word, Word, Word, Word);
OSErr KMGetSampleMetaDataKeyAtIndex(Media media, Word, Word, Word, Word, Word);

}  // extern "C"
