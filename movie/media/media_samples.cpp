// Samples of media: finding and reading them, and where they lie.
#include "movie/media_samples.h"

#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/records.h"

// The count is asked of the handler and not read from a field of the media record, as the counts
// of sync samples and descriptions below are too.
std::int32_t GetMediaSampleCount_priv(Media media) {
  return countByHandler<std::int32_t>(media, MediaGetSampleCount);
}

std::int32_t GetMediaSyncSampleCount_priv(Media media) {
  return countByHandler<std::int32_t>(media, MediaSTNumSyncSamples);
}

// --- Descriptions

std::int32_t GetMediaSampleDescriptionCount_priv(Media media) {
  return countByHandler<std::int32_t>(media, MediaGetSampleDescriptionCount);
}

// The index goes to the handler unchecked, and the handler fills the description handle that the
// caller supplies.
OSErr GetMediaSampleDescription_priv(Media media, std::int32_t index, SampleDescriptionHandle description) {
  return askHandler(media, MediaGetSampleDescription, index, description);
}

OSErr SetMediaSampleDescription_priv(Media media, std::int32_t index, SampleDescriptionHandle description) {
  const OSErr error = askHandler(media, MediaSetSampleDescription, index, description);
  // The same rule as in SetMediaPropertyAtom_priv: the seed moves even if the handler answered
  // with an error, and stays only when the media was invalid and nothing was asked.
  if (error != invalidMedia) BumpMediaSeed_priv(media);
  return error;
}

// --- Numbers and times. Handlers count samples in 32 bits.

OSErr SampleNumToMediaTime_priv(Media media, std::int32_t sampleNum, TimeValue* time, TimeValue* duration) {
  // Number, time and duration are all 32 bits wide here, so they pass straight through. The two
  // variants with 64-bit times below have to narrow the number first.
  return askHandler(media, MediaSampleNumToMediaTime, sampleNum, time, duration);
}

OSErr MediaTimeToSampleNum_priv(Media media, TimeValue time, std::int32_t* sampleNum, TimeValue* sampleTime,
                                TimeValue* sampleDuration) {
  const OSErr error =
      askHandler(media, MediaMediaTimeToSampleNum, time, sampleNum, sampleTime, sampleDuration);
  // With an invalid media no handler writes the number, so it is set to 0 here. After other errors
  // it is whatever the handler left, and the two times are not reset in either case.
  if (error == invalidMedia) store(sampleNum, 0);
  return error;
}

// The 64-bit number is cut to 32 bits on its way to the handler, so it has to lie within that
// range: 2147483647 is the largest that arrives unchanged. Time and duration keep their 64 bits.
OSErr SampleNumToMediaDecodeTime_priv(Media media, std::int64_t sampleNum, TimeValue64* time,
                                      TimeValue64* duration) {
  return askHandler(media, MediaSampleNumToDecodeTime, static_cast<std::int32_t>(sampleNum), time, duration);
}

// Differs from the decode variant in the call it makes: the same sample number is answered with
// display times, which can differ from decode times in a media with display offsets.
OSErr SampleNumToMediaDisplayTime_priv(Media media, std::int64_t sampleNum, TimeValue64* time,
                                       TimeValue64* duration) {
  return askHandler(media, MediaSampleNumToDisplayTime, static_cast<std::int32_t>(sampleNum), time, duration);
}

namespace {

// Shared by the decode and display lookups, which differ only in the handler call they pass in.
// The handler writes a 32-bit number while the caller's pointer is to 64 bits, so a local number
// takes the answer and is widened afterwards. Handing over the caller's pointer would leave half
// of the value unwritten.
template <typename Call>
OSErr timeToSampleNum(Media media, Call call, const TimeValue64* time, std::int64_t* sampleNum,
                      TimeValue64* sampleTime, TimeValue64* sampleDuration) {
  std::int32_t number = 0;
  const OSErr error = askHandler(media, call, time, &number, sampleTime, sampleDuration);
  // On an error the caller's number is left alone, unlike in MediaTimeToSampleNum_priv, which sets
  // it to 0 for an invalid media. The times went to the handler directly and may have been written
  // already.
  if (error == noErr) store(sampleNum, number);
  return error;
}

}  // namespace

