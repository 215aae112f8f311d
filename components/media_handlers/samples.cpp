/*
 * Keeps a media's samples in a sample table and answers where they lie, when they are decoded and
 * shown, and what must be read or decoded together. Runs come in through add, which lets the
 * totals count them in table order; lengths, display searches and sizes then come from the totals
 * without a walk through the table. Chunks, sync entries, last runs and clips are worked out when
 * first asked for and kept, so whatever changes the entries has to clear those it makes untrue.
 * Sound is special in that samples may share packets, and quantaOf tells how many have to stay
 * together.
 */
#include "samples.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "atoms.h"
#include "host/limited.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "kinemo/sound_descriptions.h"
#include "moved_data.h"

namespace {

// The search knows its samples only as the pointer that the constructor gave to STContextSetup,
// and hands it back here.
OSErr decodeTimeToSampleNum(void* samples, const std::int64_t* time, STSampleInfo* info) {
  return KMSampleTableDecodeTimeToSampleNum(static_cast<Samples*>(samples)->table(), *time, info);
}

OSErr sampleNumToDecodeTime(void* samples, std::uint32_t sampleNum, STSampleInfo* info) {
  return KMSampleTableSampleNumToDecodeTime(static_cast<Samples*>(samples)->table(), sampleNum, info);
}

bool isSync(const KMSampleTableEntry& entry) { return !(entry.sampleFlags & sampleIsNotSync); }

// What says how many samples it tells of stays true when others follow them. These have an entry for each sample there is.
std::string atomsThatCount(std::string_view atoms) {
  AtomBuilder kept;
  for (AtomReader reader(atoms); const auto atom = reader.takeAtom();) {
    if (atom->type != 'sdtp' && atom->type != 'stdp')
      kept.atom(atom->type, [&] { kept.putBytes(atom->contents.data(), atom->contents.size()); });
  }
  return kept.bytes();
}

}  // namespace

bool Run::isSync() const { return ::isSync(entry); }

Samples::Samples() {
  KMSampleTableCreateMutable(nullptr, 1, nullptr, &table_);
  STContextSetup(&search_, decodeTimeToSampleNum, sampleNumToDecodeTime, updateSearch, nullptr, this);
}

// Answers 1 when the description cannot be copied, and also for an index below 1, so the result
// can serve as a place in a vector.
std::int16_t Samples::dataRefOf(std::int32_t description) const {
  SampleDescriptionHandle copy = nullptr;
  if (KMSampleTableCopySampleDescription(table_, description, nullptr, &copy) != noErr) return 1;
  const OwnedHandle owned(reinterpret_cast<Handle>(copy));
  return std::max<std::int16_t>((*copy)->dataRefIndex, 1);
}

// The description is looked up only where its number differs from that of the run before. As the
// optional starts empty, the first run is looked up whatever its number is.
template <typename See>
void Samples::forEachRun(See see) const {
  std::optional<std::int32_t> description;  // a damaged film can have any number
  std::int16_t dataRef = 0;
  for (const KMSampleTableEntry& run : entries()) {
    const std::int32_t own = run.descriptionID;
    if (std::exchange(description, own) != own) dataRef = dataRefOf(own);
    see(run, dataRef);
  }
}

KMSampleTableEntry Samples::lastRunIn(std::int16_t dataRef) {
  if (lastRuns_.empty()) {
    // One empty entry from the start keeps the result from being empty, so a table without runs is
    // not searched again at each call. The data reference is the place in the vector; places
    // nobody uses hold an entry without samples.
    std::vector<KMSampleTableEntry> found(1);
    forEachRun([&](const KMSampleTableEntry& run, std::int16_t index) {
      const auto place = static_cast<std::size_t>(index);
      if (place >= found.size()) found.resize(place + 1);
      KMSampleTableEntry& last = found[place];
      if (run.dataOffset + run.dataSize > last.dataOffset + last.dataSize) last = run;
    });
    lastRuns_ = std::move(found);
  }
  const auto place = static_cast<std::size_t>(dataRef);
  return place < lastRuns_.size() ? lastRuns_[place] : KMSampleTableEntry{};
}

