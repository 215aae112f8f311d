// Writes the media information atom.
#include <algorithm>
#include <utility>

#include "atoms.h"
#include "data_refs.h"
#include "handler.h"
#include "host/aliases.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/media_data.h"
#include "kinemo/media_samples.h"
#include "kinemo/stored_movies.h"
#include "shared/url_references.h"
#include "shared/whole_call.h"
#include "storing.h"

namespace {

// The type of the media decides which header atom it gets. What is neither video nor sound gets a
// general one, which has the graphics settings and the balance together.
void putSettings(AtomBuilder& out, const MediaHandler& handler) {
  const GraphicsSettings graphics{static_cast<std::uint16_t>(handler.graphicsMode), handler.opColor.red,
                                  handler.opColor.green, handler.opColor.blue};
  const auto putBalance = [&] {
    out.put(Big<std::int16_t>(handler.balance));
    // The balance is followed by 16 reserved bits, in the sound header and in the general one
    // alike.
    out.put(Big<std::uint16_t>(0));
  };
  if (handler.kind->type == 'vide') {
    out.fullAtom('vmhd', 1, [&] { out.put(graphics); });
  } else if (handler.kind->type == 'soun') {
    out.fullAtom('smhd', 0, putBalance);
  } else {
    out.atom('gmhd', [&] {
      out.fullAtom('gmin', 0, [&] {
        out.put(graphics);
        putBalance();
      });
      out.putBytes(handler.otherSettings.data(), handler.otherSettings.size());
    });
  }
}

// The container is stored just as it lies in its handle. Without one there is no atom at all.
void putProperties(AtomBuilder& out, KMAtomContainer properties) {
  if (!properties) return;
  const auto data = reinterpret_cast<Handle>(properties);
  out.atom('code', [&] { out.putBytes(*data, static_cast<std::size_t>(QRMemGetHandleSize(data))); });
}

// Lets an alias find its file by the way from the movie's folder too, so that both can move together. Once the file is open,
// the way that the alias still has may begin in another folder: there, another clip can have its name.
void addWayFrom(const FSRef& movie, Handle alias, bool isOpen) {
  // Nothing is reported from here: an alias that leads to no file is stored as it was.
  FSRef file;
  if (FSResolveAlias(isOpen ? nullptr : &movie, alias, &file, nullptr) == noErr)
    FSUpdateAlias(&movie, &file, alias, nullptr);
}

// findReference fills all of this. A refused reference brings only its handle and type, so it
// keeps the defaults and counts as lying in another file.
struct StoredReference {
  OwnedHandle dataRef;
  OSType type = 0;
  std::uint32_t attributes = 0;
  bool isOwnFile = false;  // its data lies in the movie's own file
};

// `movie` is where the movie is being written: data that lies there lies in its own file.
OSErr findReference(MediaData& data, std::int16_t index, const PublicMovieWriteState& movie,
                    StoredReference* found) {
  constexpr OSType usual = 'alis';
  // A reference into the result, so what is assigned to `type` further down is what gets stored.
  OSType& type = found->type;
  OSErr error = data.getCurrent(index, found->dataRef.out(), &type, &found->attributes);
  if (error) return error;
  // A first answer only. The cases below can overturn it, depending on where the movie goes.
  found->isOwnFile = found->attributes & dataRefIsSelfReference;
  // The copied data will lie in the movie's own file, whatever kind of reference it has now.
  if (data.isStoredAsCopy(index)) {
    found->isOwnFile = true;
    type = usual;
  } else if (type != 'hndl' && !data.isStoredByName(index) && data.needsCopy(index)) {
    return fnfErr;  // its name leads to something else
  } else if (movie.dataRef) {
    // A movie reference without a type counts as an alias.
    const OSType moviesType = movie.dataRefType ? movie.dataRefType : usual;
    error = data.isSame(index, movie.dataRef, moviesType, &found->isOwnFile);
    if (error) return error;
  } else if (type == usual || type == 'url ') {
    // Nobody knows into which file this goes. What has a name is found by it.
    const std::string_view name = bytesIn(found->dataRef);
    // This can only take the mark away. A reference that was marked as the movie's own but has a
    // byte other than zero is stored as one to another file.
    found->isOwnFile = found->isOwnFile && name.find_first_not_of('\0') == name.npos;
  }
  // This comes last: it gets pointers to the reference and its type, and the decisions above rest
  // on both as they were before.
  if (data.isStoredByName(index)) data.bind(index, &found->dataRef, &type);
  return noErr;
}

// The reference itself is left out only where the data is the movie's own and the place of the
// movie is known. In other cases its bytes follow the flags.
void putReference(AtomBuilder& out, const StoredReference& one, const PublicMovieWriteState& movie) {
  out.fullAtom(one.type, one.isOwnFile ? std::uint32_t{dataRefIsSelfReference} : 0u, [&] {
    // Whoever opens that file knows where it is, and may have moved it.
    if (movie.dataRef && one.isOwnFile) return;
    std::string_view stored = bytesIn(one.dataRef);
    if (one.type == 'url ') stored = withoutSource(stored);
    out.putBytes(stored.data(), stored.size());
  });
}

// The marks come out clip by clip, in the order of `clips`, each with the index of its data
// reference.
std::vector<StoredMark> marksOf(MediaData& data, const std::vector<std::int16_t>& clips) {
  std::vector<StoredMark> marks;
  // All clips are handed over together, before the marks of any of them are read.
  if (!clips.empty()) data.markPlayed(clips);
  for (const std::int16_t index : clips) {
    // Called for its effect alone, so it has to come before marks() is asked.
    data.isOther(index);  // which looks at what is new
    // Five marks A, B, C, D, E go out as E, A, B, C, D.
    std::vector<ClipMark> all = data.marks(index)->all();
    // Some readers take only the first four, which must tell of the clip's end too.
    if (!all.empty()) std::rotate(all.begin(), all.end() - 1, all.end());
    for (const ClipMark& mark : all) {
      if (mark.all != 0) marks.push_back({index, mark});
    }
  }
  return marks;
}

// The functions that fill the atoms return nothing, so a failure is left in `error` and each level
// looks at it. The builder then has an incomplete atom, and its bytes must not be used.
OSErr putDataRefs(AtomBuilder& out, MediaData& data, const PublicMovieWriteState& movie) {
  OSErr error = noErr;
  OSType firstType = 0;
  std::vector<std::int16_t> clips;
  std::vector<StoredNewFile> newFiles;
  // Without any reference the type stays 0, and the handler atom is written all the same.
  dropError("no type without a reference", data.get(1, nullptr, &firstType, nullptr));
  FSRef file;
  // `file` has a meaning only where this is true, and each use below asks for it first.
  const bool isInFile = findFile(movie.dataRef, movie.dataRefType, &file);
  out.fullAtom('hdlr', 0, [&] {
    out.put(StoredDescription{'dhlr', firstType, 0, 0, 0});
    out.put(std::uint8_t{0});
  });
  out.atom('dinf', [&] {
    out.fullAtom('dref', 0, [&] {
      // The count goes out before the entries, so each pass of the loop has to add exactly one
      // entry or set an error.
      out.putNumber(static_cast<std::uint32_t>(data.count()));
      for (const std::int16_t i : upTo(data.count())) {
        StoredReference one;
        // Such a reference goes out as findRefused gives it. It passes none of the checks below
        // and gets neither marks nor an entry among the new files.
        if (isInFile && data.findRefused(i, file, &one.dataRef, &one.type)) {
          putReference(out, one, movie);
          continue;
        }
        error = findReference(data, i, movie, &one);
        // This leaves only the inner function. The check behind the 'dref' atom stops the outer
        // one.
        if (error) return;
        // What lies in the place of a missing file is another one.
        const bool isFound = !(one.attributes & dataRefWasNotResolved);
        if (isInFile && !one.isOwnFile && one.type == 'alis' && isFound)
          addWayFrom(file, one.dataRef, data.isOpen(i));
        // Nobody else can write another clip into the film's own file, and it still be the film.
        if (!one.isOwnFile && one.type != 'hndl') clips.push_back(i);
        const std::optional<FileIdentity> newFile = one.isOwnFile ? std::nullopt : data.newFile(i);
        if (newFile) {
          newFiles.push_back(
              {static_cast<std::uint16_t>(i), newFile->number, newFile->seconds, newFile->nanoseconds});
        }
        // Memory that is stored by name, or whose data goes into the movie's own file, needs no
        // such request.
        if (one.type == 'hndl' && !one.isOwnFile && !data.isStoredByName(i)) data.keepInMemory(i);
        putReference(out, one, movie);
      }
    });
    if (error) return;
    // The marks can be collected only now, when the loop has found all clips. An empty list gets
    // no atom.
    if (const std::vector<StoredMark> marks = marksOf(data, clips); !marks.empty())
      out.listAtom('dmrk', marks);
    if (!newFiles.empty()) out.listAtom('dnew', newFiles);
  });
  return error;
}

// Only the first description is looked at. If it can't be had, the answer is no, and the number of
// descriptions stays as it is.
bool describesTexts(KMSampleTable table) {
  SampleDescriptionHandle description = nullptr;
  if (KMSampleTableCopySampleDescription(table, 1, nullptr, &description) != noErr) return false;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  return (*description)->format == 'text' || (*description)->format == 'tx3g';
}

// The count starts at 0, so when the table doesn't answer, its error is returned before an atom
// has begun. A table that is really empty gives noErr and no atom.
OSErr putDescriptions(AtomBuilder& out, KMSampleTable table) {
  std::uint32_t count = 0;
  OSErr error = KMSampleTableGetProperty(table, 'kmst', 'dsc#', sizeof count, &count, nullptr);
  if (count == 0) return error;  // other programs refuse the whole film for an empty list
  // Many programs read no text of a track with two descriptions, or four, but all texts of one with three. So the last
  // one is there twice.
  const std::uint32_t stored = count % 2 == 0 && describesTexts(table) ? count + 1 : count;
  out.fullAtom('stsd', 0, [&] {
    out.putNumber(stored);
    for (std::uint32_t i = 1; !error && i <= stored; ++i) {
      SampleDescriptionHandle description = nullptr;
      // With two descriptions stored as 3, the passes copy number 1, number 2 and number 2 again.
      error = KMSampleTableCopySampleDescription(table, static_cast<std::int32_t>(std::min(i, count)),
                                                 nullptr, &description);
      const OwnedHandle owned(reinterpret_cast<Handle>(description));
      if (!error) out.putBytes(*description, static_cast<std::size_t>(QRMemGetHandleSize(owned)));
    }
  });
  return error;
}

// Adds samples to a list in which equal neighbours count as one.
void append(std::vector<CountedValue>& values, std::uint32_t count, std::int64_t value) {
  // The value has to fit into 32 bits already; putTimes refuses others before it calls this.
  const auto stored = static_cast<std::int32_t>(value);
  // The sum could wrap around, so the room left is compared instead. With 4,000,000,000 samples in
  // the last entry, 500,000,000 more of the same value start a new one.
  if (!values.empty() && values.back().value == stored && values.back().count <= UINT32_MAX - count) {
    values.back().count = values.back().count + count;
  } else {
    values.push_back({count, stored});
  }
}

OSErr putTimes(AtomBuilder& out, Samples& samples) {
  std::vector<CountedValue> durations, offsets;
  // Both start at 0, so the least offset is never above 0 and the greatest never below. Offsets of
  // 2 and 5 give 0 and 5, offsets of -1 and 2 give -1 and 2.
  std::int64_t leastOffset = 0, greatestOffset = 0;
  for (const KMSampleTableEntry& entry : samples.entries()) {
    // Stored durations and offsets have 32 bits.
    if (entry.decodeDuration > INT32_MAX ||
        entry.displayOffset != static_cast<std::int32_t>(entry.displayOffset)) {
      // Nothing has been put into the builder yet, since the lists are written only after the
      // loop.
      return paramErr;
    }
    append(durations, entry.numberOfSamples, entry.decodeDuration);
    // Durations and offsets are counted apart, so a run in one list may span several in the other.
    if (samples.haveDisplayOffsets()) append(offsets, entry.numberOfSamples, entry.displayOffset);
    leastOffset = std::min<std::int64_t>(leastOffset, entry.displayOffset);
    greatestOffset = std::max<std::int64_t>(greatestOffset, entry.displayOffset);
  }
  out.listAtom('stts', durations);
  if (samples.haveDisplayOffsets()) out.listAtom('ctts', offsets);
  if (samples.haveDisplayOffsets() || samples.displayEnd() != samples.decodeDuration()) {
    // The smallest offset, -2147483648, would turn into 2147483648, one more than the field holds,
    // and is stored as 2147483647.
    const auto limited = [](std::int64_t time) {
      return static_cast<std::int32_t>(std::clamp<std::int64_t>(time, INT32_MIN, INT32_MAX));
    };
    out.fullAtom('cslg', 0, [&] {
      out.put(DisplayRange{limited(-leastOffset), limited(leastOffset), limited(greatestOffset),
                           limited(samples.displayStart()), limited(samples.displayEnd())});
    });
  }
  return noErr;
}

// A few bytes of a stored film can stand for billions of samples. Nobody has so many that differ.
constexpr std::int64_t mostListed = 1 << 24;

// The numbers of the samples that have a flag, or lack it.
std::vector<Big<std::uint32_t>> numbersOf(const Samples& samples, std::uint32_t flag, bool isSet) {
  // Runs are written out sample by sample: one of 3 samples that begins at 5 gives 5, 6 and 7. The
  // caller has to compare the count with mostListed first.
  std::vector<Big<std::uint32_t>> numbers;
  for (const KMSampleTableEntry& entry : samples.entries()) {
    if (((entry.sampleFlags & flag) != 0) != isSet) continue;
    for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) {
      numbers.push_back(static_cast<std::uint32_t>(entry.firstSampleNum) + i);
    }
  }
  return numbers;
}

