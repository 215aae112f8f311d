// Samples of media inside the library. The calls are described in kinemo/media_samples.h.
#pragma once

#include "kinemo/media_samples.h"
#include "kinemo/types.h"

// Declares the library's own calls on samples: counting them, turning sample numbers into times
// and back, adding them with their data or by reference, and reading them out again. Many exist in
// a narrow form, with 32-bit times and 16-bit flags, and in a wide one that keeps decode time and
// display time apart. The three counts return their value directly; the rest answer an error that
// must not be ignored.
std::int32_t GetMediaSampleCount_priv(Media media);
std::int32_t GetMediaSyncSampleCount_priv(Media media);
std::int32_t GetMediaSampleDescriptionCount_priv(Media media);
// The handle is passed by value, so the caller brings one of its own to be filled; the call cannot
// put another in its place.
[[nodiscard]] OSErr GetMediaSampleDescription_priv(Media media, std::int32_t index,
                                                   SampleDescriptionHandle description);
[[nodiscard]] OSErr SetMediaSampleDescription_priv(Media media, std::int32_t index,
                                                   SampleDescriptionHandle description);

[[nodiscard]] OSErr SampleNumToMediaTime_priv(Media media, std::int32_t sampleNum, TimeValue* time,
                                              TimeValue* duration);
// The time asked for and the sample's own start are separate, since a time may fall inside a
// sample: 120 lies in one that starts at 100 and lasts 50.
[[nodiscard]] OSErr MediaTimeToSampleNum_priv(Media media, TimeValue time, std::int32_t* sampleNum,
                                              TimeValue* sampleTime, TimeValue* sampleDuration);
[[nodiscard]] OSErr SampleNumToMediaDecodeTime_priv(Media media, std::int64_t sampleNum, TimeValue64* time,
                                                    TimeValue64* duration);
// Differs from the decode time where a sample has a display offset: decoded at 100 with an offset
// of 20, it is shown at 120.
[[nodiscard]] OSErr SampleNumToMediaDisplayTime_priv(Media media, std::int64_t sampleNum, TimeValue64* time,
                                                     TimeValue64* duration);
// Decode and display times have the same type, so the compiler does not notice when one is passed
// for the other. Where samples have offsets, the same number can then lead to a different sample.
[[nodiscard]] OSErr MediaDecodeTimeToSampleNum_priv(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                                    TimeValue64* sampleTime, TimeValue64* sampleDuration);
[[nodiscard]] OSErr MediaDisplayTimeToSampleNum_priv(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                                     TimeValue64* sampleTime, TimeValue64* sampleDuration);

// Offset and size pick a part of the handle. One duration and one description hold for all samples
// of the call: 10 samples of 100 each take up 1000.
[[nodiscard]] OSErr AddMediaSample_priv(Media media, Handle data, Size offset, Size size,
                                        TimeValue durationPerSample, SampleDescriptionHandle description,
                                        std::int32_t numberOfSamples, std::int16_t flags,
                                        TimeValue* sampleTime);
// Takes a plain address without an offset, so the caller moves the pointer itself to add a part of
// a buffer. Its flags are 32-bit.
[[nodiscard]] OSErr AddMediaSample2_priv(Media media, const void* data, Size size,
                                         TimeValue64 decodeDurationPerSample, TimeValue64 displayOffset,
                                         SampleDescriptionHandle description, std::int32_t numberOfSamples,
                                         std::uint32_t flags, TimeValue64* sampleDecodeTime);
// There are no parameters for size, duration or description here: the frame is all that the caller
// gives.
[[nodiscard]] OSErr AddMediaSampleFromEncodedFrame_priv(Media media, ICMEncodedFrame frame,
                                                        TimeValue64* sampleDecodeTime);
// No data is passed, only where it lies. The offset is 32-bit and signed, so it cannot name a
// place beyond 2147483647.
[[nodiscard]] OSErr AddMediaSampleReference_priv(Media media, std::int32_t dataOffset, Size size,
                                                 TimeValue durationPerSample,
                                                 SampleDescriptionHandle description,
                                                 std::int32_t numberOfSamples, std::int16_t flags,
                                                 TimeValue* sampleTime);
// The array carries no length, so `count` must not be larger than the number of records in it. One
// description serves them all.
[[nodiscard]] OSErr AddMediaSampleReferences_priv(Media media, SampleDescriptionHandle description,
                                                  std::int32_t count, const SampleRef32Record* references,
                                                  TimeValue* sampleTime);
// Takes another type of record, but the sample time that comes back is still 32-bit.
[[nodiscard]] OSErr AddMediaSampleReferences64_priv(Media media, SampleDescriptionHandle description,
                                                    std::int32_t count, const SampleRefRecord* references,
                                                    TimeValue* sampleTime);
// Counts in entries of the table, while the call below counts in samples and takes no description.
// The two kinds of number are not to be mixed.
[[nodiscard]] OSErr AddSampleTableEntriesToMedia_priv(Media media, SampleDescriptionHandle description,
                                                      KMSampleTable table, std::uint32_t firstEntry,
                                                      std::uint32_t entryCount,
                                                      TimeValue64* sampleDecodeTime);
[[nodiscard]] OSErr AddSampleTableToMedia_priv(Media media, KMSampleTable table, std::int64_t firstSample,
                                               std::int64_t sampleCount, TimeValue64* sampleDecodeTime);