// How many samples of a run the first bytes have.
static std::int64_t samplesIn(const KMSampleTableEntry& run, std::int64_t size) {
  return static_cast<std::int64_t>(static_cast<std::uint64_t>(size) * run.numberOfSamples / run.dataSize);
}

// Cuts each run to the stretch. Of 4 samples in 400 bytes at 1000, the stretch from 1200 to 1300
// gives a row at 1200 with 100 bytes and 1 sample. A part smaller than a sample still counts as
// one.
std::vector<SampleRow> Samples::rowsIn(std::int16_t dataRef, std::int64_t start, std::int64_t end) const {
  std::vector<SampleRow> rows;
  forEachRun([&](const KMSampleTableEntry& run, std::int16_t index) {
    const std::int64_t offset = run.dataOffset;  // which lies anywhere, since runs are packed
    const std::int64_t first = std::max(offset, start);
    const std::int64_t size = std::min(limitedSum(offset, run.dataSize), end) - first;
    if (index != dataRef || size <= 0) return;
    rows.push_back({first, size, std::max<std::int64_t>(1, samplesIn(run, size))});
  });
  return rows;
}

// A run may lie in several parts now.
static void addMoved(const KMSampleTableEntry& run, const std::vector<MovedStretch>& pieces,
                     std::vector<KMSampleTableEntry>* moved) {
  std::int64_t done = 0;
  for (const MovedStretch& piece : pieces) {
    const bool isLast = &piece == &pieces.back();
    const std::int64_t next = isLast ? run.numberOfSamples : samplesIn(run, piece.end - run.dataOffset);
    if (next <= done) continue;
    KMSampleTableEntry part = run;
    part.dataOffset = limitedSum(run.dataOffset + bytesOfFirst(run, done), piece.distance);
    part.dataSize = bytesOfFirst(run, next) - bytesOfFirst(run, done);
    part.numberOfSamples = static_cast<std::uint32_t>(next - done);
    moved->push_back(part);
    done = next;
  }
}

// Builds the changed runs in a table of their own and puts them in with a single replacement. From
// the first run that moves, later ones are collected too, even if they stay, because a split
// shifts the numbers of all entries behind it.
OSErr Samples::moveData(std::int16_t dataRef, std::span<const MovedStretch> stretches) {
  if (!storedTables_.empty()) return badMovieAtom;  // which would tell the old places
  std::vector<KMSampleTableEntry> moved;            // from the first one that has to change
  std::uint32_t number = 0, first = 0, end = 0;
  bool isAnySplit = false;
  forEachRun([&](const KMSampleTableEntry& run, std::int16_t index) {
    ++number;
    const std::int64_t start = run.dataOffset;
    std::vector<MovedStretch> pieces;
    if (index == dataRef) pieces = piecesOf(stretches, start, limitedSum(start, run.dataSize));
    if (pieces.empty() && first == 0) return;
    if (first == 0) first = number;
    if (!pieces.empty()) end = number;
    if (pieces.empty()) pieces.push_back({start, start, 0});
    const std::size_t before = moved.size();
    addMoved(run, pieces, &moved);
    isAnySplit |= moved.size() != before + 1;
  });
  if (first == 0) return noErr;
  // Without a split, entries are replaced one for one and those behind the last moved run can be
  // left out. If runs 4 and 6 of 10 move, 7 entries were collected and 3 remain.
  if (!isAnySplit) moved.resize(end - first + 1);
  const auto count = static_cast<std::uint32_t>(moved.size());
  KMSampleTable table = nullptr;
  OSErr error = KMSampleTableCreateMutable(nullptr, KMSampleTableGetTimeScale(table_), nullptr, &table);
  if (error == noErr) error = KMSampleTableAddEntries(table, count, moved.data(), nullptr);
  if (error == noErr) error = KMSampleTableReplaceEntries(table_, first, table, 1, count, true);
  KMSampleTableRelease(table);
  // The clips and totals may stay: sample numbers, data references, sizes and times are the same
  // as before, only the places differ.
  chunks_.clear();
  syncEntries_.reset();
  lastRuns_.clear();
  return error;
}

