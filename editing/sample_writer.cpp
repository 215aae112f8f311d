/*
 * Carries samples from one media to another, table by table, and either shares the source's data
 * references or appends the bytes to the destination. A table from getSamples goes through
 * chooseDataRef, then with data through copyData, and at last through addTable. That order
 * matters: copyData takes the destination's reference from the description, and addTable passes on
 * the offsets that copyData has put into the table. What was copied is remembered from call to
 * call, so that data that comes again can be pointed to. With a place to count from, the same
 * paths write nothing and only work out offsets.
 */
#include "editing/sample_writer.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "editing/parameter_sets.h"
#include "editing/progress.h"
#include "editing/sample_times.h"
#include "editing/shared_data_refs.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "movie/media.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "moviefile/held_files.h"

namespace {

constexpr Size largestBuffer = 0x20000, smallestBuffer = 0x800;
// A short clip that goes on under a long song lies beside it again and again: players read a film that arrives from its
// beginning to its end. But a small film must not become a large one.
constexpr std::int64_t mostRepeats = 64, mostRepeated = 64 << 20;

// 1000 new bytes leave room for 64000 repeated ones; from 1 MiB of new data on, the room stays at
// 64 MiB. The inner limit comes before the multiplication, which therefore cannot overflow.
std::int64_t roomForRepeats(std::int64_t newBytes) {
  return std::min(std::min(newBytes, mostRepeated) * mostRepeats, mostRepeated);
}

// What the flags of added tables mean is the media handler's own affair: the data is new, and more follows.
enum : std::int16_t { firstTable = 0x1800, laterTable = 0x5000 };

}  // namespace

// Has to run before the first copyData and addTable: until then setsForFrames answers nothing and
// sharedDescription gives back what it gets.
void SampleWriter::tellEncoders() {
  if (hasOneEncoder(from_)) return;
  shared_ = findSharedData(from_);
  hasSeveralEncoders_ = shared_->areWholeSamples;  // else each frame could be as long as all together
  hasSeveralOrders_ = !hasOneOrder(from_);
  // Decided once for the whole source: with 1000 distinct bytes and 70000 repeated ones the room
  // of 64000 is exceeded, and copyFrames then writes each frame once.
  sharesFrames_ = shared_->repeated > roomForRepeats(shared_->distinct);
}

std::string SampleWriter::setsForFrames(ImageDescriptionHandle description) const {
  if (!hasSeveralEncoders_ || framesHaveSets(description)) return "";
  const std::string sets = parameterSetsOf(description);
  return hasSeveralOrders_ ? withoutOrder(sets) : sets;
}

// The media hands out tables by time, so the number is turned into a decode time first. Because
// the entries are limited too, the table can hold fewer samples than asked for. An empty one
// counts as an error, so that success means at least one sample.
OSErr SampleWriter::getSamples(std::int32_t first, std::int32_t most, Handle description, TimeValue64* time,
                               KMSampleTable* table) const {
  constexpr std::int32_t mostEntries = 1024;  // a larger table would not stay in the processor's cache
  const ComponentInstance from = (*from_)->handler;
  std::int32_t index = 0;
  auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime(from, first, time, nullptr));
  if (error == noErr)
    error = static_cast<OSErr>(MediaCopyMutableSampleTable(from, time, nullptr, description, &index, most,
                                                           nullptr, mostEntries, table));
  return error == noErr && KMSampleTableGetNumberOfSamples(*table) < 1 ? OSErr{noSuchSample} : error;
}

// Lets the description say where the samples' data is in the destination.
OSErr SampleWriter::chooseDataRef(SampleDescriptionHandle description) {
  if (mode_ == withData) {
    (*description)->dataRefIndex = std::max<std::int16_t>((*to_)->defaultDataRefIndex, 1);
    return noErr;
  }
  const std::int16_t index = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  std::int16_t& there = dataRefs_[index];
  // A new entry of the map is 0, and indexes are at least 1 here, so 0 means that this reference
  // has not been shared yet. Later descriptions with the same index reuse the answer.
  if (there == 0) {
    if (const OSErr error = shareDataRef((*from_)->handler, index, (*to_)->handler, &there)) return error;
  }
  (*description)->dataRefIndex = there;
  return noErr;
}

