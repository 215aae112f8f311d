// Reads the media information atom.
#include <algorithm>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "atoms.h"
#include "handler.h"
#include "host/handle_contents.h"
#include "host/limited.h"
#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media.h"
#include "kinemo/media_data.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "kinemo/stored_movies.h"
#include "shared/url_references.h"
#include "shared/whole_call.h"
#include "storing.h"

namespace {

constexpr OSErr badAtom = -2002;

std::string_view find(std::string_view atoms, OSType type) {
  AtomReader reader(atoms);
  while (const auto atom = reader.takeAtom()) {
    if (atom->type == type) return atom->contents;
  }
  return {};
}

// What is behind the version and flags of an atom; empty when there is no such atom.
AtomReader findFull(std::string_view atoms, OSType type) {
  AtomReader reader(find(atoms, type));
  reader.takeNumber();
  return reader;
}

// The records of an atom that says how many there are, where they lie; those that are missing are left out.
template <typename Record>
std::span<const Record> takeList(AtomReader reader) {
  static_assert(alignof(Record) == 1);
  const std::size_t count = reader.takeNumber();
  return {reinterpret_cast<const Record*>(reader.rest().data()),
          std::min(count, reader.rest().size() / sizeof(Record))};
}
template <typename Record>
std::span<const Record> findList(std::string_view atoms, OSType type) {
  return takeList<Record>(findFull(atoms, type));
}

void readSettings(std::string_view minf, MediaHandler* handler) {
  const std::string_view video = find(minf, 'vmhd'), sound = find(minf, 'smhd');
  AtomReader reader = !video.empty()   ? findFull(minf, 'vmhd')
                      : !sound.empty() ? findFull(minf, 'smhd')
                                       : findFull(find(minf, 'gmhd'), 'gmin');
  if (sound.empty()) {
    const auto graphics = reader.take<GraphicsSettings>();
    handler->graphicsMode = graphics.mode;
    handler->opColor = {graphics.red, graphics.green, graphics.blue};
  }
  if (video.empty()) handler->balance = reader.take<Big<std::int16_t>>();
  AtomBuilder others;
  for (AtomReader atoms(find(minf, 'gmhd')); const auto atom = atoms.takeAtom();) {
    if (atom->type != 'gmin')
      others.atom(atom->type, [&] { others.putBytes(atom->contents.data(), atom->contents.size()); });
  }
  handler->otherSettings = others.bytes();
}

OSErr readProperties(std::string_view minf, KMAtomContainer* properties) {
  const std::string_view stored = find(minf, 'code');
  if (stored.empty()) return noErr;
  OwnedHandle copy;
  const OSErr error = QRMemPtrToHand(stored.data(), copy.out(), static_cast<Size>(stored.size()));
  if (error) return error;
  if (*properties) KMDisposeAtomContainer(*properties);
  *properties = reinterpret_cast<KMAtomContainer>(copy.release());
  return noErr;
}

// --- What samples refer to. Equal descriptions, and references to the movie's own file, become one, so their
// numbers may change.

// Although there is an equal one: a file that was replaced has the same name as the one in its place.
OSErr addAnother(MediaData& data, Handle dataRef, OSType type, std::int16_t* index) {
  const std::int16_t number = data.count();
  OwnedHandle unique;
  OSErr error = QRMemPtrToHand(&number, unique.out(), sizeof number);
  if (!error) error = data.add(unique, type, index);
  return error ? error : data.set(*index, dataRef, type);
}

OSErr readDataRefs(std::string_view minf, MediaData& data, std::vector<std::int16_t>* indices) {
  AtomReader reader = findFull(find(minf, 'dinf'), 'dref');
  reader.takeNumber();
  while (const auto atom = reader.takeAtom()) {
    AtomReader entry(atom->contents);
    const std::uint32_t flags = entry.takeNumber();
    const std::string_view stored = atom->type == 'url ' ? withoutSource(entry.rest()) : entry.rest();
    OwnedHandle dataRef;
    OSErr error = QRMemPtrToHand(stored.data(), dataRef.out(), static_cast<Size>(stored.size()));
    std::int16_t index = 0;
    if (!error) error = data.add(dataRef, atom->type, &index);
    const bool isTaken = std::find(indices->begin(), indices->end(), index) != indices->end();
    if (!error && isTaken && !(flags & dataRefIsSelfReference))
      error = addAnother(data, dataRef, atom->type, &index);
    if (!error) error = data.setAttributes(index, flags & dataRefIsSelfReference);
    if (error) return error;
    indices->push_back(index);
  }
  return noErr;
}

OSErr tellWhoNamedFiles(std::string_view minf, MediaData& data, const std::vector<std::int16_t>& indices) {
  for (const std::int16_t index : indices) {
    OwnedHandle dataRef;
    std::uint32_t attributes = 0;
    OSErr error = data.get(index, dataRef.out(), nullptr, &attributes);
    // In a film that comes from no file, one that says to be its own counts by its name.
    const bool hasName = bytesIn(dataRef).find_first_not_of('\0') != std::string_view::npos;
    const bool isOwnFile = attributes & dataRefIsSelfReference && !hasName;
    if (!error) error = data.setNaming(index, {!isOwnFile, {}, data.marks(index)->all()});
    if (error) return error;
  }
  for (const StoredNewFile& file : findList<StoredNewFile>(find(minf, 'dinf'), 'dnew')) {
    const std::size_t place = file.dataRef - std::size_t{1};
    if (place >= indices.size() || !data.naming(indices[place]).isByFilm) continue;
    FileNaming naming{true, file.identity()};
    if (naming.newFile.number != 0) naming.marks = data.naming(indices[place]).marks;
    if (const OSErr error = data.setNaming(indices[place], naming)) return error;
  }
  return noErr;
}

// The others get new ones.
void readMarks(std::string_view minf, MediaData& data, const std::vector<std::int16_t>& indices) {
  std::map<std::int16_t, std::vector<ClipMark>> marks;
  for (const StoredMark& one : findList<StoredMark>(find(minf, 'dinf'), 'dmrk')) {
    const std::size_t place = one.dataRef - std::size_t{1};
    if (place < indices.size()) marks[indices[place]].push_back(one.mark);
  }
  for (const auto& [index, all] : marks) data.marks(index)->set(all);
}

// Where a damaged movie has lost the names of its data, that mostly lies in the movie's own file.
OSErr referToOwnFile(MediaData& data) {
  const OwnedHandle noName(QRMemNewHandle(0));
  std::int16_t index = 0;
  const OSErr error = noName ? data.add(noName, 'alis', &index) : OSErr{memFullErr};
  return error ? error : data.setAttributes(index, dataRefIsSelfReference);
}

OSErr readDescriptions(std::string_view stbl, KMSampleTable table, const std::vector<std::int16_t>& dataRefs,
                       std::vector<std::int32_t>* indices) {
  AtomReader reader = findFull(stbl, 'stsd');
  reader.takeNumber();
  std::string_view rest = reader.rest();
  while (rest.size() >= sizeof(SampleDescription)) {
    SampleDescription head;
    std::memcpy(&head, rest.data(), sizeof head);
    if (head.size < Size{sizeof head} || static_cast<std::size_t>(head.size) > rest.size()) return badAtom;
    OwnedHandle copy;
    OSErr error = QRMemPtrToHand(rest.data(), copy.out(), head.size);
    if (error) return error;
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{copy});
    const auto place = static_cast<std::size_t>(std::max<std::int16_t>(head.dataRefIndex, 1) - 1);
    if (place < dataRefs.size()) (*description)->dataRefIndex = dataRefs[place];
    std::int32_t index = 0;
    error = KMSampleTableAddSampleDescription(table, description, 0, &index);
    if (error) return error;
    indices->push_back(index);
    rest.remove_prefix(static_cast<std::size_t>(head.size));
  }
  return noErr;
}

