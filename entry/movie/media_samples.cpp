/*
 * Counts, locates, adds and reads the samples of a media, each call going through enter to its
 * _priv counterpart. The functions come in two widths: some use TimeValue, 32-bit sample numbers
 * or 16-bit flags, others use TimeValue64 and keep decode and display time apart. Sample numbers
 * link the lookup calls, which turn a time into a number and a number into a time and duration.
 * Samples can be added from raw data, an encoded frame, references to existing data or a sample
 * table. Inputs are passed on untouched, so no range or null check happens here.
 */
#include "kinemo/media_samples.h"

#include "entry/enter.h"
#include "movie/media_samples.h"

std::int32_t GetMediaSampleCount(Media media) { return enter(GetMediaSampleCount_priv, media); }
std::int32_t GetMediaSyncSampleCount(Media media) { return enter(GetMediaSyncSampleCount_priv, media); }
std::int32_t GetMediaSampleDescriptionCount(Media media) {
  return enter(GetMediaSampleDescriptionCount_priv, media);
}
// The description handle is passed by value and its contents are filled in, so the caller must
// supply an existing handle.
OSErr GetMediaSampleDescription(Media media, std::int32_t index, SampleDescriptionHandle description) {
  return enter(GetMediaSampleDescription_priv, media, index, description);
}
OSErr SetMediaSampleDescription(Media media, std::int32_t index, SampleDescriptionHandle description) {
  return enter(SetMediaSampleDescription_priv, media, index, description);
}
OSErr SampleNumToMediaTime(Media media, std::int32_t sampleNum, TimeValue* time, TimeValue* duration) {
  return enter(SampleNumToMediaTime_priv, media, sampleNum, time, duration);
}
// sampleTime is separate from the time asked for, since that time can fall inside a sample: with
// samples of 100 units starting at 0, time 250 lies in the one that starts at 200.
OSErr MediaTimeToSampleNum(Media media, TimeValue time, std::int32_t* sampleNum, TimeValue* sampleTime,
                           TimeValue* sampleDuration) {
  return enter(MediaTimeToSampleNum_priv, media, time, sampleNum, sampleTime, sampleDuration);
}
OSErr SampleNumToMediaDecodeTime(Media media, std::int64_t sampleNum, TimeValue64* time,
                                 TimeValue64* duration) {
  return enter(SampleNumToMediaDecodeTime_priv, media, sampleNum, time, duration);
}
OSErr SampleNumToMediaDisplayTime(Media media, std::int64_t sampleNum, TimeValue64* time,
                                  TimeValue64* duration) {
  return enter(SampleNumToMediaDisplayTime_priv, media, sampleNum, time, duration);
}
// Decode and display lookups are separate because the two orders can differ: frames decoded as 1,
// 2, 3 may be shown as 1, 3, 2. Pick the function whose timeline the given time belongs to.
OSErr MediaDecodeTimeToSampleNum(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                 TimeValue64* sampleTime, TimeValue64* sampleDuration) {
  return enter(MediaDecodeTimeToSampleNum_priv, media, time, sampleNum, sampleTime, sampleDuration);
}
OSErr MediaDisplayTimeToSampleNum(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                  TimeValue64* sampleTime, TimeValue64* sampleDuration) {
  return enter(MediaDisplayTimeToSampleNum_priv, media, time, sampleNum, sampleTime, sampleDuration);
}
// offset and size select part of the handle: offset 100 with size 50 covers bytes 100 to 149. The
// duration is per sample, so 10 samples of 20 units add 200 units in all.
OSErr AddMediaSample(Media media, Handle data, Size offset, Size size, TimeValue durationPerSample,
                     SampleDescriptionHandle description, std::int32_t numberOfSamples, std::int16_t flags,
                     TimeValue* sampleTime) {
  return enter(AddMediaSample_priv, media, data, offset, size, durationPerSample, description,
               numberOfSamples, flags, sampleTime);
}
// Takes a plain pointer with no offset, so a caller starting inside a buffer advances the pointer
// itself. A sample decoded at 300 with a displayOffset of 20 is displayed at 320. The 32-bit flags
// have room for bits that the 16-bit flags of AddMediaSample cannot carry, such as 0x10000.
OSErr AddMediaSample2(Media media, const void* data, Size size, TimeValue64 decodeDurationPerSample,
                      TimeValue64 displayOffset, SampleDescriptionHandle description,
                      std::int32_t numberOfSamples, std::uint32_t flags, TimeValue64* sampleDecodeTime) {
  return enter(AddMediaSample2_priv, media, data, size, decodeDurationPerSample, displayOffset, description,
               numberOfSamples, flags, sampleDecodeTime);
}
OSErr AddMediaSampleFromEncodedFrame(Media media, ICMEncodedFrame frame, TimeValue64* sampleDecodeTime) {
  return enter(AddMediaSampleFromEncodedFrame_priv, media, frame, sampleDecodeTime);
}
// Passes an offset and a size but no bytes, so the sample data has to exist in the media's storage
// on its own. The signed 32-bit offset cannot go past 2147483647.
OSErr AddMediaSampleReference(Media media, std::int32_t dataOffset, Size size, TimeValue durationPerSample,
                              SampleDescriptionHandle description, std::int32_t numberOfSamples,
                              std::int16_t flags, TimeValue* sampleTime) {
  return enter(AddMediaSampleReference_priv, media, dataOffset, size, durationPerSample, description,
               numberOfSamples, flags, sampleTime);
}
// count must not exceed the number of records behind references, as the pointer carries no length.
OSErr AddMediaSampleReferences(Media media, SampleDescriptionHandle description, std::int32_t count,
                               const SampleRef32Record* references, TimeValue* sampleTime) {
  return enter(AddMediaSampleReferences_priv, media, description, count, references, sampleTime);
}
// Differs from AddMediaSampleReferences in the record type only; sampleTime is still a TimeValue
// and count still has 32 bits.
OSErr AddMediaSampleReferences64(Media media, SampleDescriptionHandle description, std::int32_t count,
                                 const SampleRefRecord* references, TimeValue* sampleTime) {
  return enter(AddMediaSampleReferences64_priv, media, description, count, references, sampleTime);
}
// firstEntry and entryCount select table entries, while AddSampleTableToMedia selects by sample.
// If one entry stood for 30 samples, an entryCount of 1 would match a sampleCount of 30.
OSErr AddSampleTableEntriesToMedia(Media media, SampleDescriptionHandle description, KMSampleTable table,
                                   std::uint32_t firstEntry, std::uint32_t entryCount,
                                   TimeValue64* sampleDecodeTime) {
  return enter(AddSampleTableEntriesToMedia_priv, media, description, table, firstEntry, entryCount,
               sampleDecodeTime);
}
OSErr AddSampleTableToMedia(Media media, KMSampleTable table, std::int64_t firstSample,
                            std::int64_t sampleCount, TimeValue64* sampleDecodeTime) {
  return enter(AddSampleTableToMedia_priv, media, table, firstSample, sampleCount, sampleDecodeTime);
}
// maxSize and maxSamples are limits given by value, while size and numberOfSamples report what was
// returned. A handle's block can be resized without changing the handle, which is why data can be
// passed directly.
OSErr GetMediaSample(Media media, Handle data, Size maxSize, Size* size, TimeValue time,
                     TimeValue* sampleTime, TimeValue* durationPerSample, SampleDescriptionHandle description,
                     std::int32_t* descriptionIndex, std::int32_t maxSamples, std::int32_t* numberOfSamples,
                     std::int16_t* flags) {
  return enter(GetMediaSample_priv, media, data, maxSize, size, time, sampleTime, durationPerSample,
               description, descriptionIndex, maxSamples, numberOfSamples, flags);
}
// data is a plain pointer and cannot be grown for the caller, so maxSize must not exceed the
// buffer's real length: a 4096-byte buffer goes with a maxSize of 4096 or less.
OSErr GetMediaSample2(Media media, void* data, Size maxSize, Size* size, TimeValue64 decodeTime,
                      TimeValue64* sampleDecodeTime, TimeValue64* decodeDurationPerSample,
                      TimeValue64* displayOffset, SampleDescriptionHandle description,
                      std::int32_t* descriptionIndex, std::int32_t maxSamples, std::int32_t* numberOfSamples,
                      std::uint32_t* flags) {
  return enter(GetMediaSample2_priv, media, data, maxSize, size, decodeTime, sampleDecodeTime,
               decodeDurationPerSample, displayOffset, description, descriptionIndex, maxSamples,
               numberOfSamples, flags);
}
OSErr GetMediaSampleReference(Media media, std::int32_t* dataOffset, Size* size, TimeValue time,
                              TimeValue* sampleTime, TimeValue* durationPerSample,
                              SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                              std::int32_t maxSamples, std::int32_t* numberOfSamples, std::int16_t* flags) {
  return enter(GetMediaSampleReference_priv, media, dataOffset, size, time, sampleTime, durationPerSample,
               description, descriptionIndex, maxSamples, numberOfSamples, flags);
}
// references must have room for maxRecords records; read back only the first recordCount of them.
OSErr GetMediaSampleReferences(Media media, TimeValue time, TimeValue* sampleTime,
                               SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                               std::int32_t maxRecords, std::int32_t* recordCount,
                               SampleRef32Record* references) {
  return enter(GetMediaSampleReferences_priv, media, time, sampleTime, description, descriptionIndex,
               maxRecords, recordCount, references);
}
OSErr GetMediaSampleReferences64(Media media, TimeValue time, TimeValue* sampleTime,
                                 SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                 std::int32_t maxRecords, std::int32_t* recordCount,
                                 SampleRefRecord* references) {
  return enter(GetMediaSampleReferences64_priv, media, time, sampleTime, description, descriptionIndex,
               maxRecords, recordCount, references);
}
// Three separate limits are passed for the copy: samples, duration and table entries.
// sampleDecodeTime is an output apart from startDecodeTime, because the requested time may lie
// inside a sample.
OSErr CopyMutableSampleTableFromMediaEntries(Media media, TimeValue64 startDecodeTime,
                                             TimeValue64* sampleDecodeTime,
                                             SampleDescriptionHandle description,
                                             std::int32_t* descriptionIndex, std::int64_t maxSamples,
                                             TimeValue64 maxDuration, std::int32_t maxEntries,
                                             KMSampleTable* table) {
  return enter(CopyMutableSampleTableFromMediaEntries_priv, media, startDecodeTime, sampleDecodeTime,
               description, descriptionIndex, maxSamples, maxDuration, maxEntries, table);
}
OSErr CopyMediaMutableSampleTable(Media media, TimeValue64 startDecodeTime, TimeValue64* sampleDecodeTime,
                                  std::int64_t maxSamples, TimeValue64 maxDuration, KMSampleTable* table) {
  return enter(CopyMediaMutableSampleTable_priv, media, startDecodeTime, sampleDecodeTime, maxSamples,
               maxDuration, table);
}
// changed is reported apart from the OSErr, so a successful call that had nothing to do can be
// told from one that altered the media.
OSErr ExtendMediaDecodeDurationToDisplayEndTime(Media media, bool* changed) {
  return enter(ExtendMediaDecodeDurationToDisplayEndTime_priv, media, changed);
}
OSErr AdjustMediaDisplayEndTimeToDecodeDuration(Media media, bool* changed) {
  return enter(AdjustMediaDisplayEndTimeToDecodeDuration_priv, media, changed);
}
// The decode range is a result of its own because decode order can differ from display order, so
// frames shown within a span need not be decoded within the same span.
OSErr KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange(Media media, TimeValue64 displayStart,
                                                      TimeValue64 displayDuration, std::uint32_t flags,
                                                      TimeValue64* decodeStart, TimeValue64* decodeDuration) {
  return enter(KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange_priv, media, displayStart, displayDuration,
               flags, decodeStart, decodeDuration);
}
OSErr SetMediaShadowSync(Media media, std::int32_t sampleNum, std::int32_t syncSampleNum) {
  return enter(SetMediaShadowSync_priv, media, sampleNum, syncSampleNum);
}
OSErr GetMediaShadowSync(Media media, std::int32_t sampleNum, std::int32_t* syncSampleNum) {
  return enter(GetMediaShadowSync_priv, media, sampleNum, syncSampleNum);
}
OSErr KMCopySampleMetaData(Media media, KMMetaDataContext* metaData) {
  return enter(KMCopySampleMetaData_priv, media, metaData);
}
// The six Word arguments share a type and are passed on by position, so the compiler cannot catch
// a changed order.
OSErr KMSetSampleMetaDataAssociation(Media media, Word a, Word b, Word c, Word d, Word e, Word f) {
  return enter(KMSetSampleMetaDataAssociation_priv, media, a, b, c, d, e, f);
}
OSErr KMGetSampleMetaDataAssociation(Media media, Word a, Word b, Word c, Word d, Word e, Word f, Word g) {
  return enter(KMGetSampleMetaDataAssociation_priv, media, a, b, c, d, e, f, g);
}
OSErr KMGetSampleMetaDataKeyAtIndex(Media media, Word a, Word b, Word c, Word d, Word e) {
  return enter(KMGetSampleMetaDataKeyAtIndex_priv, media, a, b, c, d, e);
}