// Looks at the last copy that begins before the end of these bytes. If 100 to 200 was copied, 150
// to 250 is there in part and gives true, while 120 to 180 is there as a whole and gives false.
bool SampleWriter::hasPartOf(std::int16_t fromIndex, std::int64_t offset, std::int64_t size) const {
  const auto behind = copies_.lower_bound({fromIndex, offset + size});
  if (behind == copies_.begin()) return false;
  const auto& [place, last] = *std::prev(behind);
  const std::int64_t end = place.second + last.size;
  return place.first == fromIndex && end > offset && (place.second > offset || end < offset + size);
}

// Without a place the bytes are really copied; with one, they only take up room there, and the
// next ones come behind them.
OSErr SampleWriter::writeBytes(ComponentInstance from, ComponentInstance to, std::int64_t offset,
                               std::int64_t size, std::int64_t* newOffset) {
  if (!place_) return copyBytes(from, to, offset, size, newOffset);
  *newOffset = *place_;
  *place_ += size;
  return noErr;
}

OSErr SampleWriter::putBytes(std::int16_t fromIndex, ComponentInstance from, ComponentInstance to,
                             std::int64_t offset, std::uint32_t size, std::int64_t* newOffset) {
  // A stretch in which samples overlap is written as a whole when the first of them comes, and its
  // place stays negative until then. All others only add their distance from its start.
  if (DataStretch* const overlap = shared_ ? shared_->overlapAt(fromIndex, offset, size) : nullptr) {
    const bool isThere = overlap->place >= 0;
    const OSErr error =
        isThere ? OSErr{noErr}
                : writeBytes(from, to, overlap->start, overlap->end - overlap->start, &overlap->place);
    *newOffset = overlap->place + (offset - overlap->start);
    return error;
  }
  // The nearest copy that begins at or before these bytes. If 500 bytes from 1000 on lie at 200 in
  // the destination, 300 bytes from 1100 on have 100 skipped, fit within the 500, and are found at
  // 300.
  const auto behind = copies_.upper_bound({fromIndex, offset});
  const auto before = behind == copies_.begin() ? copies_.end() : std::prev(behind);
  const bool isNear = before != copies_.end() && before->first.first == fromIndex;
  const std::int64_t skipped = isNear ? offset - before->first.second : 0;
  const bool isThere = isNear && skipped + size <= before->second.size;
  // Repeats are written again as long as there is room for them; after that the samples point to
  // the earlier copy. Nothing is copied then, but the amount is still reported as progress.
  if (isThere && repeatedBytes_ + size > roomForRepeats(newBytes_)) {
    *newOffset = before->second.offset + skipped;
    return place_ ? OSErr{noErr} : report(size);
  }
  if (const OSErr error = writeBytes(from, to, offset, size, newOffset)) return error;
  (isThere ? repeatedBytes_ : newBytes_) += size;
  // The map keeps the earlier copy, which can be longer than this one.
  if (isThere) return noErr;
  // Copies that adjoin in the source and in the destination become one, so that later bytes that
  // reach across both are found as a whole.
  const bool goesOn =
      isNear && skipped == before->second.size && before->second.offset + skipped == *newOffset;
  if (goesOn) {
    before->second.size += size;
  } else {
    copies_.insert_or_assign({fromIndex, offset}, Copy{size, *newOffset});
  }
  return noErr;
}

// A film that was cut off can claim millions of samples behind its end. Who only counts them would go through them all.
bool SampleWriter::isCutOffBefore(const KMSampleTableEntry& entry, ComponentInstance data,
                                  std::int16_t index) const {
  std::int64_t size = 0;
  // The size is subtracted rather than added to the offset, since a sum with a huge offset could
  // overflow. In a file of 1000 bytes, 200 bytes at 900 reach too far, as 900 is more than 800.
  return entry.dataSize > 0 && DataHGetFileSize64(data, &size) == noErr &&
         entry.dataOffset > size - entry.dataSize && hasLostClip((*from_)->handler, index);
}