// Neighbouring runs with the same data reference make one clip. Runs that begin with samples 1, 11
// and 31 behind references 1, 1 and 2 give clips at 1 and 31.
const std::vector<Clip>& Samples::clips() {
  if (!clips_.empty()) return clips_;
  std::vector<Clip> found;
  forEachRun([&](const KMSampleTableEntry& run, std::int16_t dataRef) {
    if (found.empty() || found.back().dataRef != dataRef) found.push_back({run.firstSampleNum, dataRef});
  });
  return clips_ = std::move(found);
}

// The new description may name another data reference, on which both of these depend.
OSErr Samples::setDescription(std::int32_t index, SampleDescriptionHandle description) {
  lastRuns_.clear();
  clips_.clear();
  return KMSampleTableSetSampleDescription(table_, index, description, 0);
}

OSErr Samples::copyFrom(const Samples& source) {
  if (!table_) return memFullErr;
  setTimeScale(KMSampleTableGetTimeScale(source.table_));
  const OSErr error = KMSampleTableReplaceEntries(table_, 1, source.table_, 1,
                                                  KMSampleTableGetNumberOfEntries(source.table_), true);
  // Taken over rather than counted anew, since the display end may have been set by setDisplayEnd
  // and would not come out of the entries.
  if (!error) totals_ = source.totals_;
  entriesChange();
  return error;
}

void Samples::setTimeScale(TimeScale scale) {
  if (scale < 1 || scale == KMSampleTableGetTimeScale(table_)) return;
  KMSampleTableReplaceTimeScale(table_, scale);
}

OSErr Samples::add(std::span<const KMSampleTableEntry> runs, std::int64_t* decodeTime) {
  // Has to be asked before the table grows: it is the number of the first new sample.
  std::int64_t sampleNum = count() + 1;
  const OSErr error =
      KMSampleTableAddEntries(table_, static_cast<std::uint32_t>(runs.size()), runs.data(), nullptr);
  if (error) return error;
  entriesChange();
  if (decodeTime) *decodeTime = totals_.decodeDuration;
  // count needs the sample number and decode time of each run, and what the caller left in those
  // fields is not used. Behind 10 samples that last 1000, runs of 5 and 3 samples of 100 each
  // begin with sample 11 at 1000 and sample 16 at 1500.
  for (KMSampleTableEntry entry : runs) {
    entry.firstSampleNum = std::exchange(sampleNum, sampleNum + entry.numberOfSamples);
    entry.firstDecodeTime = totals_.decodeDuration;
    count(entry);
  }
  return noErr;
}

// The stored tables go as well, because they describe the samples as they were. Of the other
// atoms, those with an entry for each sample are dropped.
void Samples::entriesChange() {
  chunks_.clear();
  syncEntries_.reset();
  lastRuns_.clear();
  clips_.clear();
  storedTables_.clear();
  if (!otherAtoms_.empty()) otherAtoms_ = atomsThatCount(otherAtoms_);
}

// Lets the totals take in one more entry, in the order of the table.
void Samples::count(const KMSampleTableEntry& entry) {
  totals_.dataSize += entry.dataSize;
  if (::isSync(entry)) totals_.syncSamples += entry.numberOfSamples;
  if (entry.sampleFlags & sampleIsPartialSync) totals_.partialSyncSamples += entry.numberOfSamples;
  const std::int64_t toLast = limitedProduct(entry.numberOfSamples - std::int64_t{1}, entry.decodeDuration);
  const std::int64_t firstAppears = limitedSum(entry.firstDecodeTime, entry.displayOffset);
  const std::int64_t lastAppears = limitedSum(firstAppears, toLast);
  const std::int64_t offset = entry.displayOffset;
  const bool isFirst = entry.firstSampleNum == 1;
  if (isFirst || lastAppears >= totals_.maxDisplayTime) {
    totals_.maxDisplayTime = lastAppears;
    totals_.displayEnd = limitedSum(lastAppears, entry.decodeDuration);
  }
  totals_.minDisplayTime = isFirst ? firstAppears : std::min(totals_.minDisplayTime, firstAppears);
  totals_.minDisplayOffset = isFirst ? offset : std::min(totals_.minDisplayOffset, offset);
  totals_.maxDisplayOffset = isFirst ? offset : std::max(totals_.maxDisplayOffset, offset);
  totals_.displayOffsets |= offset != 0;
  totals_.decodeDuration =
      limitedSum(entry.firstDecodeTime, limitedProduct(entry.numberOfSamples, entry.decodeDuration));
  // Samples that are shown in another order than they are decoded in have each other's durations. From a sync
  // sample on, all of them together are shown for as long as they take to decode.
  if (::isSync(entry)) {
    // In a run of sync samples each one begins a group, so only the last of them counts for what
    // follows.
    totals_.groupDecodeStart = limitedSum(entry.firstDecodeTime, toLast);
    totals_.groupDisplayStart = lastAppears;
  } else if (isFirst) {
    totals_.groupDecodeStart = entry.firstDecodeTime;
    totals_.groupDisplayStart = firstAppears;
  } else {
    totals_.groupDisplayStart = std::min(totals_.groupDisplayStart, firstAppears);
  }
  // Say a sync sample of 100 is shown at 0, then one of 50 is decoded but shown at 200, then one
  // of 150 shown at 100. By its own duration the one at 200 would end at 250; the group takes 300
  // to decode from 0 on, so the display ends at 300.
  const std::int64_t end = limitedSum(totals_.groupDisplayStart,
                                      limitedDifference(totals_.decodeDuration, totals_.groupDecodeStart));
  if (end > totals_.maxDisplayTime) totals_.displayEnd = end;
}

