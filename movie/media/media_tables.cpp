// Sample tables that go into a media or come out of it.
#include <algorithm>

#include "host/limited.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "movie/ask_handler.h"
#include "movie/media_samples.h"
#include "movie/records.h"

namespace {

// Releases a table at the end.
class OwnedTable {
 public:
  // Takes over the caller's reference and adds none. Being explicit, it keeps a plain table from
  // being turned into an owner, and then released, by an implicit conversion.
  explicit OwnedTable(KMSampleTable table = nullptr) : table_(table) {}
  ~OwnedTable() { KMSampleTableRelease(table_); }
  // A copy would release the same table a second time.
  OwnedTable(const OwnedTable&) = delete;
  OwnedTable& operator=(const OwnedTable&) = delete;
  operator KMSampleTable() const { return table_; }
  // Writes over the pointer without releasing what was there, so use it only while the owner is
  // empty.
  KMSampleTable* out() { return &table_; }
  KMSampleTable release() { return std::exchange(table_, nullptr); }

 private:
  KMSampleTable table_;
};

// Both entry numbers are inclusive and count from 1. The media must be valid, since its handler is
// read unchecked; the seed moves only when the handler has taken the entries.
OSErr addEntries(Media media, SampleDescriptionHandle description, KMSampleTable table, std::uint32_t first,
                 std::uint32_t last, TimeValue64* decodeTime) {
  const auto error = static_cast<OSErr>(MediaSTAddSampleTable(
      (*media)->handler, description, handlersFlags, decodeTime, nullptr, first, last, table, nullptr));
  if (error == noErr) BumpMediaSeed_priv(media);
  return error;
}

// Samples that share a description. Whole entries go over as they are, others through a table of their own.
OSErr addRun(Media media, SampleDescriptionHandle description, KMSampleTable table, std::int64_t first,
             std::int64_t count, TimeValue64* decodeTime) {
  std::uint32_t firstEntry = 0, lastEntry = 0;
  std::int64_t begin = 0, ignored = 0, end = 0;
  // Finds the entry that holds the first sample, and in begin the number of that entry's first
  // sample. The next two calls find the last entry and, in end, its last sample.
  OSErr error = KMSampleTableSampleNumToEntryIndex(table, first, &firstEntry, &begin);
  if (error == noErr)
    error = KMSampleTableSampleNumToEntryIndex(table, first + count - 1, &lastEntry, &ignored);
  if (error == noErr) {
    error = KMSampleTableEntryRangeToSampleNumRange(table, lastEntry, 1, &ignored, &end);
  }
  if (error != noErr) return error;
  // Say entry 1 holds samples 1 to 10 and entry 2 holds 11 to 20. A run of 20 from sample 1 fills
  // both, so entries 1 to 2 go over directly. A run of 10 from sample 5 starts inside entry 1, so
  // samples 5 to 14 are first copied to a table of their own.
  if (begin == first && end == first + count - 1) {
    return addEntries(media, description, table, firstEntry, lastEntry, decodeTime);
  }
  OwnedTable part;
  // The copy needs the time scale of its source, or the durations in it would mean something else.
  error = KMSampleTableCreateMutable(nullptr, KMSampleTableGetTimeScale(table), nullptr, part.out());
  if (error == noErr) error = KMSampleTableReplaceRange(part, -1, 0, table, first, count);
  if (error != noErr) return error;
  return addEntries(media, description, part, 1, KMSampleTableGetNumberOfEntries(part), decodeTime);
}

}  // namespace

OSErr AddSampleTableEntriesToMedia_priv(Media media, SampleDescriptionHandle description, KMSampleTable table,
                                        std::uint32_t firstEntry, std::uint32_t entryCount,
                                        TimeValue64* sampleDecodeTime) {
  if (!isValid(media)) return invalidMedia;
  // Turns a count into an inclusive last entry: 4 entries from entry 3 are 3 to 6.
  return recorded(
      addEntries(media, description, table, firstEntry, firstEntry + entryCount - 1, sampleDecodeTime));
}

OSErr AddSampleTableToMedia_priv(Media media, KMSampleTable table, std::int64_t firstSample,
                                 std::int64_t sampleCount, TimeValue64* sampleDecodeTime) {
  // Set before any check, so a refused call leaves -1 and not an old value.
  store(sampleDecodeTime, -1);
  if (!table || sampleCount <= 0) return recorded(paramErr);
  if (!isValid(media)) return invalidMedia;
  const std::int64_t available = KMSampleTableGetNumberOfSamples(table);
  // Compares with what is left instead of adding first and count, which could overflow for a huge
  // count. Of 100 samples, a start at 91 allows at most 10.
  if (firstSample < 1 || firstSample > available || sampleCount > available - firstSample + 1) {
    return recorded(noSuchSample);
  }
  // One past the last sample: 10 samples from 91 end at 101.
  const std::int64_t end = firstSample + sampleCount;
  OSErr error = noErr;
  // Each round adds one run of samples with the same description. If samples up to 40 have one
  // description and later ones another, a request for 31 to 60 adds 31 to 40, then 41 to 60. An
  // error ends the loop, and runs added before it stay in the media.
  for (std::int64_t first = firstSample, next = 0; error == noErr && first < end; first = next) {
    error = KMSampleTableGetNextAttributeChange(table, first, kmSampleTableDescriptionID, &next);
    // The description may go on beyond the request, so the run is cut at its end.
    next = std::min(next, end);
    // An ID below 1 is taken as 1, the first description.
    const std::int32_t id = std::max(KMSampleTableGetSampleDescriptionID(table, first), 1);
    SampleDescriptionHandle description = nullptr;
    if (error == noErr) error = KMSampleTableCopySampleDescription(table, id, nullptr, &description);
    // Frees this round's copy of the description, also when adding the run fails.
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    TimeValue64 time = -1;
    if (error == noErr) error = addRun(media, description, table, first, next - first, &time);
    // The caller gets the decode time of the first run only; later runs don't overwrite it.
    if (error == noErr && first == firstSample) store(sampleDecodeTime, time);
  }
  return recorded(error);
}

