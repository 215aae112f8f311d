// Samples that come in: with their data, or as references to data that the media has already.
#include <algorithm>
#include <utility>

#include "handler.h"
#include "host/limited.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/media_samples.h"

namespace {

// The 16-bit flags of the older calls also say where a caller wants to look for data that the media has
// already; here samples always come behind those that are there.
constexpr std::uint32_t sampleFlagsMask = sampleIsNotSync | sampleIsPartialSync;

// How many bytes of the handle are the description; 0 when that is none.
Size sizeOf(SampleDescriptionHandle description) {
  if (!description) return 0;
  const Size available = QRMemGetHandleSize(reinterpret_cast<Handle>(description));
  if (available < Size{sizeof(SampleDescription)}) return 0;
  const Size size = (*description)->size;
  return size < Size{sizeof(SampleDescription)} || size > available ? 0 : size;
}

std::int16_t dataRefIndexOf(SampleDescriptionHandle description) {
  return std::max<std::int16_t>((*description)->dataRefIndex, 1);
}

// What the media keeps of the caller's description: the bytes that it says it has.
OSErr copyDescription(SampleDescriptionHandle description, OwnedHandle* copy) {
  const Size size = sizeOf(description);
  if (size == 0) return paramErr;
  const HandleLock lock(reinterpret_cast<Handle>(description));
  return QRMemPtrToHand(*description, copy->out(), size);
}

// A data reference stands in place of 0.
OSErr addDescription(MediaHandler* handler, SampleDescriptionHandle description, std::int32_t* index) {
  OwnedHandle copy;
  if (const OSErr error = copyDescription(description, &copy)) return error;
  const auto own = reinterpret_cast<SampleDescriptionHandle>(Handle{copy});
  (*own)->dataRefIndex = dataRefIndexOf(own);
  return KMSampleTableAddSampleDescription(handler->samples().table(), own, 0, index);
}

OSErr addRuns(MediaHandler* handler, SampleDescriptionHandle description,
              std::vector<KMSampleTableEntry> runs, std::int64_t* decodeTime) {
  if (!std::all_of(runs.begin(), runs.end(), Samples::canAdd)) return paramErr;
  std::int32_t index = 0;
  OSErr error = addDescription(handler, description, &index);
  for (KMSampleTableEntry& run : runs) run.descriptionID = index;
  if (!error) error = handler->samples().add(runs, decodeTime);
  if (error) return error;
  if (ClipMarks* const marks = handler->data().marks(dataRefIndexOf(description))) {
    for (const KMSampleTableEntry& run : runs)
      marks->add(run.dataOffset, limitedSum(run.dataOffset, run.dataSize));
  }
  handler->store->samplesChanged();
  return noErr;
}

// To data that is there already, and can become another clip's.
OSErr addReferences(MediaHandler* handler, SampleDescriptionHandle description,
                    std::vector<KMSampleTableEntry> runs, std::int64_t* decodeTime) {
  const OSErr error = addRuns(handler, description, std::move(runs), decodeTime);
  if (error != noErr) return error;
  handler->data().isOther(dataRefIndexOf(description));
  return noErr;
}

// Puts the data at the end of the media's.
OSErr addWithData(MediaHandler* handler, const void* data, Size size, SampleDescriptionHandle description,
                  KMSampleTableEntry run, std::int64_t* decodeTime) {
  if (size < 0 || size > Size{INT32_MAX} || sizeOf(description) == 0 || !Samples::canAdd(run)) {
    return paramErr;
  }
  run.dataSize = static_cast<std::uint32_t>(size);
  std::int64_t offset = 0;
  const OSErr error = handler->data().append(dataRefIndexOf(description), data, run.dataSize, &offset);
  if (error) return error;
  run.dataOffset = offset;
  return addRuns(handler, description, {run}, decodeTime);
}

OSErr addSample(MediaHandler* handler, Handle data, Size offset, Size size, TimeValue duration,
                SampleDescriptionHandle description, std::uint32_t count, std::int16_t flags,
                TimeValue* time) {
  const Size available = data ? QRMemGetHandleSize(data) : 0;
  if (!data || offset < 0 || size < 0 || offset > available || size > available - offset) return paramErr;
  const HandleLock lock(data);
  std::int64_t decodeTime = 0;
  const OSErr error = addWithData(handler, *data + offset, size, description,
                                  {.decodeDuration = duration,
                                   .numberOfSamples = count,
                                   .sampleFlags = static_cast<std::uint32_t>(flags & sampleFlagsMask)},
                                  &decodeTime);
  if (!error) store(time, decodeTime);
  return error;
}

OSErr addSampleB(MediaHandler* handler, const void* data, Size size, const std::int64_t* duration,
                 const std::int64_t* displayOffset, SampleDescriptionHandle description, std::uint32_t count,
                 std::uint32_t sampleFlags, std::int16_t, std::int64_t* time) {
  if (!duration || (!data && size != 0)) return paramErr;
  return addWithData(handler, data, size, description,
                     {.decodeDuration = *duration,
                      .displayOffset = displayOffset ? *displayOffset : 0,
                      .numberOfSamples = count,
                      .sampleFlags = sampleFlags},
                     time);
}

// --- References

KMSampleTableEntry runOf(std::int64_t offset, std::uint32_t size, std::int64_t duration, std::uint32_t count,
                         std::uint32_t flags) {
  return {.dataOffset = offset,
          .dataSize = size,
          .decodeDuration = duration,
          .numberOfSamples = count,
          .sampleFlags = flags & sampleFlagsMask};
}

template <typename Record>
OSErr addRecords(MediaHandler* handler, SampleDescriptionHandle description, std::int32_t count,
                 const Record* records, std::int64_t* time) {
  if (!records || count < 0) return paramErr;
  std::vector<KMSampleTableEntry> runs(static_cast<std::size_t>(count));
  std::transform(records, records + count, runs.begin(), [](const Record& r) {
    return runOf(r.dataOffset, r.dataSize, r.durationPerSample, r.numberOfSamples, r.flags);
  });
  return addReferences(handler, description, std::move(runs), time);
}

template <typename Record>
OSErr addRecordsAtTime(MediaHandler* handler, SampleDescriptionHandle description, std::int32_t count,
                       const Record* records, TimeValue* time) {
  std::int64_t decodeTime = 0;
  const OSErr error = addRecords(handler, description, count, records, &decodeTime);
  if (!error) store(time, decodeTime);
  return error;
}

OSErr addSampleReference(MediaHandler* handler, std::uint32_t offset, Size size, TimeValue duration,
                         SampleDescriptionHandle description, std::uint32_t count, std::int16_t flags,
                         TimeValue* time) {
  if (!std::in_range<std::uint32_t>(size)) return paramErr;
  const KMSampleTableEntry run =
      runOf(offset, static_cast<std::uint32_t>(size), duration, count, static_cast<std::uint32_t>(flags));
  std::int64_t decodeTime = 0;
  const OSErr error = addReferences(handler, description, {run}, &decodeTime);
  if (!error) store(time, decodeTime);
  return error;
}

OSErr addSampleReferences(MediaHandler* handler, SampleDescriptionHandle description, std::int32_t count,
                          const SampleRef32Record* records, TimeValue* time) {
  return addRecordsAtTime(handler, description, count, records, time);
}

OSErr addSampleReferences64(MediaHandler* handler, SampleDescriptionHandle description, std::int16_t,
                            TimeValue* time, std::int32_t* index, std::int32_t first, std::int32_t last,
                            const SampleRefRecord* records, std::int32_t* added) {
  const std::int32_t count = last - first + 1;
  if (first < 0 || count < 0 || !records) return paramErr;
  const OSErr error = addRecordsAtTime(handler, description, count, records + first, time);
  if (error) return error;
  store(added, count);
  return index ? addDescription(handler, description, index) : noErr;
}

// The entries count from 1, and their own descriptions do not count.
OSErr addSampleTable(MediaHandler* handler, SampleDescriptionHandle description, std::int16_t,
                     std::int64_t* time, std::int32_t* index, std::uint32_t first, std::uint32_t last,
                     KMSampleTable table, std::int32_t* added) {
  if (!table || first < 1 || last < first || last > KMSampleTableGetNumberOfEntries(table)) return paramErr;
  const std::uint32_t count = last - first + 1;
  const TimeScale scale = KMSampleTableGetTimeScale(handler->samples().table());
  Owned<KMSampleTable> converted;
  OSErr error = noErr;
  if (KMSampleTableGetTimeScale(table) != scale) {
    error = KMSampleTableCreateMutableCopyFromRange(nullptr, table, nullptr, first, count, converted.out());
    if (!error) error = KMSampleTableSetTimeScale(converted, scale);
  }
  // Copies the runs first, so that a table can be added to its own media.
  std::vector<KMSampleTableEntry> runs(count);
  if (!error) {
    error = converted ? KMSampleTableCopyEntries(converted, 1, count, runs.data())
                      : KMSampleTableCopyEntries(table, first, count, runs.data());
  }
  if (!error) error = addReferences(handler, description, std::move(runs), time);
  if (error) return error;
  store(added, count);
  return index ? addDescription(handler, description, index) : noErr;
}

// --- Descriptions

OSErr addSampleDescription(MediaHandler* handler, SampleDescriptionHandle description, std::int32_t* index,
                           std::int32_t* dataRefIndex) {
  const OSErr error = addDescription(handler, description, index);
  if (!error) store(dataRefIndex, dataRefIndexOf(description));
  return error;
}

OSErr setSampleDescription(MediaHandler* handler, std::int32_t index, SampleDescriptionHandle description) {
  OwnedHandle copy;
  if (const OSErr error = copyDescription(description, &copy)) return error;
  const OSErr error =
      handler->samples().setDescription(index, reinterpret_cast<SampleDescriptionHandle>(Handle{copy}));
  if (error == noErr) handler->store->framesChanged();
  return error;
}

// --- The two ends of the media

// Importers let the last sample stay longer this way, or less long again. Clients name 0: until it is shown.
OSErr grout(MediaHandler* handler, Word more, bool* changed) {
  const auto time = static_cast<std::int32_t>(more);
  bool did = time != 0;
  const OSErr error =
      did ? handler->samples().lengthenLast(time) : handler->samples().extendDecodeDurationToDisplayEnd(&did);
  if (did) handler->store->samplesChanged();
  store(changed, did);
  return error;
}

OSErr seal(MediaHandler* handler, Word, bool* changed) {
  const bool did = handler->samples().endDisplayWithDecoding();
  if (did) handler->store->samplesChanged();
  store(changed, did);
  return noErr;
}

constexpr ComponentOperation addingCalls[] = {
    {MediaAddSampleSelector, receiveCall<addSample>},
    {MediaAddSampleReferenceSelector, receiveCall<addSampleReference>},
    {MediaSetSampleDescriptionSelector, receiveCall<setSampleDescription>},
    {MediaAddSampleReferencesSelector, receiveCall<addSampleReferences>},
    {MediaAddSampleTableSelector, receiveCall<addSampleTable>},
    {MediaAddSampleBSelector, receiveCall<addSampleB>},
    {MediaSTAddSampleDescriptionSelector, receiveCall<addSampleDescription>},
    {MediaSTAddSampleReferencesS64Selector, receiveCall<addSampleReferences64>},
    {MediaSTAddSampleTableSelector, receiveCall<addSampleTable>},
    {MediaSTGroutSelector, receiveCall<grout>},
    {MediaSTSealSelector, receiveCall<seal>},
};

}  // namespace

constinit const Operations addingOperations = addingCalls;
