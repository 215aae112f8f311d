// Samples that go out: with their data, as references to it, and as tables.
#include <algorithm>
#include <limits>
#include <vector>

#include "handler.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/media.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "kinemo/progress.h"
#include "kinemo/tracks.h"
#include "movie/loading.h"
#include "render.h"
#include "shared/whole_call.h"

namespace {

std::int16_t dataRefOf(Handle description) {
  return (*reinterpret_cast<SampleDescriptionHandle>(description))->dataRefIndex;
}

// Copies a description into the caller's handle.
OSErr copyDescription(MediaHandler* handler, std::int32_t index, SampleDescriptionHandle to) {
  // A caller without a handle does not want the description, which is no error here. Otherwise the
  // table makes a new handle, and owned disposes of it when its bytes are copied.
  if (!to) return noErr;
  SampleDescriptionHandle own = nullptr;
  const OSErr error = KMSampleTableCopySampleDescription(handler->samples().table(), index, nullptr, &own);
  if (error) return error;
  const OwnedHandle owned(reinterpret_cast<Handle>(own));
  return QRMemPtrToXHand(*own, reinterpret_cast<Handle>(to), QRMemGetHandleSize(owned));
}

// Here the description is all that is asked for, so a missing handle is an error, unlike in the
// calls that give it along with samples.
OSErr getSampleDescription(MediaHandler* handler, std::int32_t index, SampleDescriptionHandle description) {
  return description ? copyDescription(handler, index, description) : OSErr{paramErr};
}

OSErr getSampleDescriptionCount(MediaHandler* handler, std::int32_t* count) {
  return KMSampleTableGetProperty(handler->samples().table(), 'kmst', 'dsc#', sizeof *count, count, nullptr);
}

// --- One sample, with those behind it that are like it

struct Found {
  // info and run tell of the same first sample, so whoever moves one must move the other. count
  // stays within the run, so that offset and size describe one stretch of data.
  STSampleInfo info;
  Run run;
  std::int64_t count;  // samples that are taken
  std::int64_t size() const { return run.size(count); }
};

// The number of samples in whole quanta: 5 with quanta of 4 gives 8. Quanta must be at least 1.
std::int64_t roundedUp(std::int64_t count, std::int64_t quanta) {
  return quanta == 1 ? count : (count + quanta - 1) / quanta * quanta;
}

// At most `most` samples; 0 for as many as there are.
OSErr findAt(MediaHandler* handler, std::int64_t decodeTime, std::int64_t most, Found* found) {
  Samples& samples = handler->samples();
  OSErr error = STContextDecodeTimeToSampleNum(samples.search(), &decodeTime, &found->info);
  if (!error) error = samples.find(found->info.sampleNum, &found->run);
  if (error) return error;
  // Samples of a quantum can only be taken together, so this goes back to the start of the one
  // that holds the time. With quanta of 1024 and position 1500, behind is 476: position becomes
  // 1024, and number and decode time go back by 476 samples. These lie in one run and so have the
  // same decode duration.
  const std::int64_t quanta = samples.quantaOf(found->run.entry), behind = found->run.position % quanta;
  found->run.position -= behind;
  found->info.sampleNum -= static_cast<std::uint32_t>(behind);
  found->info.decodeTime -= behind * found->info.decodeDuration;
  found->count = found->run.samplesLeft();
  // The limit is rounded up, so a caller who wants 1 sample of such a run gets 1024 and must heed
  // the count. At the end of the run there may be fewer.
  if (most > 0) found->count = std::min(found->count, roundedUp(most, quanta));
  return noErr;
}

OSErr findDataRef(MediaHandler* handler, const Found& found, std::int16_t* index) {
  OwnedHandle description;
  const OSErr error = copySampleDescription(handler, found.info.sampleNum, description.out());
  if (!error) *index = dataRefOf(description);
  return error;
}

// Reads so many bytes of the samples, from the offset on.
OSErr readPiece(MediaHandler* handler, const Found& found, std::int64_t offset, void* bytes,
                std::uint32_t size) {
  std::int16_t dataRef = 0;
  const OSErr error = findDataRef(handler, found, &dataRef);
  return error ? error : handler->data().read(dataRef, found.run.offset() + offset, bytes, size);
}
OSErr readData(MediaHandler* handler, const Found& found, void* bytes) {
  return readPiece(handler, found, 0, bytes, static_cast<std::uint32_t>(found.size()));
}

// A caller who has too little room hears how much is needed.
OSErr checkRoom(const Found& found, Size room, Size* size) {
  // The needed size is stored here just for the refusal; otherwise answer stores the size that was
  // taken.
  if (found.size() <= room) return noErr;
  store(size, found.size());
  return bufferTooSmall;
}

// Lets the handle take the size of the data and holds it there.
OSErr readIntoHandle(MediaHandler* handler, const Found& found, Handle data, Size maxSize, Size* needed) {
  // Without a handle only the facts about the samples are wanted. A maxSize of 0 is no limit.
  if (!data) return noErr;
  if (const OSErr error = maxSize > 0 ? checkRoom(found, maxSize, needed) : OSErr{noErr}) return error;
  const auto size = static_cast<Size>(found.size());
  std::int16_t dataRef = 0;
  OSErr error = findDataRef(handler, found, &dataRef);
  // Asks for the data before the handle is resized, so that data that cannot come leaves the
  // caller's handle at its old size.
  if (!error) error = handler->data().willCome(dataRef, found.run.offset(), found.size());
  if (!error) error = QRMemSetHandleSize(data, size);
  if (error) return error;
  // read gets a plain pointer into the block, which must not move meanwhile.
  const HandleLock lock(data);
  return readData(handler, found, *data);
}

template <typename Time, typename Flags>
OSErr answer(MediaHandler* handler, const Found& found, Size* size, Time* time, Time* duration,
             SampleDescriptionHandle description, std::int32_t* descriptionIndex, std::int32_t* count,
             Flags* flags) {
  const std::int32_t index = found.run.entry.descriptionID;
  // The one step that returns an error comes first, so that none of the values below is stored
  // then. The time is that of the first sample taken, which may lie before the time that was asked
  // for.
  if (const OSErr error = copyDescription(handler, index, description)) return error;
  store(size, found.size());
  store(time, found.info.decodeTime);
  store(duration, found.info.decodeDuration);
  store(descriptionIndex, index);
  store(count, found.count);
  store(flags, found.run.entry.sampleFlags);
  return noErr;
}

OSErr getSample(MediaHandler* handler, Handle data, Size maxSize, Size* size, TimeValue time,
                TimeValue* sampleTime, TimeValue* duration, SampleDescriptionHandle description,
                std::int32_t* descriptionIndex, std::int32_t most, std::int32_t* count, std::int16_t* flags) {
  Found found;
  OSErr error = findAt(handler, time, most, &found);
  if (!error) error = readIntoHandle(handler, found, data, maxSize, size);
  if (error) return error;
  return answer(handler, found, size, sampleTime, duration, description, descriptionIndex, count, flags);
}

OSErr getSampleB(MediaHandler* handler, void* data, Size room, Size* size, const std::int64_t* time,
                 std::int64_t* sampleTime, std::int64_t* duration, std::int64_t* displayOffset,
                 SampleDescriptionHandle description, std::int32_t* descriptionIndex, std::int32_t most,
                 std::int32_t* count, std::uint32_t* flags) {
  if (!time) return paramErr;
  Found found;
  OSErr error = findAt(handler, *time, most, &found);
  // Without a caller's limit, as many samples as fit.
  if (!error && data && most == 0 && found.size() > room) {
    const std::int64_t quanta = handler->samples().quantaOf(found.run.entry);
    // Whole quanta that fit: 950 bytes of room and single samples of 100 give 9. The max keeps the
    // division from a size of 0.
    const std::int64_t fitting = room / std::max<std::int64_t>(found.run.size(quanta), 1) * quanta;
    // At least one quantum stays even when none fits, and checkRoom then refuses it and tells the
    // size. The inner min keeps the lower bound from passing the upper one, which clamp requires.
    found.count = std::clamp(fitting, std::min(quanta, found.count), found.count);
  }
  if (!error && data) error = checkRoom(found, room, size);
  if (!error && data) error = readData(handler, found, data);
  if (error) return error;
  store(displayOffset, found.info.displayOffset);
  return answer(handler, found, size, sampleTime, duration, description, descriptionIndex, count, flags);
}

OSErr getSampleBAsHandle(MediaHandler* handler, Handle data, Size maxSize, Size* size,
                         const std::int64_t* time, std::int64_t* sampleTime, std::int64_t* duration,
                         std::int64_t* displayOffset, SampleDescriptionHandle description,
                         std::int32_t* descriptionIndex, std::int32_t most, std::int32_t* count,
                         std::uint32_t* flags) {
  if (!time) return paramErr;
  Found found;
  OSErr error = findAt(handler, *time, most, &found);
  // The handle is resized to the data, so nothing is cut down to the room as in getSampleB; a
  // limit that is too small is an error.
  if (!error) error = readIntoHandle(handler, found, data, maxSize, size);
  if (error) return error;
  store(displayOffset, found.info.displayOffset);
  return answer(handler, found, size, sampleTime, duration, description, descriptionIndex, count, flags);
}

OSErr getSampleReference(MediaHandler* handler, std::int32_t* offset, Size* size, TimeValue time,
                         TimeValue* sampleTime, TimeValue* duration, SampleDescriptionHandle description,
                         std::int32_t* descriptionIndex, std::int32_t most, std::int32_t* count,
                         std::int16_t* flags) {
  Found found;
  const OSErr error = findAt(handler, time, most, &found);
  if (error) return error;
  // The bound is that of an unsigned offset, though the parameter is signed. A larger one is
  // refused before anything is stored.
  if (found.run.offset() > UINT32_MAX) return needs64BitCall;
  store(offset, found.run.offset());
  return answer(handler, found, size, sampleTime, duration, description, descriptionIndex, count, flags);
}

// --- Many samples of one description

// Limits of how much is wanted; 0 for none.
struct Limits {
  std::int64_t samples, duration;
  std::uint32_t runs;
};

// Cuts the runs from this one on to the limits, as copies. The last sample may reach beyond the duration.
std::vector<KMSampleTableEntry> takeRuns(Samples& samples, Run run, const Limits& limits) {
  std::vector<KMSampleTableEntry> taken;
  const std::int32_t description = run.entry.descriptionID;
  std::int64_t samplesLeft = limits.samples > 0 ? limits.samples : INT64_MAX;
  std::int64_t durationLeft = limits.duration > 0 ? limits.duration : INT64_MAX;
  taken.reserve(std::min(limits.runs, KMSampleTableGetNumberOfEntries(samples.table()) - run.index + 1));
  for (const KMSampleTableEntry& next : EntryRange(samples.table(), run.index)) {
    run.entry = next;
    // Rounding up to quanta can take samplesLeft below 0, so the test is not for 0 alone.
    if (next.descriptionID != description || samplesLeft <= 0 || durationLeft <= 0 ||
        (limits.runs != 0 && taken.size() >= limits.runs)) {
      break;
    }
    std::int64_t wanted = samplesLeft;
    const std::int64_t duration = run.entry.decodeDuration;
    if (limits.duration > 0) {
      // Rounded up, so that the last sample may overhang: 250 units left with samples of 100 want
      // 3.
      wanted = std::min(wanted, durationLeft / duration + (durationLeft % duration != 0));
    }
    std::int64_t count = run.samplesLeft();
    // Wanting 1500 of 4096 samples left in quanta of 1024 takes 2048. Where all that is left is
    // wanted, there is nothing to round.
    if (wanted < count) count = std::min(count, roundedUp(wanted, samples.quantaOf(run.entry)));
    taken.push_back(run.entry);
    // True when the front was cut, by a start in the middle of the first run, or the end, by a
    // limit. The changes go to the copy in taken, and the table keeps its own entry.
    if (count < run.entry.numberOfSamples) {
      KMSampleTableEntry& entry = taken.back();
      entry.dataOffset = run.offset();
      entry.dataSize = static_cast<std::uint32_t>(run.size(count));
      entry.numberOfSamples = static_cast<std::uint32_t>(count);
    }
    samplesLeft -= count;
    // A last sample that overhangs would make this negative, so it stops at 0.
    if (limits.duration > 0) durationLeft -= std::min(durationLeft, count * duration);
    run.position = 0;
  }
  return taken;
}

// What the calls below have in common.
OSErr findRuns(MediaHandler* handler, std::int64_t decodeTime, SampleDescriptionHandle description,
               std::int32_t* descriptionIndex, const Limits& limits, STSampleInfo* first,
               std::vector<KMSampleTableEntry>* runs) {
  // One sample is enough here: takeRuns needs the place in the run and counts for itself. The time
  // in first is the start of the quantum that findAt went back to.
  Found found;
  OSErr error = findAt(handler, decodeTime, 1, &found);
  if (!error) error = copyDescription(handler, found.run.entry.descriptionID, description);
  if (error) return error;
  *first = found.info;
  store(descriptionIndex, found.run.entry.descriptionID);
  *runs = takeRuns(handler->samples(), found.run, limits);
  return noErr;
}

template <typename Record>
OSErr getReferences(MediaHandler* handler, TimeValue time, TimeValue* sampleTime,
                    SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                    std::int32_t mostSamples, TimeValue longest, std::int32_t room, Record* records,
                    std::int32_t* count) {
  if (room < 1 || !records) return paramErr;
  STSampleInfo first{};
  std::vector<KMSampleTableEntry> runs;
  const Limits limits{mostSamples, longest, static_cast<std::uint32_t>(room)};
  const OSErr error = findRuns(handler, time, description, descriptionIndex, limits, &first, &runs);
  if (error) return error;
  using Offset = decltype(Record::dataOffset);
  for (const KMSampleTableEntry& run : runs) {
    // How large an offset may be depends on the record type. Records in front of this run are
    // written by now, but the count is not, so on an error the caller must not use them.
    if (run.dataOffset > std::int64_t{std::numeric_limits<Offset>::max()}) return needs64BitCall;
    *records++ = {static_cast<Offset>(run.dataOffset), run.dataSize,
                  static_cast<std::int32_t>(run.decodeDuration), run.numberOfSamples,
                  static_cast<std::uint16_t>(run.sampleFlags)};
  }
  store(sampleTime, first.decodeTime);
  // Counts runs, not samples.
  store(count, runs.size());
  return noErr;
}

OSErr copySampleTable(MediaHandler* handler, const std::int64_t* time, std::int64_t* sampleTime,
                      SampleDescriptionHandle description, std::int32_t* descriptionIndex,
                      std::int32_t mostSamples, const std::int64_t* longest, std::int32_t mostEntries,
                      KMSampleTable* table) {
  if (!table) return paramErr;
  *table = nullptr;
  // A failure from here on leaves the caller with a null table.
  if (!time) return paramErr;
  STSampleInfo first{};
  std::vector<KMSampleTableEntry> runs;
  // A missing longest and a mostEntries of 0 or below mean no limit, which Limits writes as 0.
  const Limits limits{mostSamples, longest ? *longest : 0,
                      static_cast<std::uint32_t>(std::max(mostEntries, 0))};
  OSErr error = findRuns(handler, *time, description, descriptionIndex, limits, &first, &runs);
  KMSampleTable copy = nullptr;
  const TimeScale scale = KMSampleTableGetTimeScale(handler->samples().table());
  if (!error) error = KMSampleTableCreateMutable(nullptr, scale, nullptr, &copy);
  for (KMSampleTableEntry& run : runs) run.descriptionID = 0;  // the copy has none
  if (!error) {
    error = KMSampleTableAddEntries(copy, static_cast<std::uint32_t>(runs.size()), runs.data(), nullptr);
  }
  if (error) {
    KMSampleTableRelease(copy);
    return error;
  }
  // The copy goes to the caller, who owns it from then on, only when it is filled.
  store(sampleTime, first.decodeTime);
  *table = copy;
  return noErr;
}

// --- Sizes

// Of all samples that are needed to show a range; what lies outside the media does not count.
OSErr getDisplaySize(MediaHandler* handler, const std::int64_t* start, const std::int64_t* duration,
                     std::int64_t* size) {
  Samples& samples = handler->samples();
  std::int64_t lastAppears = 0;
  dropError("0 without samples", STContextGetTimeInfo(samples.search(), nullptr, nullptr, &lastAppears,
                                                      nullptr, nullptr, nullptr));
  // Cut to what the media has: of 0 to 500, with display times from 100 to 400, the part from 100
  // to 400 is left. A sum that overflows stands for no end.
  std::int64_t from = std::max(*start, samples.displayStart()), to = 0;
  if (__builtin_add_overflow(*start, *duration, &to)) to = INT64_MAX;
  to = std::min(to, samples.haveDisplayOffsets() ? samples.displayEnd() : samples.decodeDuration());
  *size = 0;
  if (to <= from) return noErr;
  if (samples.haveDisplayOffsets()) {
    // The last sample is found by the moment at which it appears.
    from = std::min(from, lastAppears);
    // If the last sample appears at 900 and is shown until 1000, a range from 950 to 990 becomes
    // 900 to 901, and so finds it.
    to = std::min(to, lastAppears + 1);
  }
  const std::int64_t length = to - from;
  std::uint32_t first = 0, last = 0;
  const OSErr error =
      STContextDisplayTimeRangeToSampleNumRange(samples.search(), &from, &length, &first, &last);
  if (!error) *size = samples.sizeOf(first, std::int64_t{last} - first + 1);
  return error;
}

OSErr getDataSize64(MediaHandler* handler, TimeValue start, TimeValue duration, std::int64_t* size) {
  const std::int64_t wideStart = start, wideDuration = duration;
  return getDisplaySize(handler, &wideStart, &wideDuration, size);
}

OSErr getSizeOfSamples(MediaHandler* handler, std::int32_t first, std::int32_t count, std::int64_t* size) {
  // Sample numbers begin at 1, and the sum is 64 bits wide so that large arguments cannot
  // overflow. With 10 samples, 3 from number 8 on are allowed and 4 are not.
  if (first < 1 || count < 0 || std::int64_t{first} + count - 1 > handler->samples().count()) {
    return noSuchSample;
  }
  store(size, handler->samples().sizeOf(first, count));
  return noErr;
}

// --- Into memory: reads the data once, so that the host has it at hand when it is wanted.
OSErr loadIntoRam(MediaHandler* handler, std::intptr_t time, std::intptr_t duration, std::uint32_t flags) {
  if (flags & loadForCopying) return noErr;  // it is read next, and in pieces as large as these
  constexpr std::int64_t piece = 1 << 17;
  std::vector<char> buffer(piece);
  const Movie movie = handler->display.track ? GetTrackMovie(handler->display.track) : nullptr;
  // Keeps the handler alive when the progress function disposes of the media, so that isClosed can
  // still be read.
  const auto held = handler->shared_from_this();
  const std::int64_t end = std::int64_t{time} + duration;
  for (std::int64_t at = time; at < end;) {
    Found found;
    OSErr error = findAt(handler, at, 0, &found);
    // The range may reach beyond the media; what was read up to there is enough.
    if (error == noSampleAtTime) break;
    if (error) return error;
    const std::int64_t quanta = handler->samples().quantaOf(found.run.entry);
    const std::int64_t size = std::max<std::int64_t>(found.run.size(quanta), 1);
    // Samples up to the end of the range, rounded up: with end 1000, a sample at 700 and 100 units
    // for each, 299 / 100 + 1 gives 3.
    const std::int64_t needed = (end - found.info.decodeTime - 1) / found.info.decodeDuration + 1;
    // At least one quantum is taken, even if it is larger than a piece, so that the loop moves on.
    // Single samples of 30000 bytes come 4 at a time, as 131072 / 30000 is 4.
    found.count =
        std::min({found.count, roundedUp(needed, quanta), std::max<std::int64_t>(piece / size, 1) * quanta});
    at = found.info.decodeTime + found.count * found.info.decodeDuration;
    std::int64_t bytes = found.size();
    if (found.count == found.run.samplesLeft()) {
      // Runs that lie side by side are read at once.
      const std::int64_t start = found.run.offset();
      // The next run is joined when it has the same description, and so the same data reference,
      // begins where the bytes end, and fits: after 40000 bytes it may have 91072. found stays as
      // it is, and just bytes and at grow.
      for (Run next = found.run; at < end && handler->samples().next(&next);) {
        const KMSampleTableEntry& entry = next.entry;
        if (entry.descriptionID != found.run.entry.descriptionID || entry.dataOffset != start + bytes ||
            bytes + entry.dataSize > piece) {
          break;
        }
        bytes += entry.dataSize;
        at += entry.numberOfSamples * entry.decodeDuration;
      }
    }
    // A second turn comes when a single quantum is larger than the buffer. Each piece overwrites
    // the one before, as nobody uses the bytes here.
    for (std::int64_t done = 0; done < bytes; done += piece) {
      const auto count = static_cast<std::uint32_t>(std::min(bytes - done, piece));
      if ((error = readPiece(handler, found, done, buffer.data(), count))) return error;
      // Whoever is told may stop it, or dispose of the media.
      if (movie && (error = CallKMProgressProc(movie, count))) return error;
      if (held->isClosed) return noErr;
    }
  }
  return noErr;
}

// getReferences stands here twice: the two selectors differ in the record and so in how large an
// offset may be.
constexpr ComponentOperation readingCalls[] = {
    {MediaLoadIntoRamSelector, receiveCall<loadIntoRam>},
    {MediaGetSampleDescriptionCountSelector, receiveCall<getSampleDescriptionCount>},
    {MediaGetSampleDescriptionSelector, receiveCall<getSampleDescription>},
    {MediaGetSampleSelector, receiveCall<getSample>},
    {MediaGetSampleReferenceSelector, receiveCall<getSampleReference>},
    {MediaGetSampleReferencesSSelector, receiveCall<getReferences<SampleRef32Record>>},
    {MediaGetDataSize64Selector, receiveWhole<getDataSize64>},
    {MediaGetSampleReferencesS64Selector, receiveCall<getReferences<SampleRefRecord>>},
    {MediaCopyMutableSampleTableSelector, receiveCall<copySampleTable>},
    {MediaGetDisplayDataSize64Selector, receiveWhole<getDisplaySize>},
    {MediaGetSampleBSelector, receiveCall<getSampleB>},
    {MediaGetSampleBAsHandleSelector, receiveCall<getSampleBAsHandle>},
    {MediaSTGetSizeOfSamples64Selector, receiveCall<getSizeOfSamples>},
};

}  // namespace

