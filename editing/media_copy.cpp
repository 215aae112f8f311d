#include "editing/media_copy.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "editing/progress.h"
#include "editing/shared_data_refs.h"
#include "host/fixed.h"
#include "host/grevel/transfer.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "kinemo/sound_descriptions.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

bool isText(OSType mediaType) { return mediaType == 'text' || mediaType == 'sbtl'; }

// A text on a ground of its own would cover the picture although there is nothing to read.
bool coversOthers(Media text) {
  std::int32_t mode = 0;
  RGBColor color{};
  if (!((*(*text)->track)->versionFlags & trackEnabled)) return false;
  return MediaGetGraphicsMode((*text)->handler, &mode, &color) != noErr ||
         (mode & ~ditherMode) != transparentMode;
}

constexpr std::int32_t mostEntries = 1024;  // a larger table would not stay in the processor's cache
constexpr Size largestBuffer = 0x20000, smallestBuffer = 0x800;

// What the flags of added tables mean is the media handler's own affair: the data is new, and more follows.
enum : std::int16_t { firstTable = 0x1800, laterTable = 0x5000 };

OSErr sampleAt(ComponentInstance handler, TimeValue64 decodeTime, std::int32_t* sample) {
  return static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &decodeTime, sample, nullptr, nullptr));
}

OSErr shownAt(ComponentInstance handler, TimeValue64 time, std::int32_t* sample, TimeValue64* appears,
              TimeValue64* stays) {
  return static_cast<OSErr>(MediaMediaDisplayTimeToSampleNum(handler, &time, sample, appears, stays));
}

// A sample stays until the next one is shown, which may be longer than it takes to decode. Then the stretch
// needs that next one too, or its end would show nothing, or what is added there later. The sample that is
// shown last stays for as long as those that are decoded behind it say.
OSErr lastUntil(Media media, TimeValue64* end, bool* isLast) {
  const ComponentInstance handler = (*media)->handler;
  std::int32_t sample = 0, lastSample = 0;
  TimeValue64 appears = 0, stays = 0, decodeTime = 0, decodeDuration = 0;
  OSErr error = shownAt(handler, *end - 1, &sample, &appears, &stays);
  if (error == noErr) error = shownAt(handler, (*media)->displayEndTime - 1, &lastSample, nullptr, nullptr);
  if (error == noErr) {
    error = static_cast<OSErr>(MediaSampleNumToDecodeTime(handler, sample, &decodeTime, &decodeDuration));
  }
  *isLast = sample == lastSample;
  if (!*isLast && *end > appears + decodeDuration) *end = appears + stays + 1;
  return error;
}

// The bytes of a frame of plain sound; 0 for sound in packets.
std::uint32_t frameSizeOf(SampleDescriptionHandle description) {
  AudioStreamBasicDescription format{};
  const OSErr error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(description),
                                                    'sdes', 'asbd', sizeof format, &format, nullptr);
  return error == noErr && format.framesPerPacket == 1 ? format.bytesPerPacket : 0;
}

// Whether sound can begin a little earlier or later. Packets can, but not frames, of which a sample may have
// many: they would be heard at another speed, or with clicks between the samples.
bool canBeRounded(KMSampleTable table, std::uint32_t frameSize, TimeScale before, TimeScale scale) {
  constexpr TimeValue64 shortest = 64;
  return std::ranges::all_of(EntryRange(table), [=](const KMSampleTableEntry& entry) {
    const TimeValue64 duration = TimeValue64{entry.decodeDuration} * scale;
    const std::uint32_t samples = std::max(entry.numberOfSamples, 1u);
    const TimeValue64 frames = frameSize > 0 ? entry.dataSize / samples / frameSize : 0;
    return duration % (before * std::max<TimeValue64>(frames, 1)) == 0 ||
           (frameSize == 0 && duration / before >= shortest);
  });
}