OSErr SampleWriter::copyData(std::int16_t fromIndex, SampleDescriptionHandle description,
                             KMSampleTable table) {
  auto* const image = reinterpret_cast<ImageDescriptionHandle>(description);
  if (const std::string sets = setsForFrames(image); !sets.empty())
    return copyFrames(fromIndex, image, sets, table);
  ComponentInstance from = nullptr, to = nullptr;
  OSErr error = place_ ? OSErr{noErr} : openData(fromIndex, (*description)->dataRefIndex, &from, &to);
  const std::uint32_t count = KMSampleTableGetNumberOfEntries(table);
  std::vector<KMSampleTableEntry> entries(count);
  if (error == noErr) error = KMSampleTableCopyEntries(table, 1, count, entries.data());
  std::vector<std::int64_t> offsets;
  for (std::uint32_t i = 0; error == noErr && i < count;) {
    // Samples that lie side by side are copied at once.
    const std::int64_t start = entries[i].dataOffset;
    std::uint32_t size = entries[i].dataSize, next = i + 1;
    // Entries at 0, 500 and 900 with 500, 400 and 100 bytes become one piece of 1000. An entry
    // that alone exceeds the limit still goes through, by itself.
    for (; next < count && entries[next].dataOffset == start + size; ++next) {
      if (std::uint64_t{size} + entries[next].dataSize > std::uint64_t{largestBuffer}) break;
      size += entries[next].dataSize;
    }
    // The search for shared data waits until samples seem to overlap, as most sources need none.
    if (!shared_ && hasPartOf(fromIndex, start, size)) shared_ = findSharedData(from_);
    // Overlapping samples must be placed one entry at a time, because a joined piece could reach
    // beyond the stretch that putBytes looks up.
    if (shared_ && !shared_->overlaps.empty()) {
      size = entries[i].dataSize;
      next = i + 1;
    }
    std::int64_t offset = 0;
    error = putBytes(fromIndex, from, to, start, size, &offset);
    // Hands the place of the piece on to its entries: a piece put at 7000 with entries of 500 and
    // 400 bytes gives 7000 and 7500.
    for (; error == noErr && i < next; ++i) {
      offsets.push_back(offset);
      offset += entries[i].dataSize;
    }
  }
  if (error == noErr) error = openDataOf((*from_)->handler, fromIndex, &from);  // it is what it was
  // When only places are worked out, no read can fail at the end of the file, so the last entry is
  // checked instead.
  if (error == noErr && place_ && isCutOffBefore(entries.back(), from, fromIndex)) error = eofErr;
  if (error != noErr) return error;
  return KMSampleTableSetEntriesDataOffsets(table, 1, count, count, offsets.data());
}

// Each frame with the parameter sets of its encoder.
OSErr SampleWriter::copyFrames(std::int16_t fromIndex, ImageDescriptionHandle description,
                               const std::string& sets, KMSampleTable table) {
  const auto setsSize = static_cast<std::uint32_t>(sets.size());
  ComponentInstance from = nullptr, to = nullptr;
  const std::int16_t toIndex = (*description)->dataRefIndex;
  OSErr error = place_ ? OSErr{noErr} : openData(fromIndex, toIndex, &from, &to);
  std::vector<KMSampleTableEntry> entries;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    // An entry holds the bytes of all its samples, which are equally large. The lower limit of 1
    // avoids a division by zero; an entry without samples then adds nothing.
    const std::uint32_t size = entry.dataSize / std::max(entry.numberOfSamples, 1u);
    for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) {
      const std::int64_t start = entry.dataOffset + std::int64_t{i} * size;
      // Finds something only if sharesFrames_ is set, since otherwise frames_ stays empty.
      const auto known = frames_.find({fromIndex, start, size});
      std::int64_t place = 0;
      if (known != frames_.end()) {
        place = known->second;
        if (error == noErr && !place_) error = report(size);
      } else if (place_) {
        place = *place_;
        *place_ += size + setsSize;
      } else if (error == noErr) {
        // Only the beginning of the frame is read to find where the sets belong, and no more than
        // a short frame has.
        char head[frameHeadSize] = {};
        const std::uint32_t headSize = std::min(size, static_cast<std::uint32_t>(sizeof head));
        error = static_cast<OSErr>(DataHScheduleData64(from, head, &start, headSize, 0, nullptr, nullptr));
        // Kept within the frame, or the unsigned rest, size - before, would wrap around to a huge
        // number.
        const std::uint32_t before = std::min(placeForParameterSets({head, headSize}, description), size);
        std::int64_t unused = 0;
        if (error == noErr && before > 0) error = copyBytes(from, to, start, before, &place);
        // The frame begins with whatever is written first: its own leading bytes if some stay in
        // front, else the sets. Only that piece may set the place.
        if (error == noErr) error = addBytes(sets, toIndex, before > 0 ? &unused : &place);
        if (error == noErr) error = copyBytes(from, to, start + before, size - before, &unused);
      }
      if (error != noErr) return error;
      if (sharesFrames_) frames_.try_emplace({fromIndex, start, size}, place);
      // Frames stay in one entry while they adjoin: three of 100 bytes with sets of 40 become one
      // entry of 420 bytes. Each source entry starts a new one, as its times can differ from those
      // before.
      if (i == 0 || place != entries.back().dataOffset + entries.back().dataSize) {
        entries.push_back(entry);
        entries.back().dataOffset = place;
        entries.back().dataSize = entries.back().numberOfSamples = 0;
      }
      entries.back().dataSize += size + setsSize;
      ++entries.back().numberOfSamples;
    }
  }
  if (error == noErr && !place_) error = openDataOf((*from_)->handler, fromIndex, &from);
  return error == noErr ? replaceEntries(table, entries) : error;
}