// Compares the bytes of each run with what its description says for that many samples. One run
// that differs, or whose description gives no packet, is enough for a no.
bool areAsDescribed(const Samples& samples) {
  std::int32_t description = 0;
  std::optional<Packet> packet;
  return std::ranges::all_of(samples.entries(), [&](const KMSampleTableEntry& run) {
    // The packet is looked up only when the description changes, and serves for the runs that
    // follow.
    if (run.descriptionID != std::exchange(description, run.descriptionID)) {
      packet = samples.packetOf(description);
    }
    return packet && packet->sizeOf(run.numberOfSamples) == run.dataSize;
  });
}

// What stands for the sizes of all samples; 0 where each has to be listed.
std::uint32_t commonSizeOf(const Samples& samples) {
  Run first;
  // This also covers a media without samples.
  if (samples.find(1, &first)) return 0;
  const std::uint32_t size = evenSize(first.entry);
  const bool areAlike = std::ranges::all_of(
      samples.entries(), [&](const auto& entry) { return isEven(entry) && evenSize(entry) == size; });
  // Samples that all have 0 bytes give 0 as well, which means a list, as 0 can't stand for a
  // common size.
  if (areAlike && size != sizeAsDescribed) return size;
  // sizeAsDescribed can also be the true size of samples. Without sound it is returned as such; in
  // sound it is returned only if all runs agree with their descriptions.
  if (!samples.holdSound()) return areAlike ? size : 0;
  return areAsDescribed(samples) ? sizeAsDescribed : 0;
}