// A media time in another scale, for samples that an edit plays at this speed and that are to play by themselves.
TimeValue64 retimed(TimeValue64 time, TimeScale from, TimeScale to, Fixed speed) {
  if (speed == fixedOne) return convertedToScale(time, from, to);
  return std::llround(static_cast<double>(time) * to / from * fixedOne / speed);
}

// Converts times so that each sample begins where it did, as near as can be: what is rounded does not add up.
// The description only of sound.
OSErr setTimeScale(KMSampleTable table, TimeValue64 start, TimeScale scale, Fixed speed,
                   SampleDescriptionHandle sound) {
  const TimeScale before = KMSampleTableGetTimeScale(table);
  if (before == scale && speed == fixedOne) return noErr;
  // In a run; of samples as short as those of sound there are more.
  const std::uint32_t most = speed == fixedOne ? 1 << 16 : 1 << 24;
  const auto converted = [=](TimeValue64 time) { return retimed(time, before, scale, speed); };
  std::vector<KMSampleTableEntry> runs;
  TimeValue64 time = start, there = converted(start);
  if (sound && !canBeRounded(table, frameSizeOf(sound), before, scale)) return differentMediaTypes;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    if (entry.numberOfSamples == 0 || entry.numberOfSamples > most) {
      return KMSampleTableSetTimeScale(table, scale);
    }
    KMSampleTableEntry one = entry;
    one.dataSize = entry.dataSize / entry.numberOfSamples;
    one.numberOfSamples = 1;
    for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) {
      const TimeValue64 next = std::max(converted(time + entry.decodeDuration), there + 1);
      one.decodeDuration = next - there;
      one.displayOffset = entry.displayOffset ? converted(time + entry.displayOffset) - there : 0;
      time += entry.decodeDuration;
      there = next;
      const bool goesOn = i > 0 && runs.back().decodeDuration == one.decodeDuration &&
                          runs.back().displayOffset == one.displayOffset;
      if (goesOn) {
        runs.back().dataSize += one.dataSize;
        ++runs.back().numberOfSamples;
      } else {
        runs.push_back(one);
      }
      one.dataOffset += one.dataSize;
    }
  }
  OSErr error = KMSampleTableSetTimeScale(table, scale);
  if (error == noErr) error = KMSampleTableSetNumberOfEntries(table, 0);
  return error
             ? error
             : KMSampleTableAddEntries(table, static_cast<std::uint32_t>(runs.size()), runs.data(), nullptr);
}

// Lets one sample of the table be shown later, and the others when they were.
OSErr showLater(KMSampleTable table, std::int32_t index, TimeValue64 by, bool isFirstOfStretch) {
  std::vector<KMSampleTableEntry> runs;
  auto left = static_cast<std::int64_t>(index);  // samples before it
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    const std::int64_t count = entry.numberOfSamples;
    if (count == 0) continue;
    const std::int64_t size = entry.dataSize / count;
    const auto add = [&](std::int64_t first, std::int64_t samples) {
      if (samples <= 0) return;
      runs.push_back(entry);
      runs.back().dataOffset += first * size;
      runs.back().dataSize = static_cast<std::uint32_t>(samples * size);
      runs.back().numberOfSamples = static_cast<std::uint32_t>(samples);
    };
    // It stands alone, and so does the one before.
    const std::int64_t cuts[] = {0, std::clamp<std::int64_t>(left - 1, 0, count),
                                 std::clamp<std::int64_t>(left, 0, count),
                                 std::clamp<std::int64_t>(left + 1, 0, count), count};
    for (int i = 0; i < 4; ++i) {
      add(cuts[i], cuts[i + 1] - cuts[i]);
      if (i != 2 || cuts[i] == cuts[i + 1]) continue;
      KMSampleTableEntry& late = runs.back();
      // Other programs go by the times at which samples are decoded, where they can.
      const bool hasOneBefore = runs.size() > 1;
      if (late.decodeDuration <= by || (!hasOneBefore && !isFirstOfStretch)) {
        late.displayOffset += by;
        continue;
      }
      late.decodeDuration -= by;
      if (hasOneBefore) runs[runs.size() - 2].decodeDuration += by;
    }
    left -= count;
  }
  const OSErr error = KMSampleTableSetNumberOfEntries(table, 0);
  return error
             ? error
             : KMSampleTableAddEntries(table, static_cast<std::uint32_t>(runs.size()), runs.data(), nullptr);
}

}  // namespace