// --- The samples, put together from lists that each say one thing of all of them

// A list of values, each for so many samples.
class Values {
 public:
  Values(std::span<const CountedValue> values, std::int32_t afterwards)
      : values_(values), afterwards_(afterwards) {
    skipEmpty();
  }
  std::int32_t value() const { return isDone() ? afterwards_ : std::int32_t{values_[at_].value}; }
  std::uint32_t samplesLeft() const { return isDone() ? UINT32_MAX : values_[at_].count - taken_; }
  void take(std::uint32_t samples) {
    wereTooFew_ |= isDone();
    taken_ += samples;
    skipEmpty();
  }
  // Afterwards: whether there was a value for each sample, and none is left.
  bool haveServedAll() const { return isDone() && !wereTooFew_; }
  bool areNone() const { return values_.empty(); }

 private:
  bool isDone() const { return at_ == values_.size(); }
  void skipEmpty() {
    while (!isDone() && values_[at_].count <= taken_) {
      taken_ = 0;
      ++at_;
    }
  }
  std::span<const CountedValue> values_;
  std::int32_t afterwards_;
  std::size_t at_ = 0;
  std::uint32_t taken_ = 0;
  bool wereTooFew_ = false;
};

// A rising list of sample numbers.
class Numbers {
 public:
  explicit Numbers(std::span<const Big<std::uint32_t>> numbers) : numbers_(numbers) {}
  // Whether the sample is listed, and for how many samples from it on the answer holds.
  bool contain(std::uint32_t sample, std::uint32_t* samples) {
    while (at_ < numbers_.size() && numbers_[at_] < sample) ++at_;
    if (at_ == numbers_.size()) {
      *samples = UINT32_MAX;
      return false;
    }
    const bool isListed = numbers_[at_] == sample;
    *samples = isListed ? 1 : numbers_[at_] - sample;
    return isListed;
  }