// Hands the totals to the search. The number of samples is capped, since the search counts them
// with 32 bits.
OSErr Samples::updateSearch(void* samples, bool* displayOffsets, std::int64_t* decodeDuration,
                            std::int64_t* minDisplayTime, std::int64_t* maxDisplayTime,
                            std::int64_t* minDisplayOffset, std::int64_t* maxDisplayOffset,
                            std::uint32_t* sampleCount) {
  const auto& self = *static_cast<Samples*>(samples);
  *displayOffsets = self.totals_.displayOffsets;
  *decodeDuration = self.totals_.decodeDuration;
  *minDisplayTime = self.totals_.minDisplayTime;
  *maxDisplayTime = self.totals_.maxDisplayTime;
  *minDisplayOffset = self.totals_.minDisplayOffset;
  *maxDisplayOffset = self.totals_.maxDisplayOffset;
  *sampleCount = static_cast<std::uint32_t>(std::min<std::int64_t>(self.count(), UINT32_MAX));
  return noErr;
}

// The position is worked out even after an error and means something only with noErr. Sample 25 in
// a run that begins with 21 has position 4.
OSErr Samples::find(std::int64_t sampleNum, Run* run) const {
  const OSErr error = KMSampleTableFindEntry(table_, sampleNum, &run->entry, &run->index);
  run->position = sampleNum - run->entry.firstSampleNum;
  return error;
}

OSErr Samples::findAt(std::int64_t decodeTime, Run* run) const {
  run->position = 0;
  return KMSampleTableFindEntryAtDecodeTime(table_, decodeTime, &run->entry, &run->index);
}

// A search in the order of display finds nothing after the last sample has appeared, though that one stays.
std::int64_t Samples::searchTime(std::int64_t displayTime) const {
  const bool isShown = totals_.displayOffsets && displayTime < totals_.displayEnd;
  return isShown ? std::min(displayTime, totals_.maxDisplayTime) : displayTime;
}

// If the search answers a sample that appeared at 200 and stays 50, while time 260 was asked for
// and the display ends at 300, stays becomes 100.
OSErr Samples::findShown(std::int64_t displayTime, STSampleInfo* info, std::int64_t* appears,
                         std::int64_t* stays) {
  const std::int64_t time = searchTime(displayTime);
  std::int64_t begin = 0;
  const OSErr error = STContextDisplayTimeToSampleNum(&search_, &time, info, &begin, stays);
  if (error) return error;
  // Where samples are shown very late the one before them can be found, and it stays then. Whoever goes from sample to sample
  // would come back to it for ever.
  if (stays && totals_.displayOffsets && limitedSum(begin, *stays) <= displayTime)
    *stays = totals_.displayEnd - begin;
  if (appears) *appears = begin;
  return noErr;
}