// Which samples are shown, with those that they build upon.
OSErr MediaCopy::findNeeded(TimeValue64 start, TimeValue64 end, Needed* needed) const {
  const ComponentInstance from = (*from_)->handler;
  end = std::min(end, (*from_)->displayEndTime);
  TimeValue64 decodeStart = 0, decodeDuration = 0;
  bool isLast = false;
  OSErr error = lastUntil(from_, &end, &isLast);
  const TimeValue64 length = end - start;
  if (error == noErr) {
    error = static_cast<OSErr>(MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(
        from, &start, &length, &decodeStart, &decodeDuration));
  }
  if (error == noErr) error = sampleAt(from, decodeStart, &needed->first);
  const TimeValue64 decodeEnd = isLast ? (*from_)->decodeDuration : decodeStart + decodeDuration;
  return error == noErr ? sampleAt(from, decodeEnd - 1, &needed->last) : error;
}

// Others than these can change while they are shown, as sprites do, and would begin anew.
bool MediaCopy::standsStill() const {
  const OSType type = (*to_)->mediaType;
  return isForOthers_ && (type == 'vide' || isText(type));
}

Fixed MediaCopy::speedOf(const EditPiece& piece) const {
  return isMedia(to_) && standsStill() && piece.mediaRate > 0 ? piece.mediaRate : fixedOne;
}

TimeValue64 MediaCopy::roundingOf(const EditPiece& piece) const {
  const Fixed speed = speedOf(piece);
  return speed == fixedOne ? 0 : retimed(1, (*from_)->timeScale, (*to_)->timeScale, speed) + 1;
}

bool MediaCopy::writesTexts() const {
  if (!isWhole_ || !isMedia(from_) || !isMedia(to_) || !isText((*to_)->mediaType)) return false;
  return (*from_)->handler && (*from_)->displayEndTime > (*from_)->displayStartTime;
}

OSErr MediaCopy::findLate(const EditPiece& piece, LateSample* late) const {
  const bool goesOn = piece.startsInside || piece.mediaTime == playedUntil_;
  if (goesOn || !standsStill()) return noErr;
  std::int32_t shown = 0;
  TimeValue64 appears = 0;
  const OSErr error = shownAt((*from_)->handler, piece.mediaTime, &shown, &appears, nullptr);
  const TimeValue64 by = piece.mediaTime - appears;
  if (error == noErr && by > 0) *late = {shown, piece.mediaTime, by};
  return error;
}

OSErr MediaCopy::add(const EditPiece& piece, TimeValue64* mediaTime) {
  *mediaTime = -1;
  const ComponentInstance from = isMedia(from_) ? (*from_)->handler : nullptr,
                          to = isMedia(to_) ? (*to_)->handler : nullptr;
  // The edits of a media that was disposed of, and those of a new one in its place, show nothing.
  if (!from || !to || (*from_)->displayEndTime <= (*from_)->displayStartTime) return noErr;
  const TimeValue64 end = std::min(piece.mediaEnd, (*from_)->displayEndTime);
  const TimeValue64 start = std::min(piece.mediaTime, end - 1);

  Needed needed{}, ofEdit{};
  // The stretch may begin inside of a sample.
  std::int32_t shown = 0;
  TimeValue64 shownTime = 0, thereTime = 0, thereDuration = 0;
  OSErr error = shownAt(from, start, &shown, &shownTime, nullptr);
  if (error == noErr) error = findNeeded(start, end, &needed);
  if (error == noErr) error = findNeeded(start, std::max(end, piece.editEnd), &ofEdit);
  if (error == noErr) error = assureCopied(needed, shown, ofEdit.last, piece);
  if (error != noErr) return error;
  playedUntil_ = end;
  const Copied& copied = copied_[used_];
  if (error == noErr) {
    error = static_cast<OSErr>(MediaSampleNumToDisplayTime(to, copied.firstThere + shown - copied.first,
                                                           &thereTime, &thereDuration));
  }
  if (error != noErr) return error;
  if (copied.late.number == shown) shownTime = copied.late.from;
  const TimeValue64 skipped =
      retimed(start - shownTime, (*from_)->timeScale, (*to_)->timeScale, copied.speed);
  *mediaTime = thereTime + std::min(skipped, thereDuration - 1);
  return noErr;
}