 private:
  std::span<const Big<std::uint32_t>> numbers_;
  std::size_t at_ = 0;
};

class SampleReader {
 public:
  SampleReader(std::string_view stbl, Samples& samples, MediaData& data,
               const std::vector<std::int32_t>& descriptions)
      : samples_(samples),
        data_(data),
        descriptions_(descriptions),
        durations_(findList<CountedValue>(stbl, 'stts'), 1),
        displayOffsets_(findList<CountedValue>(stbl, 'ctts'), 0),
        allAreSync_(find(stbl, 'stss').empty()),
        sync_(findList<Big<std::uint32_t>>(stbl, 'stss')),
        partialSync_(findList<Big<std::uint32_t>>(stbl, 'stps')),
        chunkRuns_(findList<ChunkRun>(stbl, 'stsc')),
        offsets_(findList<Big<std::uint32_t>>(stbl, 'stco')),
        longOffsets_(findList<Big<std::int64_t>>(stbl, 'co64')) {
    AtomReader sizes = findFull(stbl, 'stsz');
    commonSize_ = sizes.takeNumber();
    if (commonSize_) {
      sampleCount_ = sizes.takeNumber();
    } else {
      sizes_ = takeList<Big<std::uint32_t>>(sizes);
      sampleCount_ = static_cast<std::uint32_t>(sizes_.size());
    }
  }

  // Nobody has more data than this: a stored movie that says so would fill the memory with runs.
  bool isCredible() const { return std::uint64_t{commonSize_} * sampleCount_ <= std::uint64_t{1} << 48; }

  // Afterwards: whether there are none although the tables speak of some. A film in fragments may begin with times that
  // belong to the first of them.
  bool hasLostAll() const { return next_ == 1 && (sampleCount_ > 0 || chunkCount() > 0); }