OSErr SampleWriter::openData(std::int16_t fromIndex, std::int16_t toIndex, ComponentInstance* from,
                             ComponentInstance* to) const {
  const OSErr error = openDataOf((*from_)->handler, fromIndex, from);
  return error == noErr ? static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, toIndex, to)) : error;
}

OSErr SampleWriter::copyBytes(ComponentInstance from, ComponentInstance to, std::int64_t offset,
                              std::int64_t size, std::int64_t* newOffset) {
  // The buffer is kept for later calls. If memory is short, half as much is tried, from 128 KiB
  // down to 2 KiB, before giving up.
  for (Size room = largestBuffer; !Handle{buffer_}; room /= 2) {
    if (room < smallestBuffer) return memFullErr;
    buffer_.reset(QRMemNewHandle(room));
  }
  const HandleLock lock(buffer_);
  const auto room = static_cast<std::uint32_t>(QRMemGetHandleSize(buffer_));
  for (std::int64_t done = 0; done < size;) {
    const auto part = static_cast<std::uint32_t>(std::min<std::int64_t>(size - done, room));
    const std::int64_t place = offset + done;
    ComponentResult result = DataHScheduleData64(from, *Handle{buffer_}, &place, part, 0, nullptr, nullptr);
    // Data handlers without the 64-bit call can still be read by the older one, as long as the
    // offset fits into 32 bits.
    if (notImplemented(result) && place <= INT32_MAX) {
      result = DataHScheduleData(from, *Handle{buffer_}, place, part, 0, nullptr, nullptr);
    }
    std::int64_t added = 0;
    if (result == noErr) result = append(to, buffer_, part, &added);
    if (result != noErr) return static_cast<OSErr>(result);
    // The parts are appended one behind another, so the place of the first is that of all: 300000
    // bytes go through a full buffer as 131072, 131072 and 37856. With no bytes, *newOffset stays
    // as it was.
    if (done == 0) *newOffset = added;
    // Reported after each part, so that the client can stop a long copy midway.
    if (const OSErr error = report(part)) return error;
    done += part;
  }
  return noErr;
}

// The caller must have locked the handle, because the first call gets a bare pointer into it. The
// size is passed on its own, as the buffer can be larger than what it holds.
OSErr SampleWriter::append(ComponentInstance to, Handle bytes, std::uint32_t size, std::int64_t* offset) {
  const ComponentResult result = DataHAppend64(to, *bytes, offset, size);
  if (!notImplemented(result)) return static_cast<OSErr>(result);
  std::int32_t offset32 = 0;
  const auto error = static_cast<OSErr>(DataHPutData(to, bytes, 0, &offset32, size));
  *offset = offset32;
  return error;
}

// Data of the destination that the source does not have.
OSErr SampleWriter::addBytes(const std::string& bytes, std::int16_t index, std::int64_t* place) {
  const auto size = static_cast<std::uint32_t>(bytes.size());
  // Moves the place on just as writing would, so that offsets worked out beforehand count these
  // bytes too.
  if (place_) {
    *place = *place_;
    *place_ += size;
    return noErr;
  }
  OwnedHandle data;
  OSErr error = QRMemPtrToHand(bytes.data(), data.out(), static_cast<Size>(size));
  if (error != noErr) return error;
  const HandleLock lock(data);
  ComponentInstance to = nullptr;
  error = static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, index, &to));
  return error == noErr ? append(to, data, size, place) : error;
}

