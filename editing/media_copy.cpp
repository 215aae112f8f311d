#include "editing/media_copy.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "editing/sample_times.h"
#include "editing/shared_data_refs.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/sample_table.h"
#include "movie/chapters.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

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

// How long a piece of sound plays in its movie until this time of its media, where two edits met. Nothing where it would
// lie beside its place from there on. The destination has the piece so much later.
std::optional<TimeValue64> momentsUntil(Media media, const EditPiece& piece, TimeValue64 time,
                                        TimeValue64 later) {
  const TimeValue64 unit = (*media)->timeScale, scale = (*(*(*media)->track)->movie)->timeScale;
  const TimeValue64 passed = (time - piece.mediaTime) * scale;
  // The sound tells it only as nearly as one of its samples. A moment can be hardly longer than that: then it counts where
  // the destination was cut.
  const TimeValue64 cut = (time + later) * scale / unit - (piece.mediaTime + later) * scale / unit;
  const TimeValue64 lasts = std::abs(passed - cut * unit) < scale ? cut : (passed + unit / 2) / unit;
  return std::abs(passed - lasts * unit) > 2 * scale ? std::nullopt : std::optional(lasts);
}

// Ends the piece at this time of its media, and answers the rest of it. Where one of the two has no moment there is only
// the other.
std::optional<EditPiece> partAt(TimeValue64 time, TimeValue64 lasts, EditPiece* piece) {
  EditPiece rest = *piece;
  rest.mediaTime = time;
  rest.cut = 0;
  if (lasts <= 0) {
    *piece = rest;
    return std::nullopt;
  }
  piece->mediaEnd = time;
  piece->lastSeen = time - 1;
  if (lasts >= piece->trackDuration) return std::nullopt;
  piece->trackDuration = static_cast<TimeValue>(lasts);
  rest.trackDuration -= piece->trackDuration;
  rest.start += piece->trackDuration;
  return rest;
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

std::vector<EditPiece> MediaCopy::piecesBetween(Track track, TimeValue start, TimeValue end) {
  std::vector<EditPiece> all;
  for (EditPiece& piece : cutOut(track, start, end)) {
    piece.cut = isMedia(to_) ? cutElsewhere(track, piece, (*to_)->track) : 0;
    all.push_back(piece);
    const bool isNormal = piece.mediaTime >= 0 && (piece.mediaRate == 0 || piece.mediaRate == fixedOne);
    Needed needed{};
    if (!isNormal || !canShare() || findNeeded(piece.mediaTime, piece.mediaEnd, &needed) != noErr) continue;
    TimeValue64 later = 0;  // by how much the destination has the last part later
    for (const SamplesThere& part : findThere(needed.first, needed.last)) {
      TimeValue64 time = 0, timeThere = 0;
      if (MediaSampleNumToDecodeTime((*from_)->handler, part.first, &time, nullptr) != noErr ||
          MediaSampleNumToDecodeTime((*to_)->handler, part.there, &timeThere, nullptr) != noErr)
        break;
      const TimeValue64 laterBefore = std::exchange(later, timeThere - time);
      EditPiece& before = all.back();
      if (time <= before.mediaTime || time >= before.mediaEnd) continue;
      const std::optional<TimeValue64> lasts = momentsUntil(from_, before, time, laterBefore);
      if (!lasts) continue;
      if (const std::optional<EditPiece> next = partAt(time, *lasts, &before)) all.push_back(*next);
    }
  }
  return all;
}

std::set<std::int16_t> MediaCopy::dataRefsBetween(Track track, TimeValue start, TimeValue end) const {
  std::set<std::int16_t> found;
  const OwnedHandle owned(QRMemNewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  for (const EditPiece& piece : cutOut(track, start, end)) {
    const auto [shownFrom, shownUntil] = shownStretch(from_, piece);
    Needed needed{};
    if (!owned || piece.mediaTime < 0 || findNeeded(shownFrom, shownUntil, &needed) != noErr) continue;
    for (std::int32_t next = needed.first; next <= needed.last;) {
      TimeValue64 time = 0;
      Owned<KMSampleTable> table;
      if (getSamples(next, needed.last - next + 1, owned, &time, table.out()) != noErr) break;
      found.insert(std::max<std::int16_t>((*description)->dataRefIndex, 1));
      next += static_cast<std::int32_t>(KMSampleTableGetNumberOfSamples(table));
    }
  }
  return found;
}

OSErr MediaCopy::add(const EditPiece& piece, TimeValue64* mediaTime) {
  *mediaTime = -1;
  const ComponentInstance from = isMedia(from_) ? (*from_)->handler : nullptr,
                          to = isMedia(to_) ? (*to_)->handler : nullptr;
  // The edits of a media that was disposed of, and those of a new one in its place, show nothing.
  if (!from || !to || (*from_)->displayEndTime <= (*from_)->displayStartTime) return noErr;
  const auto [start, end] = shownStretch(from_, piece);
  const bool isBackward = piece.mediaRate < 0;
  const TimeValue64 begin = isBackward ? end - 1 : start;

  Needed needed{};
  // The stretch may begin inside of a sample.
  std::int32_t shown = 0;
  TimeValue64 shownTime = 0, thereTime = 0, thereDuration = 0;
  OSErr error = shownAt(from, begin, &shown, &shownTime, nullptr);
  if (error == noErr) error = findNeeded(start, end, &needed);
  Copied copied{};
  if (error == noErr) error = assureCopied(needed, isBackward ? needed.first : shown, &copied);
  if (error != noErr) return error;
  error = static_cast<OSErr>(
      MediaSampleNumToDisplayTime(to, copied.firstThere + shown - copied.first, &thereTime, &thereDuration));
  if (error != noErr) return error;
  const TimeValue64 skipped = convertedToScale(begin - shownTime, (*from_)->timeScale, (*to_)->timeScale);
  *mediaTime = thereTime + std::min(skipped, thereDuration - 1);
  return (*from_)->hasDisplayOffsets ? lastUntilThere(thereTime + timeThere(end) - timeThere(shownTime))
                                     : noErr;
}

TimeValue64 MediaCopy::timeThere(TimeValue64 displayTime) const {
  return convertedToScale(displayTime + (*from_)->advanceDecodeTime, (*from_)->timeScale, (*to_)->timeScale);
}

// How long the last picture of a stretch stays only those tell that follow it in the source. Without them it can end too
// early, and what is added next would be seen in its place.
OSErr MediaCopy::lastUntilThere(TimeValue64 end) {
  const TimeValue64 missing = end - (*to_)->displayEndTime;
  if (missing <= 0 || missing > INT32_MAX) return noErr;
  // What is decoded behind it would be shown later, too.
  closeStretch();
  const ComponentResult error = MediaSTGrout((*to_)->handler, static_cast<std::int32_t>(missing), nullptr);
  return notImplemented(error) ? OSErr{noErr} : static_cast<OSErr>(error);
}

OSErr MediaCopy::assureCopied(const Needed& needed, std::int32_t shown, Copied* copied) {
  const auto [first, last] = needed;
  // The last stretch is at the destination's end, so that it can be made longer.
  const auto found = std::ranges::find_if(copied_, [&, first = first, last = last](const Copied& stretch) {
    const bool isLast = &stretch == &copied_.back();
    return stretch.first <= first && (last <= stretch.last || (isLast && first <= stretch.last + 1));
  });
  if (found != copied_.end()) {
    std::int32_t unused = 0;
    const OSErr error = last > found->last ? copySamples(found->last + 1, last, &unused) : OSErr{noErr};
    if (error == noErr) found->last = std::max(found->last, last);
    *copied = *found;
    return error;
  }
  // What lies before them in a clip need not be what they build upon.
  if (const std::vector<SamplesThere> there = findThere(first, last);
      !there.empty() && there.back().first <= shown) {
    *copied = {there.back().first, last, there.back().there};
    copied_.push_back(*copied);
    closeStretch();
    return noErr;
  }
  // The last samples there may be shown after others that are decoded later, and were not copied. What
  // comes behind must not be shown among them.
  const ComponentResult extended = MediaSTGrout((*to_)->handler, 0, nullptr);
  if (extended != noErr && !notImplemented(extended)) return static_cast<OSErr>(extended);
  *copied = {first, last, 0};
  const OSErr error = copySamples(first, last, &copied->firstThere);
  if (error == noErr) copied_.push_back(*copied);
  return error;
}

bool MediaCopy::canShare() const {
  return mode_ == byReference && isMedia(from_) && isMedia(to_) &&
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

OSErr MediaCopy::copySamples(std::int32_t first, std::int32_t last, std::int32_t* firstThere) {
  const ComponentInstance from = (*from_)->handler;
  TimeValue64 landing = -1;
  while (first <= last) {
    OSErr error = noErr;
    const OwnedHandle ownedDescription(QRMemNewHandle(0, &error));
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{ownedDescription});
    TimeValue64 time = 0;
    Owned<KMSampleTable> table;
    if (error == noErr) error = getSamples(first, last - first + 1, ownedDescription, &time, table.out());
    if (error != noErr) return error;
    const auto count = static_cast<std::int32_t>(KMSampleTableGetNumberOfSamples(table));
    const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
    error = chooseDataRef(description);
    if (error == noErr && mode_ == withData) error = copyData(fromIndex, description, table);
    if (error == noErr && mode_ == byReference) {
      std::int64_t size = 0;
      error = static_cast<OSErr>(MediaSTGetSizeOfSamples64(from, first, count, &size));
      if (error == noErr) error = report(size);
    }
    if (error == noErr) error = showLater(table, (*from_)->advanceDecodeTime);
    const bool isSound = (*to_)->mediaType == 'soun';
    if (error == noErr) error = setTimeScale(table, time, (*to_)->timeScale, isSound ? description : nullptr);
    if (error == noErr) error = addTable(description, table, landing < 0 ? &landing : &time);
    if (error == noErr && !isMedia(to_)) error = invalidMedia;  // a client who heard of it has disposed of it
    if (error != noErr) return error;
    first += count;
  }
  return sampleAt((*to_)->handler, landing, firstThere);
}

void MediaCopy::closeStretch() { copied_.push_back({INT32_MAX, 0, 0}); }