  // Afterwards: whether some of them lie nowhere. Those that never have their turn are none: writers may count a few
  // that they never had.
  bool lacksSome() const { return next_ <= sampleCount_ && durations_.samplesLeft() != UINT32_MAX; }
  // Whether each table speaks of all samples, and of no others.
  bool areTablesAlike() const {
    return next_ > sampleCount_ && usedChunks_ == chunkCount() && durations_.haveServedAll() &&
           (displayOffsets_.areNone() || displayOffsets_.haveServedAll());
  }

  // Puts them into the media. After an error some may be there.
  OSErr read() {
    const std::size_t chunks = chunkCount();
    std::size_t run = 0;
    for (std::size_t chunk = 0; chunk < chunks && next_ <= sampleCount_ && !error_; ++chunk) {
      while (run + 1 < chunkRuns_.size() && chunkRuns_[run + 1].firstChunk <= chunk + 1) ++run;
      const std::int64_t offset =
          longOffsets_.empty() ? std::int64_t{offsets_[chunk]} : std::int64_t{longOffsets_[chunk]};
      if (run < chunkRuns_.size()) readChunk(offset, chunkRuns_[run]);
      ++usedChunks_;
    }
    return error_ ? error_ : samples_.add(runs_, nullptr);
  }

 private:
  std::size_t chunkCount() const { return longOffsets_.empty() ? offsets_.size() : longOffsets_.size(); }

  void readChunk(std::int64_t offset, const ChunkRun& chunk) {
    std::uint32_t left = std::min<std::uint32_t>(chunk.samplesPerChunk, sampleCount_ - next_ + 1);
    const std::size_t place = chunk.description - std::size_t{1};
    const std::int32_t description = place < descriptions_.size() ? descriptions_[place] : 0;
    if (description != std::exchange(lastDescription_, description)) {
      packet_ = commonSize_ == sizeAsDescribed ? samples_.packetOf(description) : std::nullopt;
      marks_ = data_.marks(samples_.dataRefOf(description));
    }
    const std::int64_t start = offset;
    const bool isInPackets = packet_ && packet_->sizeOf(left) <= UINT32_MAX;
    while (left > 0) {
      std::uint32_t syncRun = UINT32_MAX, partialRun = 0;
      const bool isSync = allAreSync_ || sync_.contain(next_, &syncRun);
      const bool isPartial = partialSync_.contain(next_, &partialRun);
      const std::uint32_t size = commonSize_ ? commonSize_ : std::uint32_t{sizes_[next_ - 1]};
      const std::uint32_t sizeRun = commonSize_ ? std::max(UINT32_MAX / commonSize_, 1u) : 1;
      const std::uint32_t count = std::min(
          {left, syncRun, partialRun, sizeRun, durations_.samplesLeft(), displayOffsets_.samplesLeft()});
      const auto bytes = isInPackets ? static_cast<std::uint32_t>(packet_->sizeOf(count)) : count * size;
      // In its place, because copying what was only just put together takes longer than all else here.
      KMSampleTableEntry& run = runs_.emplace_back();
      run.descriptionID = description;
      run.dataOffset = offset;
      run.dataSize = bytes;
      run.decodeDuration = std::max(durations_.value(), 1);
      run.displayOffset = displayOffsets_.value();
      run.numberOfSamples = count;
      run.sampleFlags = (isSync ? 0u : std::uint32_t{sampleIsNotSync}) |
                        (isPartial ? std::uint32_t{sampleIsPartialSync} : 0u);
      joinLastRun();
      durations_.take(count);
      displayOffsets_.take(count);
      offset = limitedSum(offset, bytes);
      next_ += count;
      left -= count;
    }
    if (marks_) marks_->add(start, offset);
  }

  static bool haveEqualSizes(const KMSampleTableEntry& a, const KMSampleTableEntry& b) {
    return std::uint64_t{a.dataSize} * b.numberOfSamples == std::uint64_t{b.dataSize} * a.numberOfSamples;
  }
  // Of samples that can only be taken together, the first one may have all bytes.
  bool isRestOfPacket(const KMSampleTableEntry& run) const {
    return run.dataSize == 0 && samples_.holdSound();
  }