OSErr MediaCopy::assureCopied(const Needed& needed, std::int32_t shown, std::int32_t lastOfEdit,
                              const EditPiece& piece) {
  const auto [first, last] = needed;
  const Fixed speed = speedOf(piece);
  LateSample late;
  if (const OSErr error = findLate(piece, &late)) return error;
  // The last stretch is at the destination's end, so that it can be made longer. In any other one the whole
  // edit has to lie, or its pieces would be torn apart.
  const auto serves = [&, first = first](const Copied& stretch) {
    const bool isLast = &stretch == &copied_.back();
    const bool hasAll = stretch.late.number == 0 || stretch.late.from <= piece.mediaTime;
    if (!hasAll || (late.number > 0 && late.from != stretch.late.from)) return false;
    if (stretch.speed != speed || shown < stretch.first) return false;
    return stretch.basis <= first && (lastOfEdit <= stretch.last || (isLast && first <= stretch.last + 1));
  };
  if (!piece.startsInside || used_ >= copied_.size() || !serves(copied_[used_])) {
    used_ = static_cast<std::size_t>(std::find_if(copied_.begin(), copied_.end(), serves) - copied_.begin());
  }
  if (used_ == copied_.size()) {
    Copied added{first, last, 0, first, speed, late};
    // At another speed the samples go on behind the others, which those that follow build upon.
    const Copied* before = copied_.empty() ? nullptr : &copied_.back();
    const bool goesOn = before && before->speed != speed && before->last + 1 == shown &&
                        before->basis <= first && late.number == 0 && !(*from_)->hasDisplayOffsets;
    if (goesOn) {
      added.first = shown;
      added.basis = before->basis;
    }
    // The last samples there may be shown after others that are decoded later, and were not copied. What
    // comes behind must not be shown among them.
    const ComponentResult extended = MediaSTGrout((*to_)->handler, 0, nullptr);
    if (extended != noErr && !notImplemented(extended)) return static_cast<OSErr>(extended);
    if (const OSErr error = copySamples(added.first, last, speed, late, &added.firstThere)) return error;
    copied_.push_back(added);
    return noErr;
  }
  Copied& found = copied_[used_];
  if (last <= found.last) return noErr;
  std::int32_t unused = 0;
  const OSErr error = copySamples(found.last + 1, last, speed, {}, &unused);
  if (error == noErr) found.last = last;
  return error;
}