OSErr Samples::findShownRange(std::int64_t start, std::int64_t duration, std::uint32_t* first,
                              std::uint32_t* last) {
  if (duration <= 0) return badDuration;
  const std::int64_t from = searchTime(start);
  // Both ends go through searchTime, the last one as the last moment inside the range, hence the 1
  // taken off and added again. With the last sample appearing at 200 and the display ending at
  // 300, 120 from 150 on reach to 269, which becomes 200, and the length is 51.
  const std::int64_t length = limitedSum(searchTime(limitedSum(start, duration - 1)) - from, 1);
  return STContextDisplayTimeRangeToSampleNumRange(&search_, &from, &length, first, last);
}

EntryRange Samples::entriesFrom(std::int64_t decodeTime) const {
  if (decodeTime < 0) return entries();
  Run run;
  const bool isThere = findAt(decodeTime, &run) == noErr;
  // One behind the last entry makes an empty range.
  return EntryRange(table_, isThere ? run.index : KMSampleTableGetNumberOfEntries(table_) + 1);
}

std::optional<AudioStreamBasicDescription> Samples::soundFormat(std::int32_t description) const {
  SampleDescriptionHandle copy = nullptr;
  if (!holdSound_ || KMSampleTableCopySampleDescription(table_, description, nullptr, &copy)) {
    return std::nullopt;
  }
  const OwnedHandle owned(reinterpret_cast<Handle>(copy));
  AudioStreamBasicDescription format{};
  const OSErr error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(copy), 'sdes',
                                                    'asbd', sizeof format, &format, nullptr);
  return error ? std::nullopt : std::optional(format);
}

// A description that leaves either number at 0 counts as telling of no packets, so sizeOf can
// divide by the samples of a packet.
std::optional<Packet> Samples::packetOf(std::int32_t description) const {
  const auto format = soundFormat(description);
  if (!format || format->framesPerPacket == 0 || format->bytesPerPacket == 0) return std::nullopt;
  return Packet{format->framesPerPacket, format->bytesPerPacket};
}

// A packet length of 0 counts as packets too, since only 1 is ruled out.
bool Samples::areInPackets(std::int32_t description) const {
  const auto format = soundFormat(description);
  return format && format->format != 'lpcm' && format->framesPerPacket != 1;
}

// MP3 keeps the bytes of a packet in several others. AAC and AC-3 only go on with the end of the packet before; but AAC of
// half the rate may hold high tones that are told apart.
int Samples::packetsNeededBefore(std::int32_t description) const {
  constexpr double leastWholeRate = 32000;
  const auto format = soundFormat(description);
  if (format && format->format == 'alac') return 0;
  const bool isPlain = format && format->format == 'aac ' && format->sampleRate >= leastWholeRate;
  return isPlain || (format && format->format == 'ac-3') ? 1 : 10;
}

// Goes back to the beginning of the sample's own packet, then over as many packets as are needed,
// but not into another description or before the first sample. With full packets of 1024 in a run
// from sample 1, sample 5000 lies in the packet from 4097, and one packet before begins at 3073.
std::int64_t Samples::soundStart(std::int64_t sampleNum) const {
  Run run;
  if (find(sampleNum, &run)) return sampleNum;
  const std::int32_t description = run.entry.descriptionID;
  const int packetsBefore = areInPackets(description) ? packetsNeededBefore(description) : 0;
  std::int64_t start = sampleNum - run.position % quantaOf(run.entry);
  for (int i = 0; i < packetsBefore; ++i) {
    if (find(start - 1, &run) || run.entry.descriptionID != description) break;
    start = start - 1 - run.position % quantaOf(run.entry);
  }
  return start;
}

// Sound in runs of one sample is answered without copying a description.
std::int64_t Samples::quantaOf(const KMSampleTableEntry& run) const {
  return !holdSound_ || run.numberOfSamples == 1 ? 1 : quantaOf(run, packetOf(run.descriptionID));
}

// With packets of 1024 samples in 100 bytes, a run of 2048 samples in 200 bytes can be cut every
// 1024. One of 1500 samples in 200 bytes matches neither full packets nor samples of equal size,
// so it is taken whole. 10 samples in 1000 bytes can be taken singly.
std::int64_t Samples::quantaOf(const KMSampleTableEntry& run, const std::optional<Packet>& packet) {
  if (run.numberOfSamples == 1) return 1;
  if (packet && packet->samples == 1) return 1;
  const bool isInFullPackets = packet && run.numberOfSamples % packet->samples == 0 &&
                               packet->sizeOf(run.numberOfSamples) == run.dataSize;
  if (isInFullPackets) return packet->samples;
  return run.dataSize % run.numberOfSamples == 0 ? 1 : run.numberOfSamples;
}