  // A run that goes on with what the one before it is becomes part of that.
  void joinLastRun() {
    if (runs_.size() < 2) return;
    const KMSampleTableEntry& run = runs_.back();
    KMSampleTableEntry& last = runs_.end()[-2];
    const bool isAlike = last.descriptionID == run.descriptionID &&
                         last.decodeDuration == run.decodeDuration &&
                         last.displayOffset == run.displayOffset && last.sampleFlags == run.sampleFlags &&
                         (isRestOfPacket(run) || haveEqualSizes(last, run)) &&
                         (!packet_ || last.numberOfSamples % packet_->samples == 0);
    if (isAlike && limitedSum(last.dataOffset, last.dataSize) == run.dataOffset &&
        last.dataSize <= UINT32_MAX - run.dataSize &&
        last.numberOfSamples <= UINT32_MAX - run.numberOfSamples) {
      last.dataSize += run.dataSize;
      last.numberOfSamples += run.numberOfSamples;
      runs_.pop_back();
      return;
    }
    // The runs of a long movie need not all be there twice.
    constexpr std::size_t atOnce = 512;
    if (runs_.size() <= atOnce) return;
    if (!error_) error_ = samples_.add(std::span(runs_).first(atOnce), nullptr);
    runs_.erase(runs_.begin(), runs_.begin() + atOnce);
  }

  Samples& samples_;
  MediaData& data_;
  ClipMarks* marks_ = nullptr;  // of the data that the last description uses
  const std::vector<std::int32_t>& descriptions_;
  std::int32_t lastDescription_ = 0;
  std::optional<Packet> packet_;  // of the last description, where the sizes follow from it
  Values durations_, displayOffsets_;
  bool allAreSync_;
  Numbers sync_, partialSync_;
  std::span<const ChunkRun> chunkRuns_;
  std::span<const Big<std::uint32_t>> offsets_;
  std::span<const Big<std::int64_t>> longOffsets_;  // these count where there are any
  std::uint32_t commonSize_ = 0, sampleCount_ = 0;
  std::span<const Big<std::uint32_t>> sizes_;
  std::uint32_t next_ = 1;
  std::size_t usedChunks_ = 0;
  std::vector<KMSampleTableEntry> runs_;  // that are not in the media yet
  OSErr error_ = noErr;
};

// Whether there is something behind the last whole atom. Some writers end with zeros.
bool isCutOff(std::string_view atoms) {
  AtomReader reader(atoms);
  while (reader.takeAtom()) continue;
  return reader.rest().find_first_not_of('\0') != std::string_view::npos;
}

// Lets a table of chunks name the descriptions by the numbers that they have got.
void renumber(std::string& chunkRuns, const std::vector<std::int32_t>& descriptions) {
  constexpr std::size_t headSize = 8;
  for (std::size_t at = headSize; at + sizeof(ChunkRun) <= chunkRuns.size(); at += sizeof(ChunkRun)) {
    ChunkRun& run = reinterpret_cast<ChunkRun&>(chunkRuns[at]);
    const std::size_t place = run.description - std::size_t{1};
    if (place < descriptions.size()) run.description = static_cast<std::uint32_t>(descriptions[place]);
  }
}

// All but the descriptions, whose numbers may have changed.
std::string tablesIn(std::string_view stbl, const std::vector<std::int32_t>& descriptions) {
  AtomBuilder tables;
  AtomReader atoms(stbl);
  while (const auto atom = atoms.takeAtom()) {
    if (atom->type == 'stsd') continue;
    std::string contents(atom->contents);
    if (atom->type == 'stsc') renumber(contents, descriptions);
    tables.atom(atom->type, [&] { tables.putBytes(contents.data(), contents.size()); });
  }
  tables.putBytes(atoms.rest().data(), atoms.rest().size());
  return tables.bytes();
}