OSErr CopyMutableSampleTableFromMediaEntries_priv(Media media, TimeValue64 startDecodeTime,
                                                  TimeValue64* sampleDecodeTime,
                                                  SampleDescriptionHandle description,
                                                  std::int32_t* descriptionIndex, std::int64_t maxSamples,
                                                  TimeValue64 maxDuration, std::int32_t maxEntries,
                                                  KMSampleTable* table) {
  // The handler takes a 32-bit sample limit, so a larger one is lowered to INT32_MAX instead of
  // losing its upper bits. Start and longest duration go by address.
  return askHandler(media, MediaCopyMutableSampleTable, &startDecodeTime, sampleDecodeTime, description,
                    descriptionIndex, std::min<std::int64_t>(maxSamples, INT32_MAX), &maxDuration, maxEntries,
                    table);
}

namespace {

// What follows a decode time in a media, piece by piece; each piece has samples of one description.
class Pieces {
 public:
  Pieces(Media media, TimeValue64 start) : media_(media), time_(start) {}

  // A limit of 0 is none. The piece has its description, and every entry refers to it.
  OSErr next(std::int64_t maxSamples, TimeValue64 maxDuration, KMSampleTable* piece, TimeValue64* start) {
    OSErr error = noErr;
    // One handle serves all pieces; it is made on the first call and filled anew on each later
    // one.
    if (!Handle{scratch_}) scratch_.reset(QRMemNewHandle(0, &error));
    if (error != noErr) return error;
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{scratch_});
    std::int32_t index = 0, id = 0;
    error = static_cast<OSErr>(
        MediaCopyMutableSampleTable((*media_)->handler, &time_, start, description, &index,
                                    std::min<std::int64_t>(maxSamples, INT32_MAX), &maxDuration, 0, piece));
    // The handler delivers the description apart from the table, so it is added here, and the loop
    // below points the entries at the ID it received.
    if (error == noErr) error = KMSampleTableAddSampleDescription(*piece, description, index, &id);
    if (error != noErr) return error;
    for (std::uint32_t i = 1; i <= KMSampleTableGetNumberOfEntries(*piece); ++i) {
      KMSampleTableSetEntryDescriptionID(*piece, i, id);
    }
    // Continues from where the piece really began, not from the time asked for: asked for 105, a
    // piece that starts at 100 and lasts 50 makes the next one start at 150.
    time_ = limitedSum(*start, KMSampleTableGetTotalDecodeDuration(*piece, nullptr));
    return noErr;
  }
  bool areDone() const { return time_ >= (*media_)->decodeDuration; }

 private:
  Media media_;
  TimeValue64 time_;
  OwnedHandle scratch_;
};

}  // namespace

OSErr CopyMediaMutableSampleTable_priv(Media media, TimeValue64 startDecodeTime,
                                       TimeValue64* sampleDecodeTime, std::int64_t maxSamples,
                                       TimeValue64 maxDuration, KMSampleTable* table) {
  store(sampleDecodeTime, -1);
  if (!table) return recorded(paramErr);
  *table = nullptr;
  if (!isValid(media)) return invalidMedia;
  // Collects piece after piece until a limit is used up or the media ends. The first piece becomes
  // the result itself, and later ones are appended to it.
  Pieces pieces(media, startDecodeTime);
  OwnedTable all;
  std::int64_t samplesLeft = maxSamples;
  TimeValue64 durationLeft = maxDuration;
  bool isEnough = false;
  while (!isEnough) {
    OwnedTable piece;
    TimeValue64 start = 0;
    OSErr error = pieces.next(samplesLeft, durationLeft, piece.out(), &start);
    const std::int64_t count = KMSampleTableGetNumberOfSamples(piece);
    if (error == noErr && count == 0) error = noSampleAtTime;  // or this would never end
    // What is left has to be tested here, because a rest of 0 passed to the next piece would mean
    // no limit. With a limit of 100, pieces of 60 and 40 leave 40 and then 0, which ends the loop.
    if (maxSamples != 0) isEnough |= (samplesLeft -= count) <= 0;
    // Runs independently of the sample limit; whichever is used up first ends the loop. A piece
    // may overshoot, so a negative rest counts as used up too.
    if (maxDuration != 0) {
      isEnough |= (durationLeft -= KMSampleTableGetTotalDecodeDuration(piece, nullptr)) <= 0;
    }
    if (error == noErr && all) {
      error = KMSampleTableReplaceRange(all, -1, 0, piece, 1, -1);
    } else if (error == noErr) {
      store(sampleDecodeTime, start);
      *all.out() = piece.release();
    }
    // A failure in any piece discards the whole result: the collected table is released on return,
    // *table is still null, and the time goes back to -1.
    if (error != noErr) {
      store(sampleDecodeTime, -1);
      return recorded(error);
    }
    // Without this, a request that reaches the end of the media would ask for one more piece, and
    // the lack of samples there would turn a good result into an error.
    isEnough |= pieces.areDone();
  }
  *table = all.release();
  return noErr;
}
