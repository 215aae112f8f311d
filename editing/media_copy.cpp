#include "editing/media_copy.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "editing/parameter_sets.h"
#include "editing/progress.h"
#include "editing/sample_times.h"
#include "editing/shared_data_refs.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "movie/chapters.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"
#include "movie/valid.h"
#include "moviefile/files/missing_data.h"

namespace {

constexpr std::int32_t mostEntries = 1024;  // a larger table would not stay in the processor's cache
constexpr Size largestBuffer = 0x20000, smallestBuffer = 0x800;

// Samples that an edit gets once more so that it begins at its time for everybody. Where key frames are rarer, films
// with many cuts would grow too much, and clips may come a picture or two late elsewhere.
constexpr std::int32_t mostRepeated = 60;

// What the flags of added tables mean is the media handler's own affair: the data is new, and more follows.
enum : std::int16_t { firstTable = 0x1800, laterTable = 0x5000 };

OSErr sampleAt(ComponentInstance handler, TimeValue64 decodeTime, std::int32_t* sample) {
  return static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &decodeTime, sample, nullptr, nullptr));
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

// Others would begin anew.
bool MediaCopy::standsStill() const { return isForOthers_ && showsStills((*to_)->mediaType); }

Fixed MediaCopy::speedOf(const EditPiece& piece) const {
  return isMedia(to_) && standsStill() && piece.mediaRate > 0 ? piece.mediaRate : fixedOne;
}

TimeValue64 MediaCopy::roundingOf(const EditPiece& piece) const {
  const Fixed speed = speedOf(piece);
  const bool countsAlike = !isMedia(to_) || !standsStill() || (*from_)->timeScale == (*to_)->timeScale;
  if (speed == fixedOne && countsAlike) return 0;
  return retimed(1, (*from_)->timeScale, (*to_)->timeScale, speed) + 1;
}

bool MediaCopy::goesOn(const EditPiece& piece) const {
  return piece.startsInside || (piece.mediaTime == playedUntil_ && speedOf(piece) == playedSpeed_);
}

// When the picture that a piece shows first appears later than in the source.
OSErr MediaCopy::findChange(const EditPiece& piece, const Needed& needed, std::int32_t shown,
                            Change* change) const {
  *change = {speedOf(piece)};
  if (!standsStill() && !writesTimeCode()) return noErr;
  if (!goesOn(piece)) {
    // The rest of an edit may begin where the media ends, and shows its last picture.
    const TimeValue64 start = std::min(piece.mediaTime, (*from_)->displayEndTime - 1);
    TimeValue64 appears = 0;
    const OSErr error = shownAt((*from_)->handler, start, &shown, &appears, nullptr);
    const TimeValue64 by = start - appears;
    if (error != noErr) return error;
    if (by > 0) change->late = {shown, start, by};
  }
  if (!isWhole_) return noErr;
  TimeValue64 lead = 0;
  const OSErr error = findLead(needed.first, shown, piece, &lead);
  change->delay = lead_ - lead;
  return error;
}

OSErr MediaCopy::findLead(std::int32_t first, std::int32_t shown, const EditPiece& piece,
                          TimeValue64* lead) const {
  *lead = 0;
  const TimeValue64 start = std::min(piece.mediaTime, (*from_)->displayEndTime - 1);
  if (!(*from_)->hasDisplayOffsets) return noErr;
  const ComponentInstance handler = (*from_)->handler;
  TimeValue64 appears = 0, decoded = 0, stays = 0;
  OSErr error = noErr;
  for (; error == noErr && first < shown; ++first) {
    error = static_cast<OSErr>(MediaSampleNumToDisplayTime(handler, first, &appears, &stays));
    if (appears >= start && appears < piece.editEnd) break;  // others leave out those behind the edit
  }
  if (error == noErr)
    error = static_cast<OSErr>(MediaSampleNumToDecodeTime(handler, first, &decoded, nullptr));
  *lead = std::max<TimeValue64>(
      retimed(start - decoded, (*from_)->timeScale, (*to_)->timeScale, speedOf(piece)), 0);
  return error;
}

OSErr MediaCopy::findLongestLead() {
  if (!(*from_)->hasDisplayOffsets) return noErr;
  const Track track = (*from_)->track;
  const EditPiece* before = nullptr;
  const std::vector<EditPiece> pieces = editsBetween(track, 0, (*track)->duration);
  for (const EditPiece& piece : pieces) {
    const TimeValue64 start = std::min(piece.mediaTime, (*from_)->displayEndTime - 1);
    const EditPiece* const last = std::exchange(before, &piece);
    const bool isSameEdit = last && last->mediaEnd == piece.mediaTime && last->mediaRate == piece.mediaRate;
    if (piece.mediaTime < 0 || isSameEdit) continue;
    std::int32_t shown = 0;
    Needed needed{};
    TimeValue64 lead = 0;
    OSErr error = shownAt((*from_)->handler, start, &shown, nullptr, nullptr);
    if (error == noErr) error = findNeeded(start, start + 1, &needed);
    if (error == noErr) error = findLead(needed.first, shown, piece, &lead);
    if (error != noErr) return error;
    lead_ = std::max(lead_, lead);
  }
  return noErr;
}