// Those that the tables of the samples do not replace when they are stored.
std::string otherAtomsIn(std::string_view stbl) {
  constexpr OSType known[] = {'stsd', 'stts', 'ctts', 'cslg', 'stss', 'stps', 'stsz', 'stsc', 'stco', 'co64'};
  AtomBuilder others;
  for (AtomReader atoms(stbl); const auto atom = atoms.takeAtom();) {
    if (std::ranges::find(known, atom->type) == std::end(known))
      others.atom(atom->type, [&] { others.putBytes(atom->contents.data(), atom->contents.size()); });
  }
  return others.bytes();
}

OSErr readSamples(std::string_view minf, MediaHandler* handler, const std::vector<std::int16_t>& dataRefs) {
  const std::string_view stbl = find(minf, 'stbl');
  Samples& samples = handler->samples();
  std::vector<std::int32_t> descriptions;
  OSErr error = readDescriptions(stbl, samples.table(), dataRefs, &descriptions);
  if (error) return error;
  SampleReader reader(stbl, samples, handler->data(), descriptions);
  error = reader.isCredible() ? reader.read() : badAtom;
  // A media that looks empty would be saved so, and nobody can decode samples without a description.
  const bool isLost = samples.count() > 0
                          ? descriptions.empty()
                          : stbl.empty() || reader.hasLostAll() || isCutOff(minf) || isCutOff(stbl);
  if (!error && isLost) error = badAtom;
  if (!error && !find(stbl, 'cslg').empty()) {
    const std::int32_t displayEnd = findFull(stbl, 'cslg').take<DisplayRange>().displayEnd;
    // The largest number stands for all that are too large for the atom.
    if (displayEnd != INT32_MAX) samples.setDisplayEnd(displayEnd);
  }
  if (!error && !(reader.areTablesAlike() && !isCutOff(stbl)))
    samples.keepTables(tablesIn(stbl, descriptions), reader.lacksSome());
  if (!error) samples.keepOtherAtoms(otherAtomsIn(stbl));
  return error;
}

// Lets the state's buffer hold the whole atom at its offset.
OSErr load(PublicMovieReadState* state, std::uint32_t* size) {
  *size = sizeof(AtomHead);
  for (int part = 0; part < 2; ++part) {  // first the head, which has the size
    if (*size > state->dataEnd || state->offset > state->dataEnd - *size) {
      if (const OSErr error = state->fillProc(state, *size)) return error;
    }
    AtomHead head;
    std::memcpy(&head, *state->buffer + state->offset, sizeof head);
    *size = head.size;
    if (*size < sizeof head) return badAtom;
  }
  return noErr;
}

OSErr getMediaInfo(MediaHandler* handler, PublicMovieReadState* state, Media media) {
  std::uint32_t size = 0;
  OSErr error = load(state, &size);
  if (error) return error;
  handler->samples().setTimeScale(GetMediaTimeScale(media));
  const HandleLock lock(state->buffer);
  const std::string_view minf{*state->buffer + state->offset + sizeof(AtomHead), size - sizeof(AtomHead)};
  readSettings(minf, handler);
  std::vector<std::int16_t> dataRefs;
  error = readProperties(minf, &handler->properties);
  if (!error) error = readDataRefs(minf, handler->data(), &dataRefs);
  if (!error) error = readSamples(minf, handler, dataRefs);
  if (!error) readMarks(minf, handler->data(), dataRefs);
  if (!error) error = tellWhoNamedFiles(minf, handler->data(), dataRefs);
  if (!error && dataRefs.empty() && handler->samples().count() > 0) error = referToOwnFile(handler->data());
  if (error) return error;
  state->offset += size;
  handler->store->samplesChanged();
  return noErr;
}

}  // namespace

constinit const ComponentOperation readMediaInfo = {MediaGetMediaInfoAtomSelector,
                                                    receiveWhole<getMediaInfo>};