OSErr MediaCopy::copySamples(std::int32_t first, std::int32_t last, Fixed speed, const LateSample& late,
                             std::int32_t* firstThere) {
  const ComponentInstance from = (*from_)->handler;
  TimeValue64 landing = -1;
  while (first <= last) {
    TimeValue64 time = 0;
    auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime(from, first, &time, nullptr));
    if (error != noErr) return error;
    const OwnedHandle ownedDescription(QRMemNewHandle(0, &error));
    if (error != noErr) return error;
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{ownedDescription});
    Owned<KMSampleTable> table;
    error =
        static_cast<OSErr>(MediaCopyMutableSampleTable(from, &time, nullptr, ownedDescription, nullptr,
                                                       last - first + 1, nullptr, mostEntries, table.out()));
    if (error != noErr) return error;
    const auto count = static_cast<std::int32_t>(KMSampleTableGetNumberOfSamples(table));
    if (count < 1) return noSuchSample;

    const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
    error = chooseDataRef(description);
    if (error == noErr && mode_ == withData) {
      error = place_ ? placeData(table) : copyData(fromIndex, (*description)->dataRefIndex, table);
    }
    if (error == noErr && mode_ == byReference) {
      std::int64_t size = 0;
      error = static_cast<OSErr>(MediaSTGetSizeOfSamples64(from, first, count, &size));
      if (error == noErr) error = report(size);
    }
    if (error == noErr && late.number >= first && late.number < first + count)
      error = showLater(table, late.number - first, late.by, landing < 0 && late.number == first);
    const bool isSound = (*to_)->mediaType == 'soun';
    if (error == noErr)
      error = setTimeScale(table, time, (*to_)->timeScale, speed, isSound ? description : nullptr);
    if (error == noErr) error = addTable(description, table, landing < 0 ? &landing : &time);
    if (error == noErr && !isMedia(to_)) error = invalidMedia;  // a client who heard of it has disposed of it
    if (error != noErr) return error;
    first += count;
  }
  return sampleAt((*to_)->handler, landing, firstThere);
}

// Lets the description say where the samples' data is in the destination.
OSErr MediaCopy::chooseDataRef(SampleDescriptionHandle description) {
  if (mode_ == withData) {
    (*description)->dataRefIndex = std::max<std::int16_t>((*to_)->defaultDataRefIndex, 1);
    return noErr;
  }
  const std::int16_t index = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  std::int16_t& there = dataRefs_[index];
  if (there == 0) {
    if (const OSErr error = shareDataRef((*from_)->handler, index, (*to_)->handler, &there)) return error;
  }
  (*description)->dataRefIndex = there;
  return noErr;
}

OSErr MediaCopy::placeData(KMSampleTable table) {
  const std::uint32_t count = KMSampleTableGetNumberOfEntries(table);
  std::vector<std::int64_t> offsets;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    offsets.push_back(*place_);
    *place_ += entry.dataSize;
  }
  return KMSampleTableSetEntriesDataOffsets(table, 1, count, count, offsets.data());
}

OSErr MediaCopy::copyData(std::int16_t fromIndex, std::int16_t toIndex, KMSampleTable table) {
  ComponentInstance from = nullptr, to = nullptr;
  auto error = static_cast<OSErr>(MediaGetDataHandler((*from_)->handler, fromIndex, &from));
  if (error == noErr) error = static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, toIndex, &to));
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(from));
  const std::uint32_t count = KMSampleTableGetNumberOfEntries(table);
  std::vector<KMSampleTableEntry> entries(count);
  if (error == noErr) error = KMSampleTableCopyEntries(table, 1, count, entries.data());
  std::vector<std::int64_t> offsets;
  for (std::uint32_t i = 0; error == noErr && i < count;) {
    // Samples that lie side by side are copied at once.
    const std::int64_t start = entries[i].dataOffset;
    std::uint32_t size = entries[i].dataSize, next = i + 1;
    for (; next < count && entries[next].dataOffset == start + size; ++next) {
      if (std::uint64_t{size} + entries[next].dataSize > std::uint64_t{largestBuffer}) break;
      size += entries[next].dataSize;
    }
    std::int64_t offset = 0;
    error = copyBytes(from, to, start, size, &offset);
    for (; error == noErr && i < next; ++i) {
      offsets.push_back(offset);
      offset += entries[i].dataSize;
    }
  }
  if (error != noErr) return error;
  return KMSampleTableSetEntriesDataOffsets(table, 1, count, count, offsets.data());
}