OSErr MediaDecodeTimeToSampleNum_priv(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                      TimeValue64* sampleTime, TimeValue64* sampleDuration) {
  // Handlers take 64-bit times by address. This one points at the parameter, which lives until the
  // call has returned.
  return timeToSampleNum(media, MediaMediaDecodeTimeToSampleNum, &time, sampleNum, sampleTime,
                         sampleDuration);
}

OSErr MediaDisplayTimeToSampleNum_priv(Media media, TimeValue64 time, std::int64_t* sampleNum,
                                       TimeValue64* sampleTime, TimeValue64* sampleDuration) {
  return timeToSampleNum(media, MediaMediaDisplayTimeToSampleNum, &time, sampleNum, sampleTime,
                         sampleDuration);
}

// --- Reading

OSErr GetMediaSample_priv(Media media, Handle data, Size maxSize, Size* size, TimeValue time,
                          TimeValue* sampleTime, TimeValue* durationPerSample,
                          SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                          std::int32_t maxSamples, std::int32_t* numberOfSamples, std::int16_t* flags) {
  // All limits and outputs go to the handler as they came; maxSize and maxSamples are neither
  // checked nor adjusted here.
  return askHandler(media, MediaGetSample, data, maxSize, size, time, sampleTime, durationPerSample,
                    description, descriptionIndex, maxSamples, numberOfSamples, flags);
}

// The counterpart of GetMediaSample_priv with 64-bit times: data is a plain buffer instead of a
// handle, the flags are 32 bits wide, and the display offset is reported beside the decode time.
// The wanted decode time goes by address, as in the lookups above.
OSErr GetMediaSample2_priv(Media media, void* data, Size maxSize, Size* size, TimeValue64 decodeTime,
                           TimeValue64* sampleDecodeTime, TimeValue64* decodeDurationPerSample,
                           TimeValue64* displayOffset, SampleDescriptionHandle description,
                           std::int32_t* descriptionIndex, std::int32_t maxSamples,
                           std::int32_t* numberOfSamples, std::uint32_t* flags) {
  return askHandler(media, MediaGetSampleB, data, maxSize, size, &decodeTime, sampleDecodeTime,
                    decodeDurationPerSample, displayOffset, description, descriptionIndex, maxSamples,
                    numberOfSamples, flags);
}

OSErr GetMediaSampleReference_priv(Media media, std::int32_t* dataOffset, Size* size, TimeValue time,
                                   TimeValue* sampleTime, TimeValue* durationPerSample,
                                   SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                   std::int32_t maxSamples, std::int32_t* numberOfSamples,
                                   std::int16_t* flags) {
  // Asks where samples lie instead of reading them: in place of a data handle and its limit, the
  // handler gets a pointer for the offset.
  return askHandler(media, MediaGetSampleReference, dataOffset, size, time, sampleTime, durationPerSample,
                    description, descriptionIndex, maxSamples, numberOfSamples, flags);
}

OSErr GetMediaSampleReferences_priv(Media media, TimeValue time, TimeValue* sampleTime,
                                    SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                    std::int32_t maxRecords, std::int32_t* recordCount,
                                    SampleRef32Record* references) {
  // The handler's order differs from this function's: the array of references comes before the
  // record count. The two zeros fill parameters that callers of this function have no way to set.
  return askHandler(media, MediaGetSampleReferencesS, time, sampleTime, description, descriptionIndex, 0, 0,
                    maxRecords, references, recordCount);
}

// Uses the wider SampleRefRecord and the handler call that goes with it. The time asked for
// remains 32 bits, and the argument order is that of GetMediaSampleReferences_priv.
OSErr GetMediaSampleReferences64_priv(Media media, TimeValue time, TimeValue* sampleTime,
                                      SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                                      std::int32_t maxRecords, std::int32_t* recordCount,
                                      SampleRefRecord* references) {
  return askHandler(media, MediaGetSampleReferencesS64, time, sampleTime, description, descriptionIndex, 0, 0,
                    maxRecords, references, recordCount);
}

// --- The two ends of a media, and what belongs together