// A common size costs the same for any number of samples. Only a list has a limit, and that is
// checked before the atom begins.
OSErr putSizes(AtomBuilder& out, const Samples& samples) {
  const std::uint32_t common = commonSizeOf(samples);
  if (common == 0 && samples.count() > mostListed) return memFullErr;
  out.fullAtom('stsz', 0, [&] {
    out.putNumber(common);
    out.putNumber(static_cast<std::uint32_t>(samples.count()));
    if (common != 0) return;
    out.makeRoom(static_cast<std::size_t>(samples.count()) * sizeof(std::uint32_t));
    for (const KMSampleTableEntry& entry : samples.entries()) {
      if (isEven(entry)) {
        for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) out.putNumber(evenSize(entry));
        continue;
      }
      // Of samples that can only be taken together, the first one has all bytes.
      const std::int64_t quanta = samples.quantaOf(entry);
      for (Run run{entry, 0}; run.samplesLeft() > 0; ++run.position) {
        out.putNumber(run.position % quanta == 0 ? static_cast<std::uint32_t>(run.size(quanta)) : 0);
      }
    }
  });
  return noErr;
}

// Two lists from one pass: the place of each chunk, and runs of chunks that have equally many
// samples and the same description.
void putChunks(AtomBuilder& out, Samples& samples, const MediaData& data) {
  const std::vector<Chunk>& chunks = samples.chunks();
  std::vector<ChunkRun> runs;
  std::vector<Big<std::int64_t>> offsets;
  bool isFar = false;
  std::int32_t lastDescription = 0;
  std::int16_t dataRef = 1;
  for (const Chunk& chunk : chunks) {
    // Chunks of one description share a data reference, so it is looked up again only when the
    // description changes.
    if (chunk.description != lastDescription) dataRef = samples.dataRefOf(chunk.description);
    lastDescription = chunk.description;
    const auto count = static_cast<std::uint32_t>(chunk.sampleCount);
    const auto description = static_cast<std::uint32_t>(chunk.description);
    offsets.push_back(data.storedPlace(dataRef, chunk.offset));
    // A single place beyond 4294967295 makes the whole list one of 64 bits.
    isFar |= offsets.back() > UINT32_MAX;
    if (runs.empty() || runs.back().samplesPerChunk != count || runs.back().description != description) {
      // The place has been added already, so its count is this chunk's number, from 1 on. Chunks
      // of 10, 10 and 4 samples with one description give runs that start at 1 and at 3.
      runs.push_back({static_cast<std::uint32_t>(offsets.size()), count, description});
    }
  }
  out.listAtom('stsc', runs);
  if (isFar) {
    out.listAtom('co64', offsets);
  } else {
    out.listAtom('stco', std::vector<Big<std::uint32_t>>(offsets.begin(), offsets.end()));
  }
}