constinit const Operations readingOperations = readingCalls;

OSErr copySampleDescription(MediaHandler* handler, std::int64_t number, Handle* description) {
  Run run;
  if (const OSErr error = handler->samples().find(number, &run)) return error;
  SampleDescriptionHandle copy = nullptr;
  const OSErr error =
      KMSampleTableCopySampleDescription(handler->samples().table(), run.entry.descriptionID, nullptr, &copy);
  // The new handle belongs to the caller; on an error description is left as it was.
  if (error == noErr) *description = reinterpret_cast<Handle>(copy);
  return error;
}

OSErr findSample(MediaHandler* handler, std::int64_t number, bool waits, StoredSample* found) {
  return findSamples(handler, number, 1, waits, found);
}

OSErr findSamples(MediaHandler* handler, std::int64_t first, std::int64_t count, bool waits,
                  StoredSample* found) {
  Run run;
  OSErr error = handler->samples().find(first, &run);
  if (error) return error;
  // Offset and size come from the run of the first sample alone, so all count samples must lie in
  // that run. Preroll keeps to this by asking entry by entry.
  found->offset = run.offset();
  found->size = run.size(count);
  if (found->size < 0 || found->size > INT32_MAX) return paramErr;
  error = copySampleDescription(handler, first, found->description.out());
  if (error) return error;
  found->dataRef = dataRefOf(found->description);
  MediaData& data = handler->data();
  // Either way found is complete by now, and callers such as lacksDataOf use its offset and size
  // along with this answer.
  return waits ? data.willCome(found->dataRef, found->offset, found->size)
               : data.availability(found->dataRef, found->offset, found->size);
}

OSErr readSample(MediaHandler* handler, std::int64_t number, Handle* description, Handle* data, bool waits) {
  StoredSample found;
  OSErr error = findSample(handler, number, waits, &found);
  *description = found.description.release();
  // The caller has the description by now, and must dispose of it even when the data fails.
  if (error) return error;
  const auto size = static_cast<Size>(found.size);
  // A handle that the caller brings is reused and resized. Without one a new one is made, and it
  // stays in data for the caller to dispose of, also when the read fails.
  if (*data) {
    error = QRMemSetHandleSize(*data, size);
  } else {
    *data = QRMemNewHandle(size, &error);
  }
  if (error) return error;
  const HandleLock lock(*data);
  return handler->data().read(found.dataRef, found.offset, **data, static_cast<std::uint32_t>(size));
}