OSErr MediaCopy::copyBytes(ComponentInstance from, ComponentInstance to, std::int64_t offset,
                           std::uint32_t size, std::int64_t* newOffset) {
  for (Size room = largestBuffer; !Handle{buffer_}; room /= 2) {
    if (room < smallestBuffer) return memFullErr;
    buffer_.reset(QRMemNewHandle(room));
  }
  const HandleLock lock(buffer_);
  const auto room = static_cast<std::uint32_t>(QRMemGetHandleSize(buffer_));
  for (std::uint32_t done = 0; done < size;) {
    const std::uint32_t part = std::min(size - done, room);
    const std::int64_t place = offset + done;
    ComponentResult result = DataHScheduleData64(from, *Handle{buffer_}, &place, part, 0, nullptr, nullptr);
    if (notImplemented(result) && place <= INT32_MAX) {
      result = DataHScheduleData(from, *Handle{buffer_}, place, part, 0, nullptr, nullptr);
    }
    std::int64_t added = 0;
    if (result == noErr) result = append(to, buffer_, part, &added);
    if (result != noErr) return static_cast<OSErr>(result);
    if (done == 0) *newOffset = added;
    if (const OSErr error = report(part)) return error;
    done += part;
  }
  return noErr;
}

OSErr MediaCopy::append(ComponentInstance to, Handle bytes, std::uint32_t size, std::int64_t* offset) {
  const ComponentResult result = DataHAppend64(to, *bytes, offset, size);
  if (!notImplemented(result)) return static_cast<OSErr>(result);
  std::int32_t offset32 = 0;
  const auto error = static_cast<OSErr>(DataHPutData(to, bytes, 0, &offset32, size));
  *offset = offset32;
  return error;
}

// The same byte again and again, as data of the destination.
OSErr MediaCopy::addFilling(std::uint32_t size, int byte, std::int16_t index, std::int64_t* place) {
  if (place_) {
    *place = *place_;
    *place_ += size;
    return noErr;
  }
  OSErr error = noErr;
  const OwnedHandle bytes(QRMemNewHandle(static_cast<Size>(size), &error));
  if (error != noErr) return error;
  const HandleLock lock(bytes);
  std::memset(*bytes, byte, size);
  ComponentInstance to = nullptr;
  error = static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, index, &to));
  return error == noErr ? append(to, bytes, size, place) : error;
}

// No stretch ends at the destination's end any more.
void MediaCopy::closeStretch() { copied_.push_back({INT32_MAX, 0, 0, INT32_MAX, fixedOne, {}}); }

OSErr MediaCopy::addGap(const PieceLength& length, bool startsInside, TimeValue64* mediaTime) {
  *mediaTime = -1;
  playedUntil_ = -1;
  if (!isForOthers_ || length.piece <= 0 || !isMedia(from_) || !isMedia(to_)) return noErr;
  if (writesTexts() && !coversOthers(from_)) {
    const OSErr error = startsInside && textsEnd_ >= 0 ? OSErr{noErr} : addEmptyText(length.left);
    return error == noErr ? playTexts(length, mediaTime) : error;
  }
  if (copied_.empty() || (*to_)->mediaType != 'soun' || (*from_)->timeScale != (*to_)->timeScale)
    return noErr;
  return addSilence(length.piece, mediaTime);
}

OSErr MediaCopy::addTable(SampleDescriptionHandle description, std::int64_t place, std::uint32_t size,
                          TimeValue64 duration, TimeValue64* time) {
  Owned<KMSampleTable> table;
  OSErr error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  if (error == noErr) error = KMSampleTableAddEntry(table, place, size, duration, 0, 1, 0, nullptr);
  if (error == noErr) error = addTable(description, table, time);
  if (error == noErr) closeStretch();
  return error;
}

OSErr MediaCopy::addEmptyText(TimeValue64 duration) {
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  if (error == noErr) error = chooseDataRef(description);
  constexpr std::uint32_t size = 2;  // of the length that a text begins with
  std::int64_t place = 0;
  if (error == noErr) error = addFilling(size, 0, (*description)->dataRefIndex, &place);
  textsPlayed_ = -1;
  if (error == noErr) error = addTable(description, place, size, duration, &textsPlayed_);
  textsEnd_ = error == noErr ? textsPlayed_ + duration : -1;
  return error;
}