// One copied reference is enough, for the sample tables serve all references of the media
// together.
bool isStoredAsCopy(const MediaData& data) {
  for (const std::int16_t i : upTo(data.count())) {
    if (data.isStoredAsCopy(i)) return true;
  }
  return false;
}

OSErr putSamples(AtomBuilder& out, Samples& samples, const MediaData& data) {
  OSErr error = noErr;
  out.atom('stbl', [&] {
    error = putDescriptions(out, samples.table());
    const std::string& stored = samples.storedTables();
    // Tables that are kept as stored replace all that would be built below. Once data is copied
    // its chunks lie elsewhere, so the tables have to be made anew.
    if (!stored.empty() && !isStoredAsCopy(data)) return out.putBytes(stored.data(), stored.size());
    if (!error) error = putTimes(out, samples);
    if (error) return;
    const std::int64_t syncCount = samples.syncSampleCount(), partialCount = samples.partialSyncSampleCount();
    // A film without a list of sync samples counts as having only such, so the list is left out
    // just then. If none is one, an empty list says so.
    const bool listsSync = syncCount != samples.count();
    // This is checked before numbersOf spends memory on each sample.
    if ((listsSync && syncCount > mostListed) || partialCount > mostListed) {
      error = memFullErr;
      return;
    }
    if (listsSync) out.listAtom('stss', numbersOf(samples, sampleIsNotSync, false));
    if (partialCount > 0) out.listAtom('stps', numbersOf(samples, sampleIsPartialSync, true));
    error = putSizes(out, samples);
    if (error) return;
    putChunks(out, samples, data);
    const std::string& others = samples.otherAtoms();
    if (!isStoredAsCopy(data)) out.putBytes(others.data(), others.size());
  });
  return error;
}

// The atom is built completely in memory of its own, so its size is known when room is asked for,
// and a failure on the way leaves the client's buffer and offset alone.
OSErr putMediaInfo(MediaHandler* handler, PublicMovieWriteState* state) {
  AtomBuilder out;
  OSErr error = noErr;
  out.atom('minf', [&] {
    putSettings(out, *handler);
    putProperties(out, handler->properties);
    error = putDataRefs(out, handler->data(), *state);
    if (!error) error = putSamples(out, handler->samples(), handler->data());
  });
  const auto size = static_cast<std::uint32_t>(out.bytes().size());
  if (!error) error = state->needRoom(state, size);
  if (error) return error;
  // The handle is followed only after needRoom, which may have moved its block to make it larger.
  std::memcpy(*state->buffer + state->offset, out.bytes().data(), size);
  // Whatever is written next begins behind this atom.
  state->offset += size;
  return noErr;
}

}  // namespace

constinit const ComponentOperation writeMediaInfo = {MediaPutMediaInfoAtomSelector,
                                                     receiveWhole<putMediaInfo>};