std::int64_t Samples::syncSampleNear(std::int64_t sampleNum, bool forward) {
  Run run;
  if (find(sampleNum, &run)) return 0;
  if (run.isSync()) return sampleNum;
  if (!syncEntries_) {
    std::vector<std::uint32_t> found;
    std::uint32_t index = 0;
    for (const KMSampleTableEntry& entry : entries()) {
      ++index;
      if (::isSync(entry)) found.push_back(index);
    }
    syncEntries_ = std::move(found);
  }
  // The sample's own entry is not in the list, as it is no sync entry, so this place parts those
  // before it from those behind it.
  const auto next = std::upper_bound(syncEntries_->begin(), syncEntries_->end(), run.index);
  if (next == (forward ? syncEntries_->end() : syncEntries_->begin())) return 0;
  KMSampleTableEntry found;
  if (KMSampleTableCopyEntries(table_, forward ? *next : next[-1], 1, &found)) return 0;
  // Forward the nearest is the first sample of the run, backward the last: a run of 4 from sample
  // 1 gives 4.
  return found.firstSampleNum + (forward ? 0 : found.numberOfSamples - std::int64_t{1});
}

std::int64_t Samples::displayTimeOf(std::int64_t sampleNum) const {
  Run run;
  if (find(sampleNum, &run)) return 0;
  const std::int64_t inRun = limitedProduct(run.position, run.entry.decodeDuration);
  return limitedSum(limitedSum(run.entry.firstDecodeTime, inRun), run.entry.displayOffset);
}

// If 1 and 30 are sync samples and 30 appears at 3000, decoding for sample 32 at time 2900 begins
// with 1. Where no sync sample comes before, it begins with the first sample.
std::int64_t Samples::decodingStart(std::int64_t sampleNum, std::int64_t displayTime) {
  std::int64_t start = syncSampleAtOrBefore(sampleNum);
  while (start > 1 && displayTimeOf(start) > displayTime) {
    const std::int64_t earlier = syncSampleAtOrBefore(start - 1);
    if (earlier == 0) break;
    start = earlier;
  }
  return std::max<std::int64_t>(start, 1);
}

// Asking for all samples is answered from the totals. Otherwise the size is summed run by run, and
// a number that goes past the last sample just ends there.
std::int64_t Samples::sizeOf(std::int64_t firstSample, std::int64_t sampleCount) const {
  if (firstSample == 1 && sampleCount >= count()) return totals_.dataSize;
  std::int64_t size = 0;
  Run run;
  if (sampleCount < 1 || find(firstSample, &run)) return 0;
  do {
    const std::int64_t taken = std::min(sampleCount, run.samplesLeft());
    size += run.size(taken);
    sampleCount -= taken;
  } while (sampleCount > 0 && next(&run));
  return size;
}

// A smallest offset of -200 gives 200; without negative offsets it is 0.
std::int64_t Samples::advanceDecodeTime() const {
  return std::max<std::int64_t>(0, limitedDifference(0, totals_.minDisplayOffset));
}

// With a display end of 300 and a decode duration of 250, the last sample is decoded for 50
// longer. The display end itself stays, and nothing is done when decoding already lasts as long.
OSErr Samples::extendDecodeDurationToDisplayEnd(bool* changed) {
  *changed = false;
  const std::int64_t missing = limitedDifference(totals_.displayEnd, totals_.decodeDuration);
  if (missing <= 0 || count() == 0) return noErr;
  const OSErr error = decodeLastLonger(missing);
  *changed = !error;
  return error;
}

// Unlike decodeLastLonger alone, this moves the display end too. The amount may be negative as
// long as the sample keeps a duration above 0.
OSErr Samples::lengthenLast(std::int64_t more) {
  const std::int64_t end = limitedSum(totals_.displayEnd, more);
  const OSErr error = decodeLastLonger(more);
  if (error == noErr) totals_.displayEnd = end;
  return error;
}