std::vector<EditPiece> MediaCopy::piecesBetween(Track track, TimeValue start, TimeValue end) {
  std::vector<EditPiece> all;
  movieScale_ = (*(*track)->movie)->timeScale;
  // A file of its own gets one slice after the other, and they go on with each other.
  if (isForOthers_) return editsBetween(track, start, end);
  for (EditPiece& piece : cutOut(track, start, end)) {
    piece.cut = isMedia(to_) ? cutElsewhere(track, piece, (*to_)->track) : 0;
    // Then it has its own place there to the sample, and is no slice that goes on with what lies before it.
    if (piece.cut != 0) piece.startsInside = false;
    all.push_back(piece);
    const bool isNormal = piece.mediaTime >= 0 && (piece.mediaRate == 0 || piece.mediaRate == fixedOne);
    Needed needed{};
    if (!isNormal || !canShare() || findNeeded(piece.mediaTime, piece.mediaEnd, &needed) != noErr) continue;
    const TimeValue64 unit = (*from_)->timeScale, scale = (*(*(*from_)->track)->movie)->timeScale;
    TimeValue64 later = 0;  // by how much the destination has the last part later
    for (const SamplesThere& part : findThere(needed.first, needed.last)) {
      TimeValue64 time = 0, timeThere = 0;
      if (MediaSampleNumToDecodeTime((*from_)->handler, part.first, &time, nullptr) != noErr ||
          MediaSampleNumToDecodeTime((*to_)->handler, part.there, &timeThere, nullptr) != noErr)
        break;
      const TimeValue64 laterBefore = std::exchange(later, timeThere - time);
      if (time <= all.back().mediaTime || time >= all.back().mediaEnd) continue;
      // Where the edits met is told by the sound only as nearly as one of its samples.
      EditPiece& before = all.back();
      TimeValue64 lasts = ((time - before.mediaTime) * scale + unit / 2) / unit;
      // A moment can be hardly longer than that. Then it counts where the destination was cut.
      const TimeValue64 cut =
          (time + laterBefore) * scale / unit - (before.mediaTime + laterBefore) * scale / unit;
      if (std::abs((time - before.mediaTime) * scale - cut * unit) < scale) lasts = cut;
      // Elsewhere it would lie up to half a moment of the movie beside its place from here on.
      if (std::abs((time - before.mediaTime) * scale - lasts * unit) > 2 * scale) continue;
      if (lasts <= 0) {
        before.mediaTime = time;
        before.cut = 0;
      }
      if (lasts >= before.trackDuration) {
        before.mediaEnd = before.editEnd = time;
        before.lastSeen = time - 1;
      }
      if (lasts <= 0 || lasts >= before.trackDuration) continue;
      EditPiece next = before;
      before.trackDuration = before.left = static_cast<TimeValue>(lasts);
      before.mediaEnd = before.editEnd = time;
      before.lastSeen = time - 1;
      next.trackDuration -= before.trackDuration;
      next.left -= before.trackDuration;
      next.start += before.trackDuration;
      next.mediaTime = time;
      next.cut = 0;
      next.startsInside = false;
      all.push_back(next);
    }
  }
  return all;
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
  // A unit of the media can last longer than the piece that ended in it: then the rest of its picture is another one.
  if (endedInsideUnit_ && start > shownTime) playedUntil_ = -1;
  endedInsideUnit_ = piece.mediaTime + playedDuration(piece.trackDuration, movieScale_, (*from_)->timeScale,
                                                      piece.mediaRate) <
                     end;
  if (error == noErr) error = assureCopied(needed, shown, ofEdit.last, piece);
  if (error != noErr) return error;
  playedUntil_ = end;
  playedSpeed_ = speedOf(piece);
  const Copied& copied = copied_[used_];
  if (error == noErr) {
    error = static_cast<OSErr>(MediaSampleNumToDisplayTime(to, copied.firstThere + shown - copied.first,
                                                           &thereTime, &thereDuration));
  }
  if (error != noErr) return error;
  if (copied.change.late.number == shown) shownTime = copied.change.late.from;
  const TimeValue64 skipped =
      retimed(start - shownTime, (*from_)->timeScale, (*to_)->timeScale, copied.change.speed);
  *mediaTime = thereTime + std::min(skipped, thereDuration - 1);
  return noErr;
}