// One for all whose frames speak for themselves: some programs begin to decode anew with another one, and lose pictures.
SampleDescriptionHandle SampleWriter::sharedDescription(SampleDescriptionHandle description) {
  // What comes back belongs to the caller or to descriptions_, so it must not be disposed of by
  // whoever asks, and a shared one lasts as long as this writer.
  if (!hasSeveralEncoders_) return description;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  for (const OwnedHandle& each : descriptions_) {
    if (differInEncoderOnly(reinterpret_cast<ImageDescriptionHandle>(Handle{each}), image))
      return reinterpret_cast<SampleDescriptionHandle>(Handle{each});
  }
  if (parameterSetsOf(image).empty()) return description;
  OwnedHandle shared = largestLike(image);
  if (!shared) return description;
  sayThatFramesHaveSets(reinterpret_cast<ImageDescriptionHandle>(Handle{shared}));
  descriptions_.push_back(std::move(shared));
  return reinterpret_cast<SampleDescriptionHandle>(Handle{descriptions_.back()});
}

// Of all clips that can share one with this, so that players make room for each.
OwnedHandle SampleWriter::largestLike(ImageDescriptionHandle image) const {
  const auto pixelsOf = [](const OwnedHandle& each) {
    const ImageDescription& head = **reinterpret_cast<ImageDescriptionHandle>(Handle{each});
    return head.width * head.height;
  };
  // QRMemHandToHand puts a new handle into the variable, so the caller's description stays
  // untouched and the copy can be changed.
  Handle copy = reinterpret_cast<Handle>(image);
  if (QRMemHandToHand(&copy) != noErr) return {};
  OwnedHandle largest(copy);
  for (std::int32_t index = GetMediaSampleDescriptionCount_priv(from_); index > 0; --index) {
    OwnedHandle other(QRMemNewHandle(0));
    if (!other || GetMediaSampleDescription_priv(
                      from_, index, reinterpret_cast<SampleDescriptionHandle>(Handle{other})) != noErr)
      continue;
    // The others still have the index of the source, while this one may already have that of the
    // destination. The largest must refer to the same data as the one it replaces.
    const auto otherImage = reinterpret_cast<ImageDescriptionHandle>(Handle{other});
    (*otherImage)->dataRefIndex = (*image)->dataRefIndex;
    if (pixelsOf(other) > pixelsOf(largest) && differInEncoderOnly(otherImage, image))
      largest = std::move(other);
  }
  return largest;
}

OSErr SampleWriter::addTable(SampleDescriptionHandle description, KMSampleTable table, TimeValue64* time) {
  description = sharedDescription(description);
  const std::uint32_t count = KMSampleTableGetNumberOfEntries(table);
  // The media handler may take only a part of the table at once, so the rest is offered again from
  // the next entry on. Only the first round sets the caller's time.
  for (std::uint32_t next = 1; next <= count;) {
    std::int32_t added = 0;
    TimeValue64 later = 0;
    const ComponentResult error =
        MediaSTAddSampleTable((*to_)->handler, description, hasAdded_ ? laterTable : firstTable,
                              next == 1 ? time : &later, nullptr, next, count, table, &added);
    if (error != noErr) return static_cast<OSErr>(error);
    // Without progress the loop would never end.
    if (added < 1) return paramErr;
    next += static_cast<std::uint32_t>(added);
  }
  hasAdded_ = true;
  BumpMediaSeed_priv(to_);
  return noErr;
}

// Pasting and adding are operations of the movie that gets something, all others of the one that gives it.
OSErr SampleWriter::report(std::int64_t amount) const {
  const Movie to = (*(*to_)->track)->movie, from = (*(*from_)->track)->movie;
  const std::int16_t operation = (*to)->progress.operation;
  const bool isOfDestination = operation == progressPaste || operation == progressAddMovieSelection;
  // A client that was set to null by beQuiet is still a value, so nobody is told; only where none
  // was set is the movie chosen by the operation.
  const Movie reporting = client_.value_or(isOfDestination ? to : from);
  if (reporting && CallKMProgressProc_priv(reporting, amount) != noErr) return stoppedByProgress;
  // The client's procedure has run by now and may have disposed of a media, so both are checked
  // before the copy goes on.
  return isMedia(from_) && isMedia(to_) ? OSErr{noErr} : invalidMedia;
}
