// The samples of a media: a sample table, and what holds for all of its samples at once.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "host/audio_formats.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "movie/sample_table/display_search.h"
#include "movie/sample_table/run_size.h"

// Samples of one description whose data lie back to back.
struct Chunk {
  std::int64_t firstSample, sampleCount;
  std::int32_t description;
  std::int64_t offset, size;
};

// Samples that follow each other and lie behind one data reference, up to the next clip.
struct Clip {
  std::int64_t firstSample;
  std::int16_t dataRef;
};

// Samples of one size that lie side by side.
struct SampleRow {
  std::int64_t start, size, count;

  std::int64_t end() const { return start + size; }
  bool operator==(const SampleRow&) const = default;
};

// The run that holds a sample.
struct Run {
  KMSampleTableEntry entry;
  std::int64_t position;    // of the sample in the run, from 0
  std::uint32_t index = 0;  // of the entry in the table, from 1

  std::int64_t samplesLeft() const { return entry.numberOfSamples - position; }
  std::int64_t offset() const { return entry.dataOffset + bytesOfFirst(entry, position); }
  // Of so many samples from this one on.
  std::int64_t size(std::int64_t samples) const {
    return std::int64_t{bytesOfFirst(entry, position + samples)} - bytesOfFirst(entry, position);
  }
  bool isSync() const;
};

// Many samples of packed sound share a packet, which can only be taken whole.
struct Packet {
  std::uint32_t samples, bytes;
  // The last packet may not be full.
  std::int64_t sizeOf(std::int64_t count) const { return (count + samples - 1) / samples * bytes; }
};

class Samples {
 public:
  Samples();
  ~Samples() { KMSampleTableRelease(table_); }
  Samples(const Samples&) = delete;
  Samples& operator=(const Samples&) = delete;

  KMSampleTable table() const { return table_; }
  std::int64_t count() const { return KMSampleTableGetNumberOfSamples(table_); }
  EntryRange entries() const { return EntryRange(table_); }

  // --- Stored tables that contradict each other: nobody can tell which number is wrong, so they stay as they are
  // until the media gets other samples. Those that have no place in them can be missing here.
  void keepTables(std::string tables, bool lackSome) {
    storedTables_ = std::move(tables);
    lackSome_ = lackSome;
  }
  // Empty: the samples tell all.
  const std::string& storedTables() const { return storedTables_; }
  bool lackSome() const { return lackSome_; }
  // Atoms beside the tables that nobody here knows. They tell of the samples that were stored with them, which
  // stay the first ones.
  void keepOtherAtoms(std::string atoms) { otherAtoms_ = std::move(atoms); }
  const std::string& otherAtoms() const { return otherAtoms_; }

  // Takes over the samples of another media, without their descriptions, into one that has none.
  [[nodiscard]] OSErr copyFrom(const Samples& source);

  // The numbers of all times stay; they only count in another scale.
  void setTimeScale(TimeScale scale);

  // Adds runs at the end, all or none, and answers the first one's decode time. Of the entries, what is
  // derived does not count.
  [[nodiscard]] OSErr add(std::span<const KMSampleTableEntry> runs, std::int64_t* decodeTime);
  // Callers count samples with 31 bits, so that a larger number was a negative one.
  static bool canAdd(const KMSampleTableEntry& run) {
    return run.numberOfSamples > 0 && run.numberOfSamples <= INT32_MAX && run.decodeDuration > 0;
  }

  // From the run on that holds a decode time; none behind the last one.
  EntryRange entriesFrom(std::int64_t decodeTime) const;

  // For searches in the order of display.
  STContext* search() { return &search_; }
  [[nodiscard]] OSErr find(std::int64_t sampleNum, Run* run) const;
  // The run that is decoded at a time, at its beginning.
  [[nodiscard]] OSErr findAt(std::int64_t decodeTime, Run* run) const;
  // Goes on to the beginning of the next run; false behind the last one.
  bool next(Run* run) const {
    run->position = 0;
    return KMSampleTableCopyEntries(table_, ++run->index, 1, &run->entry) == noErr;
  }

  // --- Sound
  void setHoldSound() { holdSound_ = true; }
  bool holdSound() const { return holdSound_; }
  // The packets that a description tells of, if it does.
  std::optional<Packet> packetOf(std::int32_t description) const;
  // Whether the samples of a description are packets of more than one frame, as AAC and MP3 have them.
  bool areInPackets(std::int32_t description) const;
  // What such sound becomes depends on some packets before it: the first sample that is needed.
  std::int64_t soundStart(std::int64_t sampleNum) const;
  // How many samples of a run can only be taken together.
  std::int64_t quantaOf(const KMSampleTableEntry& run) const;
  // The same for whoever asks for run after run of one description.
  static std::int64_t quantaOf(const KMSampleTableEntry& run, const std::optional<Packet>& packet);

  // The sample that is shown at a time, when it appeared and how long it stays, and the samples that a range
  // of display times needs. Every output may be NULL.
  [[nodiscard]] OSErr findShown(std::int64_t displayTime, STSampleInfo* info, std::int64_t* appears,
                                std::int64_t* stays);
  [[nodiscard]] OSErr findShownRange(std::int64_t start, std::int64_t duration, std::uint32_t* first,
                                     std::uint32_t* last);