OSErr MediaCopy::addText(std::int32_t sample, TimeValue64 duration) {
  const ComponentInstance from = (*from_)->handler;
  TimeValue64 time = 0, there = -1;
  auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime(from, sample, &time, nullptr));
  const OwnedHandle owned(error == noErr ? QRMemNewHandle(0, &error) : nullptr);
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  Owned<KMSampleTable> table;
  if (error == noErr)
    error = static_cast<OSErr>(
        MediaCopyMutableSampleTable(from, &time, nullptr, owned, nullptr, 1, nullptr, 1, table.out()));
  if (error == noErr && KMSampleTableGetNumberOfEntries(table) != 1) error = noSuchSample;
  if (error != noErr) return error;
  const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  error = chooseDataRef(description);
  if (error == noErr)
    error = place_ ? placeData(table) : copyData(fromIndex, (*description)->dataRefIndex, table);
  KMSampleTableEntry entry{};
  if (error == noErr) error = KMSampleTableCopyEntries(table, 1, 1, &entry);
  if (error == noErr) error = addTable(description, entry.dataOffset, entry.dataSize, duration, &there);
  if (error == noErr && textsPlayed_ < 0) textsPlayed_ = there;
  return error;
}

OSErr MediaCopy::addTexts(const EditPiece& piece, const PieceLength& length, TimeValue64* mediaTime) {
  *mediaTime = -1;
  if (piece.startsInside && textsEnd_ >= 0) return playTexts(length, mediaTime);
  textsPlayed_ = textsEnd_ = -1;
  const TimeValue64 mediaEnd = std::min(piece.editEnd, (*from_)->displayEndTime);
  const Fixed speed = piece.mediaRate > 0 ? piece.mediaRate : fixedOne;
  TimeValue64 written = 0;
  for (TimeValue64 time = std::min(piece.mediaTime, mediaEnd - 1);
       time < mediaEnd && written < length.left;) {
    std::int32_t sample = 0;
    TimeValue64 appears = 0, stays = 0;
    OSErr error = shownAt((*from_)->handler, time, &sample, &appears, &stays);
    if (error != noErr) return error;
    time = std::max(appears + stays, time + 1);
    const TimeValue64 end =
        time >= mediaEnd
            ? length.left
            : std::min(retimed(time - piece.mediaTime, (*from_)->timeScale, (*to_)->timeScale, speed),
                       length.left);
    if (end <= written) continue;
    error = addText(sample, end - written);
    if (error != noErr) return error;
    written = end;
  }
  if (written == 0) return noErr;
  textsEnd_ = textsPlayed_ + written;
  return playTexts(length, mediaTime);
}

// The texts of an edit are there, in however many pieces it comes.
OSErr MediaCopy::playTexts(const PieceLength& length, TimeValue64* mediaTime) {
  *mediaTime = std::min(textsPlayed_, textsEnd_ - 1);
  textsPlayed_ += length.piece;
  return noErr;
}

OSErr MediaCopy::beginWhole() {
  isWhole_ = isForOthers_;
  if (!isForOthers_ || !isMedia(from_) || !isMedia(to_) || (*to_)->mediaType != 'vide') return noErr;
  if (!(*from_)->handler || (*from_)->displayEndTime <= (*from_)->displayStartTime) return noErr;
  const Track track = (*from_)->track;
  TimeValue longest = 0;
  bool hasBegun = false;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry& edit = trackEdits(track)[i];
    hasBegun = hasBegun || edit.mediaTime >= 0;
    if (hasBegun && edit.mediaTime < 0) longest = std::max(longest, edit.trackDuration);
  }
  if (longest == 0) return noErr;

  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  if (error != noErr) return error;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
  const bool zerosAreBlack = QRMemGetHandleSize(owned) >= Size{sizeof(ImageDescription)} &&
                             (*image)->codec == 'raw ' &&
                             ((*image)->depth == 16 || (*image)->depth == 24 || (*image)->depth == 32);
  std::int64_t size = 0, place = 0;
  if (!zerosAreBlack || MediaSTGetSizeOfSamples64((*from_)->handler, 1, 1, &size) != noErr || size <= 0 ||
      size > INT32_MAX)
    return noErr;
  error = chooseDataRef(description);
  if (error == noErr)
    error = addFilling(static_cast<std::uint32_t>(size), 0, (*description)->dataRefIndex, &place);
  const TimeValue64 duration = convertedToScale(longest, (*(*track)->movie)->timeScale, (*to_)->timeScale);
  TimeValue64 time = -1;
  return error == noErr ? addTable(description, place, static_cast<std::uint32_t>(size),
                                   std::max<TimeValue64>(duration, 1), &time)
                        : error;
}