OSErr MediaCopy::assureCopied(const Needed& needed, std::int32_t shown, std::int32_t lastOfEdit,
                              const EditPiece& piece) {
  const auto [first, last] = needed;
  Change change;
  if (const OSErr error = findChange(piece, needed, shown, &change)) return error;
  Break cut;
  if (isWhole_ && !copied_.empty() && !goesOn(piece)) findBreak(first, &cut);
  change.hasBreak = !cut.picture.empty();
  // The last stretch is at the destination's end, so that it can be made longer. In any other one the whole
  // edit has to lie, or its pieces would be torn apart.
  const auto serves = [&, first = first](const Copied& stretch) {
    const bool isLast = &stretch == &copied_.back();
    const LateSample &late = change.late, &there = stretch.change.late;
    const bool hasAll = there.number == 0 || there.from <= piece.mediaTime;
    if (stretch.change.delay < 0 && piece.mediaTime < stretch.from) return false;
    if (!hasAll || (late.number > 0 && late.from != there.from)) return false;
    const bool isSameEdit = goesOn(piece) && &stretch == &copied_[used_];
    const bool isLate = !isSameEdit && stretch.change.delay != change.delay;
    const bool lacksBreak = change.hasBreak && !(stretch.change.hasBreak && stretch.first == first);
    if ((isLate || lacksBreak) && shown - first <= mostRepeated) return false;
    if (stretch.change.speed != change.speed || shown < stretch.first) return false;
    return stretch.basis <= first && (lastOfEdit <= stretch.last || (isLast && first <= stretch.last + 1));
  };
  if (!piece.startsInside || used_ >= copied_.size() || !serves(copied_[used_])) {
    const auto found = std::find_if(copied_.begin(), copied_.end(), serves);
    used_ = static_cast<std::size_t>(found - copied_.begin());
  }
  if (used_ == copied_.size()) {
    const std::int32_t end = std::max(last, lastOfEdit);
    // What lies before them in a clip need not be what they build upon.
    if (const std::vector<SamplesThere> there = findThere(first, end);
        !there.empty() && there.back().first <= shown) {
      copied_.push_back(
          {there.back().first, end, there.back().there, there.back().first, change, piece.mediaTime});
      closeStretch();
      return noErr;
    }
    Copied added{first, last, 0, first, change, piece.mediaTime};
    // At another speed the samples go on behind the others, which those that follow build upon.
    const Copied* before = copied_.empty() ? nullptr : &copied_.back();
    const bool canFollow = before && before->change.speed != change.speed && before->last + 1 == shown &&
                           before->basis <= first && change.late.number == 0 && !(*from_)->hasDisplayOffsets;
    if (canFollow) {
      added.first = shown;
      added.basis = before->basis;
    }
    // The last samples there may be shown after others that are decoded later, and were not copied. What
    // comes behind must not be shown among them.
    const ComponentResult extended = MediaSTGrout((*to_)->handler, 0, nullptr);
    if (extended != noErr && !notImplemented(extended)) return static_cast<OSErr>(extended);
    if (change.hasBreak) {
      if (const OSErr error = addBreak(cut, first, change)) return error;
    }
    if (const OSErr error = copySamples(added.first, last, change, true, &added.firstThere)) return error;
    used_ = copied_.size();
    copied_.push_back(added);
    return noErr;
  }
  Copied& found = copied_[used_];
  if (last <= found.last) return noErr;
  std::int32_t unused = 0;
  const OSErr error =
      copySamples(found.last + 1, last, {change.speed, {}, found.change.delay}, false, &unused);
  if (error == noErr) found.last = last;
  return error;
}

bool MediaCopy::canShare() const {
  return mode_ == byReference && !isForOthers_ && isMedia(from_) && isMedia(to_) &&
         ((*to_)->mediaType == 'soun' || namesChapters((*to_)->track)) && (*from_)->handler &&
         (*to_)->handler && (*from_)->timeScale == (*to_)->timeScale && (*to_)->displayEndTime > 0;
}