// The limits go in by value, and what was really read comes back by address. Go on with `size` and
// `numberOfSamples`, not with the limits.
[[nodiscard]] OSErr GetMediaSample_priv(Media media, Handle data, Size maxSize, Size* size, TimeValue time,
                                        TimeValue* sampleTime, TimeValue* durationPerSample,
                                        SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                        std::int32_t maxSamples, std::int32_t* numberOfSamples,
                                        std::int16_t* flags);
// A plain buffer cannot grow as a handle can, so `maxSize` must not be more than the room that is
// there.
[[nodiscard]] OSErr GetMediaSample2_priv(Media media, void* data, Size maxSize, Size* size,
                                         TimeValue64 decodeTime, TimeValue64* sampleDecodeTime,
                                         TimeValue64* decodeDurationPerSample, TimeValue64* displayOffset,
                                         SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                         std::int32_t maxSamples, std::int32_t* numberOfSamples,
                                         std::uint32_t* flags);
[[nodiscard]] OSErr GetMediaSampleReference_priv(Media media, std::int32_t* dataOffset, Size* size,
                                                 TimeValue time, TimeValue* sampleTime,
                                                 TimeValue* durationPerSample,
                                                 SampleDescriptionHandle description,
                                                 std::int32_t* descriptionIndex, std::int32_t maxSamples,
                                                 std::int32_t* numberOfSamples, std::int16_t* flags);
// The array needs room for `maxRecords` records; `recordCount` is for how many of them were
// filled.
[[nodiscard]] OSErr GetMediaSampleReferences_priv(Media media, TimeValue time, TimeValue* sampleTime,
                                                  SampleDescriptionHandle description,
                                                  std::int32_t* descriptionIndex, std::int32_t maxRecords,
                                                  std::int32_t* recordCount, SampleRef32Record* references);
[[nodiscard]] OSErr GetMediaSampleReferences64_priv(Media media, TimeValue time, TimeValue* sampleTime,
                                                    SampleDescriptionHandle description,
                                                    std::int32_t* descriptionIndex, std::int32_t maxRecords,
                                                    std::int32_t* recordCount, SampleRefRecord* references);
// Three limits apply side by side: samples, duration and entries. The call below has no limit for
// entries and hands back no description.
[[nodiscard]] OSErr CopyMutableSampleTableFromMediaEntries_priv(
    Media media, TimeValue64 startDecodeTime, TimeValue64* sampleDecodeTime,
    SampleDescriptionHandle description, std::int32_t* descriptionIndex, std::int64_t maxSamples,
    TimeValue64 maxDuration, std::int32_t maxEntries, KMSampleTable* table);
[[nodiscard]] OSErr CopyMediaMutableSampleTable_priv(Media media, TimeValue64 startDecodeTime,
                                                     TimeValue64* sampleDecodeTime, std::int64_t maxSamples,
                                                     TimeValue64 maxDuration, KMSampleTable* table);

// In 16-bit flags, for the handler: they are as the handler knows them, and not as clients give them.
inline constexpr std::int16_t handlersFlags = 0x4000;

// `changed` is apart from the error, so a success that had nothing to alter can be told from one
// that did.
[[nodiscard]] OSErr ExtendMediaDecodeDurationToDisplayEndTime_priv(Media media, bool* changed);
[[nodiscard]] OSErr AdjustMediaDisplayEndTimeToDecodeDuration_priv(Media media, bool* changed);
// Display times go in and decode times come out. Where samples are decoded in another order than
// they are shown, the two ranges need not be alike.
[[nodiscard]] OSErr KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange_priv(
    Media media, TimeValue64 displayStart, TimeValue64 displayDuration, std::uint32_t flags,
    TimeValue64* decodeStart, TimeValue64* decodeDuration);

// Numbers of their own that some media give to samples.
[[nodiscard]] OSErr SetMediaSampleID_priv(Media media, std::int32_t sampleNum, std::int32_t sampleID);
[[nodiscard]] OSErr GetMediaSampleID_priv(Media media, std::int32_t sampleNum, std::int32_t* sampleID);
// The way back from an ID to a number. Both are 32-bit integers, so the compiler does not catch a
// mix-up.
[[nodiscard]] OSErr SampleIDToMediaSampleNumber_priv(Media media, std::int32_t sampleID,
                                                     std::int32_t* sampleNum);

// Both are sample numbers of this media, and their order matters: first the sample, then the sync
// sample that stands in for it.
[[nodiscard]] OSErr SetMediaShadowSync_priv(Media media, std::int32_t sampleNum, std::int32_t syncSampleNum);
[[nodiscard]] OSErr GetMediaShadowSync_priv(Media media, std::int32_t sampleNum, std::int32_t* syncSampleNum);

[[nodiscard]] OSErr KMCopySampleMetaData_priv(Media media, KMMetaDataContext* metaData);
// The Words have no names here. This call takes six, the one that gets an association seven, and
// the one for a key five.
[[nodiscard]] OSErr KMSetSampleMetaDataAssociation_priv(Media media, Word, Word, Word, Word, Word, Word);
[[nodiscard]] OSErr KMGetSampleMetaDataAssociation_priv(Media media, Word, Word, Word, Word, Word, Word,
                                                        Word);
[[nodiscard]] OSErr KMGetSampleMetaDataKeyAtIndex_priv(Media media, Word, Word, Word, Word, Word);