OSErr MediaCopy::addSilence(TimeValue64 duration, TimeValue64* mediaTime) {
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  AudioStreamBasicDescription format{};
  if (error == noErr) {
    error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(description), 'sdes',
                                          'asbd', sizeof format, &format, nullptr);
  }
  if (error != noErr) return error == memFullErr ? error : OSErr{noErr};
  const bool isPlain =
      format.format == 'lpcm' && format.bytesPerFrame > 0 && format.sampleRate == (*to_)->timeScale;
  const bool zeroIsSilent = format.formatFlags & (audioIsSigned | audioIsFloat);
  if (!isPlain || (!zeroIsSilent && format.bitsPerChannel != 8)) return noErr;

  // Damaged films claim to have gaps of years.
  constexpr TimeValue64 mostSeconds = 1 << 16;
  const auto second = static_cast<TimeValue64>(format.sampleRate);
  if (silence_.filled + duration > mostSeconds * second) return noErr;
  silence_.filled += duration;
  error = chooseDataRef(description);
  const std::uint32_t frameSize = format.bytesPerFrame;
  const auto wanted = static_cast<std::uint32_t>(std::min(duration, second));
  if (error == noErr && silence_.frames < wanted) {
    error = addFilling(wanted * frameSize, zeroIsSilent ? 0 : 0x80, (*description)->dataRefIndex,
                       &silence_.offset);
    if (error == noErr) silence_.frames = wanted;
  }
  Owned<KMSampleTable> table;
  if (error == noErr) error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  for (TimeValue64 left = duration; error == noErr && left > 0; left -= silence_.frames) {
    const auto frames = static_cast<std::uint32_t>(std::min<TimeValue64>(left, silence_.frames));
    error = KMSampleTableAddEntry(table, silence_.offset, frames * frameSize, 1, 0, frames, 0, nullptr);
  }
  if (error == noErr) error = addTable(description, table, mediaTime);
  if (error == noErr) closeStretch();
  return error;
}

OSErr MediaCopy::addTable(SampleDescriptionHandle description, KMSampleTable table, TimeValue64* time) {
  const std::uint32_t count = KMSampleTableGetNumberOfEntries(table);
  for (std::uint32_t next = 1; next <= count;) {
    std::int32_t added = 0;
    TimeValue64 later = 0;
    const ComponentResult error =
        MediaSTAddSampleTable((*to_)->handler, description, copied_.empty() ? firstTable : laterTable,
                              next == 1 ? time : &later, nullptr, next, count, table, &added);
    if (error != noErr) return static_cast<OSErr>(error);
    if (added < 1) return paramErr;
    next += static_cast<std::uint32_t>(added);
  }
  BumpMediaSeed_priv(to_);
  return noErr;
}

// Pasting and adding are operations of the movie that gets something, all others of the one that gives it.
OSErr MediaCopy::report(std::int64_t amount) const {
  const Movie to = (*(*to_)->track)->movie, from = (*(*from_)->track)->movie;
  const std::int16_t operation = (*to)->progress.operation;
  const Movie reporting = operation == progressPaste || operation == progressAddMovieSelection ? to : from;
  if (CallKMProgressProc_priv(reporting, amount) != noErr) return stoppedByProgress;
  return isMedia(from_) && isMedia(to_) ? OSErr{noErr} : invalidMedia;
}