  // When a sample appears.
  std::int64_t displayTimeOf(std::int64_t sampleNum) const;
  // The sync sample with which decoding has to begin for this one and what is shown from that time on: not
  // one that is shown later, since what is stored behind that may build on samples before it.
  std::int64_t decodingStart(std::int64_t sampleNum, std::int64_t displayTime);

  // The nearest sync sample at this one or before it, and at it or behind it; 0 for none.
  std::int64_t syncSampleAtOrBefore(std::int64_t sampleNum) { return syncSampleNear(sampleNum, false); }
  std::int64_t syncSampleAtOrBehind(std::int64_t sampleNum) { return syncSampleNear(sampleNum, true); }
  std::int64_t syncSampleCount() const { return totals_.syncSamples; }
  std::int64_t partialSyncSampleCount() const { return totals_.partialSyncSamples; }
  std::int64_t sizeOf(std::int64_t firstSample, std::int64_t sampleCount) const;

  // --- How long all samples are
  std::int64_t decodeDuration() const { return totals_.decodeDuration; }
  std::int64_t displayStart() const { return totals_.minDisplayTime; }
  std::int64_t displayEnd() const { return totals_.displayEnd; }
  // How much earlier than it is shown a sample may have to be decoded.
  std::int64_t advanceDecodeTime() const;
  bool haveDisplayOffsets() const { return totals_.displayOffsets; }

  // Each answers whether there was anything to do.
  [[nodiscard]] OSErr extendDecodeDurationToDisplayEnd(bool* changed);
  // Lets the last sample stay longer, or less long again.
  [[nodiscard]] OSErr lengthenLast(std::int64_t more);
  bool endDisplayWithDecoding();
  // As it was stored; adding samples works it out anew.
  void setDisplayEnd(std::int64_t time) { totals_.displayEnd = time; }

  // Where the samples of a description lie: the index of a data reference.
  std::int16_t dataRefOf(std::int32_t description) const;
  // Of all that lie behind a data reference the run that ends last; one without samples when there is none.
  KMSampleTableEntry lastRunIn(std::int16_t dataRef);
  std::int64_t endOfData(std::int16_t dataRef) {
    const KMSampleTableEntry last = lastRunIn(dataRef);
    return last.dataOffset + last.dataSize;
  }
  // Those that lie behind a data reference in a stretch.
  std::vector<SampleRow> rowsIn(std::int16_t dataRef, std::int64_t start = 0,
                                std::int64_t end = INT64_MAX) const;
  // Those behind this data reference lie elsewhere.
  [[nodiscard]] OSErr moveData(std::int16_t dataRef, std::span<const MovedStretch> stretches);
  const std::vector<Clip>& clips();
  [[nodiscard]] OSErr setDescription(std::int32_t index, SampleDescriptionHandle description);

  // --- Chunks, from 1
  const std::vector<Chunk>& chunks();
  // The index of the chunk that holds a sample; 0 for none.
  std::int64_t chunkOf(std::int64_t sampleNum);
  std::int64_t preferredChunkSize() const { return preferredChunkSize_; }
  void setPreferredChunkSize(std::int32_t size);

 private:
  // What all entries amount to.
  struct Totals {
    std::int64_t dataSize, syncSamples, partialSyncSamples;
    std::int64_t decodeDuration;
    std::int64_t minDisplayTime, maxDisplayTime, displayEnd;  // the second: when the last sample appears
    std::int64_t minDisplayOffset, maxDisplayOffset;
    std::int64_t groupDecodeStart, groupDisplayStart;  // of the samples since the last sync sample
    bool displayOffsets;
  };
  // Shows each run with its data reference.
  template <typename See>
  void forEachRun(See see) const;
  std::optional<AudioStreamBasicDescription> soundFormat(std::int32_t description) const;
  int packetsNeededBefore(std::int32_t description) const;
  std::int64_t searchTime(std::int64_t displayTime) const;
  // Forgets what was worked out from the entries.
  void entriesChange();
  std::int64_t syncSampleNear(std::int64_t sampleNum, bool forward);
  void count(const KMSampleTableEntry& entry);
  [[nodiscard]] OSErr decodeLastLonger(std::int64_t more);
  [[nodiscard]] static OSErr updateSearch(void* samples, bool* displayOffsets, std::int64_t* decodeDuration,
                                          std::int64_t* minDisplayTime, std::int64_t* maxDisplayTime,
                                          std::int64_t* minDisplayOffset, std::int64_t* maxDisplayOffset,
                                          std::uint32_t* sampleCount);

  KMSampleTable table_ = nullptr;
  Totals totals_{};
  STContext search_;
  std::vector<Chunk> chunks_;                              // empty until somebody asks
  std::optional<std::vector<std::uint32_t>> syncEntries_;  // the same
  std::vector<KMSampleTableEntry> lastRuns_;               // the same, by data references
  std::vector<Clip> clips_;                                // the same
  std::int32_t preferredChunkSize_ = 1 << 20;
  bool holdSound_ = false;
  std::string storedTables_, otherAtoms_;
  bool lackSome_ = false;
};