OSErr ExtendMediaDecodeDurationToDisplayEndTime_priv(Media media, bool* changed) {
  return changeByHandler(media, MediaSTGrout, 0, changed);
}

OSErr AdjustMediaDisplayEndTimeToDecodeDuration_priv(Media media, bool* changed) {
  // Starts as false so that *changed gets a defined value even if the handler is never reached.
  bool did = false;
  const OSErr error = askHandler(media, MediaSTSeal, 0, &did);
  // The seed moves only if the handler succeeded and says that it changed something; a media whose
  // ends already agree keeps its seed.
  if (error == noErr && did) BumpMediaSeed_priv(media);
  store(changed, did);
  return error;
}

OSErr KMDisplayTimeRangeToCopyBoundaryDecodeTimeRange_priv(Media media, TimeValue64 displayStart,
                                                           TimeValue64 displayDuration, std::uint32_t flags,
                                                           TimeValue64* decodeStart,
                                                           TimeValue64* decodeDuration) {
  // The handler is called directly below and not through askHandler, so this check must come
  // before (*media)->handler is read.
  if (!isValid(media)) return invalidMedia;
  // No flags are accepted: anything but 0 is refused before the handler is asked.
  if (flags != 0) return paramErr;
  // Start and duration are passed as addresses of this function's own copies, so nothing the
  // handler writes there reaches the caller. The result goes back without being recorded, unlike
  // the errors that pass through recorded() elsewhere.
  return static_cast<OSErr>(MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(
      (*media)->handler, &displayStart, &displayDuration, decodeStart, decodeDuration));
}

// --- Sample IDs, shadow sync samples, metadata

OSErr SetMediaSampleID_priv(Media media, std::int32_t sampleNum, std::int32_t sampleID) {
  return askHandler(media, MediaSetSampleID, sampleNum, sampleID);
}
OSErr GetMediaSampleID_priv(Media media, std::int32_t sampleNum, std::int32_t* sampleID) {
  return askHandler(media, MediaGetSampleID, sampleNum, sampleID);
}
// The reverse of GetMediaSampleID_priv: an ID goes in and a sample number comes out.
OSErr SampleIDToMediaSampleNumber_priv(Media media, std::int32_t sampleID, std::int32_t* sampleNum) {
  return askHandler(media, MediaSampleIDToSampleNumber, sampleID, sampleNum);
}

OSErr SetMediaShadowSync_priv(Media media, std::int32_t sampleNum, std::int32_t syncSampleNum) {
  // Tested before askHandler, so that a media without a handler gets mediaTypeMissing, recorded,
  // and not whatever askHandler would answer. GetMediaShadowSync_priv keeps the same order.
  if (hasNoHandler(media)) return recorded(mediaTypeMissing);
  return askHandler(media, MediaSetShadowSync, sampleNum, syncSampleNum);
}
OSErr GetMediaShadowSync_priv(Media media, std::int32_t sampleNum, std::int32_t* syncSampleNum) {
  if (hasNoHandler(media)) return recorded(mediaTypeMissing);
  return askHandler(media, MediaGetShadowSync, sampleNum, syncSampleNum);
}

OSErr KMCopySampleMetaData_priv(Media media, KMMetaDataContext* metaData) {
  return askHandler(media, MediaSTCopyMetaData, metaData);
}
// The words go on in the order they came, without being read or checked; what they mean is between
// the caller and the handler. The same holds for the two functions after this one.
OSErr KMSetSampleMetaDataAssociation_priv(Media media, Word a, Word b, Word c, Word d, Word e, Word f) {
  return askHandler(media, MediaSTSetMetaDataAssociation, a, b, c, d, e, f);
}
OSErr KMGetSampleMetaDataAssociation_priv(Media media, Word a, Word b, Word c, Word d, Word e, Word f,
                                          Word g) {
  return askHandler(media, MediaSTGetMetaDataAssociation, a, b, c, d, e, f, g);
}
OSErr KMGetSampleMetaDataKeyAtIndex_priv(Media media, Word a, Word b, Word c, Word d, Word e) {
  return askHandler(media, MediaSTGetMetaDataKeyAtIndex, a, b, c, d, e);
}