std::vector<SamplesThere> MediaCopy::findThere(std::int32_t first, std::int32_t last) {
  if (!canShare()) return {};
  const ComponentInstance from = (*from_)->handler;
  const OwnedHandle owned(QRMemNewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  std::int32_t index = 0;
  TimeValue64 time = 0;
  Owned<KMSampleTable> table;
  if (!owned || MediaSampleNumToDecodeTime(from, first, &time, nullptr) != noErr ||
      MediaCopyMutableSampleTable(from, &time, nullptr, Handle{owned}, &index, 1, nullptr, 1, table.out()) !=
          noErr ||
      chooseDataRef(description) != noErr)
    return {};
  return findSamplesThere(from, first, last, (*to_)->handler, description);
}

OSErr MediaCopy::copySamples(std::int32_t first, std::int32_t last, const Change& change, bool isNewStretch,
                             std::int32_t* firstThere) {
  const ComponentInstance from = (*from_)->handler;
  const LateSample& late = change.late;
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
    if (error == noErr && mode_ == withData) error = copyData(fromIndex, description, table);
    if (error == noErr && mode_ == byReference) {
      std::int64_t size = 0;
      error = static_cast<OSErr>(MediaSTGetSizeOfSamples64(from, first, count, &size));
      if (error == noErr) error = report(size);
    }
    if (error == noErr && late.number >= first && late.number < first + count)
      error = showLater(table, late.number - first, late.by, landing < 0 && late.number == first,
                        !(*from_)->hasDisplayOffsets);
    if (error == noErr && late.number == first && writesTimeCode())
      error = countFromLateSample(late, description, table);
    const bool isSound = (*to_)->mediaType == 'soun';
    if (error == noErr)
      error = setTimeScale(table, time, (*to_)->timeScale, change.speed, isSound ? description : nullptr);
    if (error == noErr && change.hasBreak && landing < 0) error = followOthers(table);
    if (error == noErr) error = showAllLater(table, change.delay, isNewStretch && landing < 0);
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

OSErr MediaCopy::copyData(std::int16_t fromIndex, SampleDescriptionHandle description, KMSampleTable table) {
  if (hasSeveralEncoders_) {
    auto* const image = reinterpret_cast<ImageDescriptionHandle>(description);
    const std::string sets = parameterSetsOf(image);
    if (!sets.empty()) return copyFrames(fromIndex, image, sets, table);
  }
  if (place_) return placeData(table);
  ComponentInstance from = nullptr, to = nullptr;
  OSErr error = openData(fromIndex, (*description)->dataRefIndex, &from, &to);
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

// Each frame with the parameter sets of its encoder.
OSErr MediaCopy::copyFrames(std::int16_t fromIndex, ImageDescriptionHandle description,
                            const std::string& sets, KMSampleTable table) {
  const auto setsSize = static_cast<std::uint32_t>(sets.size());
  ComponentInstance from = nullptr, to = nullptr;
  const std::int16_t toIndex = (*description)->dataRefIndex;
  OSErr error = place_ ? OSErr{noErr} : openData(fromIndex, toIndex, &from, &to);
  std::vector<KMSampleTableEntry> entries;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    if (error != noErr) return error;
    const std::uint32_t size = entry.dataSize / std::max(entry.numberOfSamples, 1u);
    entries.push_back(entry);
    entries.back().dataSize += entry.numberOfSamples * setsSize;
    for (std::uint32_t i = 0; error == noErr && i < entry.numberOfSamples; ++i) {
      std::int64_t place = 0;
      const std::int64_t start = entry.dataOffset + std::int64_t{i} * size;
      if (place_) {
        place = *place_;
        *place_ += size + setsSize;
      } else {
        char head[frameHeadSize] = {};
        const std::uint32_t headSize = std::min(size, static_cast<std::uint32_t>(sizeof head));
        error = static_cast<OSErr>(DataHScheduleData64(from, head, &start, headSize, 0, nullptr, nullptr));
        const std::uint32_t before = std::min(placeForParameterSets({head, headSize}, description), size);
        std::int64_t unused = 0;
        if (error == noErr && before > 0) error = copyBytes(from, to, start, before, &place);
        if (error == noErr) error = addBytes(sets, toIndex, before > 0 ? &unused : &place);
        if (error == noErr) error = copyBytes(from, to, start + before, size - before, &unused);
      }
      if (i == 0) entries.back().dataOffset = place;
    }
  }
  return error == noErr ? replaceEntries(table, entries) : error;
}

OSErr MediaCopy::openData(std::int16_t fromIndex, std::int16_t toIndex, ComponentInstance* from,
                          ComponentInstance* to) const {
  auto error = static_cast<OSErr>(MediaGetDataHandler((*from_)->handler, fromIndex, from));
  if (error == noErr) error = static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, toIndex, to));
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(*from));
  return error == noErr ? moveMissingData(to_, toIndex) : error;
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

void MediaCopy::closeStretch() { copied_.push_back({INT32_MAX, 0, 0, INT32_MAX, {fixedOne}, 0}); }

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
  const bool isOfDestination = operation == progressPaste || operation == progressAddMovieSelection;
  const Movie reporting = client_.value_or(isOfDestination ? to : from);
  if (reporting && CallKMProgressProc_priv(reporting, amount) != noErr) return stoppedByProgress;
  return isMedia(from_) && isMedia(to_) ? OSErr{noErr} : invalidMedia;
}