// When it is shown does not change.
OSErr Samples::decodeLastLonger(std::int64_t more) {
  const std::int64_t last = count();
  Run run;
  OSErr error = find(last, &run);
  if (error) return error;
  // The last sample becomes a run of its own, so that the others of its run keep their duration.
  // Its place and size have to be worked out from the run it leaves.
  KMSampleTableEntry longer = run.entry;
  longer.dataOffset = run.offset();
  longer.dataSize = static_cast<std::uint32_t>(run.size(1));
  longer.numberOfSamples = 1;
  longer.decodeDuration = limitedSum(longer.decodeDuration, more);
  if (longer.decodeDuration <= 0) return badDuration;
  // add counts the sample a second time, so the totals are put back afterwards and only the decode
  // duration grows.
  const Totals before = totals_;
  error = KMSampleTableReplaceRange(table_, last, 1, nullptr, 0, 0);
  if (!error) error = add({&longer, 1}, nullptr);
  entriesChange();
  totals_ = before;
  totals_.decodeDuration = limitedSum(totals_.decodeDuration, more);
  return error;
}

// False when both ends agree already. A change gives up the stored tables, so that the samples
// tell all from then on.
bool Samples::endDisplayWithDecoding() {
  if (totals_.displayEnd == totals_.decodeDuration) return false;
  totals_.displayEnd = totals_.decodeDuration;
  storedTables_.clear();
  return true;
}

void Samples::setPreferredChunkSize(std::int32_t size) {
  preferredChunkSize_ = size;
  chunks_.clear();
}

const std::vector<Chunk>& Samples::chunks() {
  if (!chunks_.empty()) return chunks_;
  // However much data there is, or a damaged film claims, there are not more than some hundred thousand chunks.
  const std::int64_t limit = std::max<std::int64_t>(preferredChunkSize_, totals_.dataSize >> 16);
  std::vector<Chunk> all;  // memory may run out in the middle
  bool wasWhole = false;
  for (const KMSampleTableEntry& entry : entries()) {
    Run run{entry, 0};
    const std::int64_t quanta = quantaOf(entry), size = run.size(quanta);
    // Behind a packet that is not full begins another chunk.
    const bool isWhole = quanta > 1 && quanta == entry.numberOfSamples;
    // The exchange stands first because it has to happen for each entry; behind the && it would be
    // skipped for some, and wasWhole would tell of an older one.
    const bool mayGoOn = !std::exchange(wasWhole, isWhole) && !isWhole;
    while (run.samplesLeft() > 0) {
      const Chunk* last = all.empty() ? nullptr : &all.back();
      const bool goesOn = last && (mayGoOn || run.position > 0) && last->description == entry.descriptionID &&
                          last->offset + last->size == run.offset() && last->size + size <= limit;
      if (!goesOn) {
        all.push_back({entry.firstSampleNum + run.position, 0, entry.descriptionID, run.offset(), 0});
      }
      Chunk& chunk = all.back();
      std::int64_t taken = run.samplesLeft();
      // With a limit of 1048576 and samples of 300000 bytes, a run of 10 is cut into 3, 3, 3 and
      // 1. Samples without data are all taken at once, which also avoids dividing by 0.
      if (taken > quanta && size > 0) {
        // At least one sample, however large.
        taken = std::min(taken, std::max<std::int64_t>(1, (limit - chunk.size) / size) * quanta);
      }
      chunk.sampleCount += taken;
      chunk.size += run.size(taken);
      run.position += taken;
    }
  }
  return chunks_ = std::move(all);
}

// The search finds the first chunk that begins behind the sample, and its index from 0 is that of
// the chunk before it from 1. With chunks from samples 1, 4 and 7, sample 5 finds the third, at
// index 2, and the answer is 2.
std::int64_t Samples::chunkOf(std::int64_t sampleNum) {
  if (sampleNum < 1 || sampleNum > count()) return 0;
  return std::upper_bound(
             chunks().begin(), chunks().end(), sampleNum,
             [](std::int64_t number, const Chunk& chunk) { return number < chunk.firstSample; }) -
         chunks().begin();
}
