#include "editing/edit_list.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editing/coming_media.h"
#include "editing/editing.h"
#include "editing/last_picture.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/limited.h"
#include "host/memory.h"
#include "kinemo/arithmetic.h"
#include "kinemo/calls/media_handler.h"
#include "movie/ask_handler.h"
#include "movie/chapters.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"

namespace {

constexpr std::int32_t spareEdits = 10;

constexpr Size sizeFor(std::int32_t count) {
  return static_cast<Size>(sizeof(TrackEditEntry)) * (Size{count} + 1);
}

// Whether cuts can lie between two samples of a sound, of which the later one begins the edit then.
bool isCutBetweenSamples(Track track, Fixed rate) {
  const Media media = (*track)->media;
  const TimeScale scale = (*(*track)->movie)->timeScale;
  return isMedia(media) && (*media)->mediaType == 'soun' && (rate == 0 || rate == fixedOne) && scale > 0 &&
         (*media)->timeScale > scale && (*media)->timeScale % scale != 0;
}

// A place in the media: the first whole unit behind a cut, and what TrackEditEntry::cut says of it.
struct MediaPlace {
  TimeValue64 mediaTime;
  std::int32_t cut = 0;
};

// How far before its media time an edit of such a sound begins. Where nobody has kept it, the media counts as cut at
// moments from its own beginning on.
TimeValue64 cutBefore(Track track, const TrackEditEntry& edit) {
  if (edit.cut != 0) return std::abs(edit.cut) - 1;
  const Media media = (*track)->media;
  const TimeValue64 scale = (*(*track)->movie)->timeScale;
  const TimeValue64 start = mediaToTrackTime(media, edit.mediaTime, fixedOne);
  return (scale - start % scale * ((*media)->timeScale % scale) % scale) % scale;
}

// What plays so long after the beginning of an edit that has media. What a cut between two samples leaves is kept, so
// that it does not add up.
MediaPlace placeAfter(Track track, const TrackEditEntry& edit, TimeValue64 offset) {
  const Media media = (*track)->media;
  if (offset == 0) return {edit.mediaTime, edit.cut};
  if (!isMedia(media)) return {edit.mediaTime + offset};
  if (!isCutBetweenSamples(track, edit.mediaRate))
    return {edit.mediaTime + trackToMediaTime(track, offset, edit.mediaRate)};
  const TimeValue64 scale = (*(*track)->movie)->timeScale;
  const TimeValue64 all = std::min(limitedProduct(offset, (*media)->timeScale), INT64_MAX - scale);
  const TimeValue64 passed = all - cutBefore(track, edit);
  const TimeValue64 units = (passed + scale - 1) / scale;
  return {edit.mediaTime + units, static_cast<std::int32_t>(units * scale - passed + 1)};
}

TimeValue64 mediaTimeAfter(Track track, const TrackEditEntry& edit, TimeValue64 offset) {
  return placeAfter(track, edit, offset).mediaTime;
}

// Where the media goes on then. The last moment may show only the beginning of a unit of the media.
TimeValue64 mediaEndAfter(Track track, const TrackEditEntry& edit, TimeValue64 offset) {
  return std::max(mediaTimeAfter(track, edit, offset), mediaTimeAfter(track, edit, offset - 1) + 1);
}

// Whether the media would come further than the edit does, if it went on at `mediaTime` after the offset. Then the next
// picture would be shown at the end, or whatever is added to the media.
bool endsLater(Track track, const TrackEditEntry& edit, TimeValue64 offset, TimeValue64 mediaTime) {
  const auto last = [&](TimeValue64 begin, TimeValue64 duration) {
    return begin + trackToMediaTime(track, duration - 1, edit.mediaRate);
  };
  return (*(*track)->media)->mediaType != 'soun' && offset < edit.trackDuration &&
         last(mediaTime, edit.trackDuration - offset) > last(edit.mediaTime, edit.trackDuration);
}

// Edits begin with whole units of the media, and one can be a picture of a 24th of a second. What is rounded at
// a cut stays, so that after many cuts the track would have left the others behind.
struct MediaUnit : MediaPlace {
  TimeValue64 end;  // in the time of the edit, of what is left of it; the same time when it just begins
};

MediaUnit unitAfter(Track track, const TrackEditEntry& edit, TimeValue64 offset) {
  constexpr double moment = 0.001;  // in seconds: that much nobody notices
  constexpr double exactNumbers = 1LL << 52;
  const Media media = (*track)->media;
  if (!isMedia(media) || isCutBetweenSamples(track, edit.mediaRate))
    return {placeAfter(track, edit, offset), offset};
  const double scale = (*(*track)->movie)->timeScale, mediaScale = (*media)->timeScale;
  const double speed = edit.mediaRate == 0 ? 1 : edit.mediaRate / 65536.0;
  const double length = scale / (mediaScale * speed);  // of a unit
  const double units = static_cast<double>(offset) / length, nearest = std::round(units);
  if (!(length > 0 && length < exactNumbers && units < exactNumbers))
    return {placeAfter(track, edit, offset), offset};
  if (std::abs(units - nearest) * length <= std::max(moment * scale, 0.5)) {
    const TimeValue64 begin = edit.mediaTime + static_cast<TimeValue64>(nearest);
    const TimeValue64 shown = mediaTimeAfter(track, edit, offset);
    if (!endsLater(track, edit, offset, begin)) return {{pictureNear(track, begin, shown)}, offset};
    // Where units are longer than a moment, all would be late by one: what is left of this one is shown first.
    if (length <= 1) return {{std::min(begin, shown)}, offset};
  }
  const double whole = std::floor(units);
  const TimeValue64 mediaTime = edit.mediaTime + static_cast<TimeValue64>(whole);
  const TimeValue64 end = std::llround((whole + 1) * length);
  return {{mediaTime}, endsLater(track, edit, end, mediaTime + 1) ? end + 1 : end};
}

// The rest of an edit. There is nothing to play behind the end of the media.
TrackEditEntry restOf(Track track, const TrackEditEntry& edit, TimeValue64 offset, const MediaPlace& place) {
  if (isYetToCome(edit)) return restOfPlace(track, edit, offset);
  TrackEditEntry rest{static_cast<TimeValue>(edit.trackDuration - offset), -1, edit.mediaRate};
  if (edit.mediaTime < 0) return rest;
  const Media media = (*track)->media;
  if (isMedia(media) && place.mediaTime > (*media)->displayEndTime) return rest;
  rest.mediaTime = place.mediaTime;
  rest.cut = place.cut;
  return rest;
}

// What plays behind a cut. A picture that is cut in two has an edit for its rest, and there is a next one then.
struct Rest {
  TrackEditEntry first, next;
};

Rest restAfter(Track track, const TrackEditEntry& edit, TimeValue64 offset) {
  const MediaUnit unit = unitAfter(track, edit, offset);
  Rest rest{restOf(track, edit, offset, unit), {0, -1, fixedOne}};
  if (rest.first.mediaTime < 0 || unit.end <= offset || unit.end >= edit.trackDuration ||
      mediaTimeAfter(track, edit, edit.trackDuration - 1) == unit.mediaTime)
    return rest;
  rest.first.trackDuration = static_cast<TimeValue>(unit.end - offset);
  rest.next = restOf(track, edit, unit.end, {unit.mediaTime + 1});
  return rest;
}

// Nobody cuts out less than a moment of the movie, nor pastes it. Where so little of a sound is left out or comes twice,
// that is due to rounding, as at the end of a file behind which another one goes on, and would be heard as a click.
// In the time of the media; 0 for all else.
TimeValue64 leastCutOfSound(Track track, Fixed rate) {
  constexpr TimeValue64 inSecond = 200;  // sound that moves further could be noticed beside the picture
  const Media media = (*track)->media;
  if (!isMedia(media) || (*media)->mediaType != 'soun' || (rate != 0 && rate != fixedOne)) return 0;
  const TimeValue64 scale = std::max<TimeValue64>((*(*track)->movie)->timeScale, inSecond);
  return std::max<TimeValue64>((*media)->timeScale / scale, isCutBetweenSamples(track, rate) ? 2 : 0);
}

TrackEditEntry joined(const TrackEditEntry& first, const TrackEditEntry& second) {
  return {limitedTimeValue(TimeValue64{first.trackDuration} + second.trackDuration), first.mediaTime,
          second.mediaRate, first.cut};
}

// Whether both can be one edit: they play nothing, or the media goes on at the same speed.
bool canBeOne(Track track, const TrackEditEntry& first, const TrackEditEntry& second) {
  if (isYetToCome(first) || isYetToCome(second)) return false;
  if (first.mediaTime < 0 || second.mediaTime < 0) return first.mediaTime < 0 && second.mediaTime < 0;
  if (first.mediaRate != second.mediaRate) return false;
  // Films can have thousands of edits, and what follows asks the media.
  const MediaPlace place = placeAfter(track, first, first.trackDuration);
  const TimeValue64 end = place.mediaTime;
  if (std::abs(second.mediaTime - end) > mediaTimeAfter(track, first, 1) - first.mediaTime + 1) return false;
  // A sound that was cut out goes on only in its very place.
  if (second.cut > 0 && place.cut > 0) return second.mediaTime == end && second.cut == place.cut;
  if (std::abs(second.mediaTime - end) < leastCutOfSound(track, first.mediaRate)) return true;
  const MediaUnit next = unitAfter(track, joined(first, second), first.trackDuration);
  if (second.mediaTime != next.mediaTime) return false;
  // An edit that keeps the last picture has to stay one.
  const EditWithEnd parted = endingAsBefore(track, second, joined(first, second));
  if (parted.end.trackDuration > 0 || parted.edit.mediaTime != first.mediaTime) return false;
  if (next.end == first.trackDuration) return true;
  // Both play parts of one unit, and the joined edit still finds that one where the second began.
  return TimeValue64{first.trackDuration} + second.trackDuration <= next.end && second.mediaTime == end;
}

// The speed of what lasts `now` in place of `old`. Whoever makes a part longer and takes that back wants the normal speed
// again, which the rounded one in between only tells nearly.
Fixed scaledRate(Fixed rate, TimeValue old, TimeValue now) {
  const Fixed scaled = FixMulDiv(rate, old, now);
  const TimeValue64 away = std::abs(TimeValue64{scaled} - fixedOne);
  const bool isNormal = rate != fixedOne && 2 * away * now <= TimeValue64{old} + now;
  return isNormal ? fixedOne : scaled;
}

struct ScaleChange {
  TimeScale from, to;
};

// Gives edits other durations and speeds, and lets each end with the same picture as before: what is rounded, up in a
// coarser scale, can last for many moments of a finer one. The first ones of the list are `room` for what that needs.
// Each edit ends where its old end moves to, so that what is rounded does not add up; some may be too short then. Answers
// how many there are.
template <typename EndOf, typename RateOf>
std::int32_t retimeEdits(std::span<TrackEditEntry> edits, std::size_t room, Track track,
                         const ScaleChange& scale, const EndOf& endOf, const RateOf& rateOf) {
  TimeValue64 oldEnd = 0, newEnd = 0;
  std::size_t count = 0;
  for (std::size_t i = room; i < edits.size(); ++i) {
    TrackEditEntry old = edits[i];
    const TimeValue64 lastSeen = lastSeenOf(track, old, scale.from);
    while (i + 1 < edits.size() && takeLastPicture(track, edits[i + 1], scale.from, lastSeen, &old)) ++i;
    const bool isLast = i + 1 == edits.size();
    oldEnd += old.trackDuration;
    const TimeValue64 start = std::exchange(newEnd, endOf(limitedTimeValue(oldEnd), isLast));
    if (start == newEnd) continue;
    const auto duration = static_cast<TimeValue>(newEnd - start);
    const std::int32_t cut = scale.from == scale.to ? old.cut : 0;
    EditWithEnd now{{duration, old.mediaTime, rateOf(old, duration, isLast), cut}, {}};
    if (count < i) now = endingWith(track, now.edit, scale.to, lastSeen);
    edits[count++] = now.edit;
    if (now.end.trackDuration > 0) edits[count++] = now.end;
  }
  return static_cast<std::int32_t>(count);
}

// A track does not end with nothing. Where more is expected, that comes after it.
void dropEmptyEnd(Track track) {
  TrackEdits& edits = (*track)->edits;
  bool isShorter = false;
  while (edits.count > 0) {
    const TrackEditEntry last = trackEdits(track)[edits.count - 1];
    if (last.mediaTime >= 0 && last.trackDuration > 0) break;
    putBehindEnd(track, last);
    (*track)->duration -= last.trackDuration;
    --edits.count;
    isShorter = true;
  }
  edits.changed();
  if (isShorter) AdjustMovieDuration_priv((*track)->movie);
  trimEditList_priv(track);
}

}  // namespace

TimeValue64 pictureNear(Track track, TimeValue64 mediaTime, TimeValue64 shown) {
  const Media media = (*track)->media;
  if (shown <= mediaTime || !isMedia(media) || (*media)->mediaType == 'soun' || !(*media)->handler)
    return mediaTime;
  TimeValue64 appears = 0, stays = 0;
  std::int32_t sample = 0;
  if (MediaMediaDisplayTimeToSampleNum((*media)->handler, &mediaTime, &sample, &appears, &stays) != noErr)
    return mediaTime;
  const TimeValue64 next = appears + stays;
  return next <= shown && next < (*media)->displayEndTime ? next : mediaTime;
}

OSErr addSplitSpace_priv(Track track, std::int32_t count) {
  const Handle list = (*track)->edits.list;
  std::int32_t behind = 0;
  if (const OSErr error = countPlacesBehind(track, count, &behind)) return error;
  const std::int32_t needed = (*track)->edits.count + count + behind;
  if (QRMemGetHandleSize(list) >= sizeFor(needed)) return noErr;
  if (QRMemSetHandleSize(list, sizeFor(needed + spareEdits)) == noErr) return noErr;
  return QRMemSetHandleSize(list, sizeFor(needed));
}

void trimEditList_priv(Track track) {
  const Size enough = sizeFor((*track)->edits.count + spareEdits);
  const Handle list = (*track)->edits.list;
  if (QRMemGetHandleSize(list) > enough) QRMemSetHandleSize(list, enough);
}

TrackEditEntry* openEditList(Track track, std::int32_t index, std::int32_t count) {
  TrackEditEntry* const edits = trackEdits(track);
  TrackEditEntry* const end = edits + (*track)->edits.count;
  std::copy_backward(edits + index, end, end + count);
  (*track)->edits.count += count;
  (*track)->edits.changed();
  return edits + index;
}

std::int32_t SplitTrackAt_priv(Track track, TimeValue time) {
  showPlacesUntil(track, time);
  // Most edits are appended.
  const bool isAtEnd = time >= (*track)->duration;
  TimeValue64 start = isAtEnd ? (*track)->duration : 0;
  std::int32_t index = isAtEnd ? (*track)->edits.count : 0;
  for (; index < (*track)->edits.count && start < time; ++index) {
    const TrackEditEntry edit = trackEdits(track)[index];
    const TimeValue64 end = start + edit.trackDuration;
    if (time < end) {
      const TimeValue64 offset = time - start;
      const Rest rest = restAfter(track, edit, offset);
      const bool hasNext = rest.next.trackDuration > 0;
      const EditWithEnd last = endingAsBefore(track, edit, hasNext ? rest.next : rest.first);
      openEditList(track, index, 1)->trackDuration = static_cast<TimeValue>(offset);
      std::int32_t i = index + 1;
      trackEdits(track)[i] = hasNext ? rest.first : last.edit;
      if (hasNext) *openEditList(track, ++i, 1) = last.edit;
      if (last.end.trackDuration > 0) *openEditList(track, ++i, 1) = last.end;
      return index + 1;
    }
    start = end;
  }
  if (start >= time) return index;
  *openEditList(track, index, 1) = {static_cast<TimeValue>(time - start), -1, fixedOne};
  (*track)->duration = time;
  return index + 1;
}

EditRange SplitTrackAround(Track track, TimeValue start, TimeValue end) {
  const std::int32_t behind = SplitTrackAt_priv(track, end), count = (*track)->edits.count;
  const std::int32_t first = SplitTrackAt_priv(track, start);
  return {first, behind + (*track)->edits.count - count};
}

void consolidateEdits_priv(Track track) {
  TrackEditEntry* const edits = trackEdits(track);
  TrackEditEntry* end = edits;
  std::for_each(edits, edits + (*track)->edits.count, [&](const TrackEditEntry edit) {
    if (edit.trackDuration <= 0) return;
    if (end != edits && canBeOne(track, end[-1], edit)) {
      end[-1] = joined(end[-1], edit);
    } else {
      *end++ = edit;
    }
  });
  (*track)->edits.count = static_cast<std::int32_t>(end - edits);
  dropEmptyEnd(track);
}

void consolidateLastEdits(Track track) {
  std::int32_t& count = (*track)->edits.count;
  TrackEditEntry* const end = trackEdits(track) + count;
  if (count > 1 && canBeOne(track, end[-2], end[-1])) {
    end[-2] = joined(end[-2], end[-1]);
    --count;
  }
  dropEmptyEnd(track);
}

OSErr InsertIntoTrack_priv(Track track, TimeValue time, TimeValue duration, TimeValue64 mediaTime, Fixed rate,
                           std::int32_t cut) {
  if (!isValid(track)) return invalidTrack;
  const TimeValue64 newDuration = TimeValue64{std::max((*track)->duration, time)} + duration;
  OSErr error = noErr;
  if (duration <= 0 || newDuration > INT32_MAX) error = badDuration;
  if (error == noErr && time < 0) error = noSampleAtTime;
  if (error == noErr) error = addSplitSpace_priv(track, 4);
  if (error != noErr) {
    return recorded(error);
  }
  const bool movesOthers = time < (*track)->duration;
  *openEditList(track, SplitTrackAt_priv(track, time), 1) = {duration, mediaTime, rate, cut};
  (*track)->duration = static_cast<TimeValue>(newDuration);
  if (movesOthers) forgetChapterList((*track)->movie);
  return editedTrackSegment_priv(track, time, duration);
}

OSErr ScaleTrackEdits_priv(Track track, TimeValue start, TimeValue duration, TimeValue newDuration) {
  if (start >= (*track)->duration && !isExpectingMedia(track)) return noErr;
  if (const OSErr error = addSplitSpace_priv(track, 6)) return error;
  showPlacesUntil(track, limitedTimeValue(TimeValue64{start} + duration));
  // Each of them may need one for its last picture.
  if (const OSErr error = addSplitSpace_priv(track, (*track)->edits.count + 12)) {
    consolidateLastEdits(track);
    return error;
  }
  const TimeValue inTrack = std::min(duration, (*track)->duration - start);
  newDuration = FixMulDiv(newDuration, inTrack, duration);
  const TimeValue64 trackDuration = TimeValue64{(*track)->duration} + newDuration - inTrack;
  if (trackDuration > INT32_MAX) {
    consolidateLastEdits(track);
    return badDuration;
  }
  const auto [first, behind] = SplitTrackAround(track, start, start + inTrack);
  const std::int32_t count = behind - first;
  const TimeScale scale = (*(*track)->movie)->timeScale;
  const auto endOf = [&](TimeValue oldEnd, bool) -> TimeValue64 {
    return FixMulDiv(oldEnd, newDuration, inTrack);
  };
  const auto rateOf = [&](const TrackEditEntry& edit, TimeValue now, bool isLast) {
    return isLast ? scaledRate(edit.mediaRate, edit.trackDuration, now)
                  : scaledRate(edit.mediaRate, inTrack, newDuration);
  };
  TrackEditEntry* const edits = openEditList(track, first, count);
  const std::int32_t left =
      retimeEdits({edits, static_cast<std::size_t>(2 * count)}, static_cast<std::size_t>(count), track,
                  {scale, scale}, endOf, rateOf);
  std::copy(edits + 2 * count, trackEdits(track) + (*track)->edits.count, edits + left);
  (*track)->edits.count -= 2 * count - left;
  (*track)->duration = static_cast<TimeValue>(trackDuration);
  consolidateEdits_priv(track);
  forgetChapterList((*track)->movie);
  return noErr;
}

TimeValue64 durationInScale(TimeValue duration, TimeScale from, TimeScale to) {
  return std::max<TimeValue64>(convertedToScale(duration, from, to), duration > 0 ? 1 : 0);
}

std::int32_t convertEdits(std::span<TrackEditEntry> edits, std::size_t room, TimeScale from, TimeScale to,
                          Track track) {
  const auto endOf = [&](TimeValue oldEnd, bool isLast) {
    return isLast ? durationInScale(oldEnd, from, to) : convertedToScale(oldEnd, from, to);
  };
  const auto rateOf = [](const TrackEditEntry& edit, TimeValue, bool) { return edit.mediaRate; };
  return retimeEdits(edits, room, track, {from, to}, endOf, rateOf);
}

void convertRates(std::span<TrackEditEntry> edits, TimeScale from, TimeScale to) {
  const Fixed factor = FixDiv(from, to);
  for (TrackEditEntry& edit : edits) {
    edit.cut = 0;
    if (!isYetToCome(edit)) edit.mediaRate = FixMul(edit.mediaRate, factor);
  }
}

void convertPreload(TrackPreload* preload, TimeScale from, TimeScale to) {
  constexpr TimeValue wholeTrack = -1;
  if (preload->time == wholeTrack) return;
  preload->time = limitedTimeValue(convertedToScale(preload->time, from, to));
  preload->duration = limitedTimeValue(convertedToScale(preload->duration, from, to));
}

std::vector<EditPiece> editsBetween(Track track, TimeValue64 start, TimeValue64 end) {
  std::vector<EditPiece> pieces;
  // Long films are copied in many short pieces.
  const std::int32_t first = GetTrackEditIndex_priv(track, limitedTimeValue(start));
  TimeValue editsStart = 0;
  dropError("a track without edits begins at 0",
            GetTrackEditInfo_priv(track, first, &editsStart, nullptr, nullptr, nullptr, nullptr));
  TimeValue64 editStart = editsStart;
  for (std::int32_t i = std::max(first - 1, 0); i < (*track)->edits.count && editStart < end; ++i) {
    const TrackEditEntry edit = trackEdits(track)[i];
    const TimeValue64 editEnd = editStart + edit.trackDuration;
    const TimeValue64 from = std::max(start, editStart), to = std::min(end, editEnd);
    if (from < to) {
      const TimeValue64 offset = from - editStart;
      EditPiece piece{restOf(track, edit, offset, placeAfter(track, edit, offset)), offset > 0, -1, from, -1};
      piece.trackDuration = static_cast<TimeValue>(to - from);
      if (piece.mediaTime >= 0) {
        piece.mediaEnd = mediaEndAfter(track, edit, to - editStart);
        piece.lastSeen = mediaTimeAfter(track, edit, to - 1 - editStart);
      }
      pieces.push_back(piece);
    }
    editStart = editEnd;
  }
  return pieces;
}

MediaStretch shownStretch(Media media, const EditPiece& piece) {
  const bool isBackward = piece.mediaRate < 0;
  const TimeValue64 start = isBackward ? piece.lastSeen : piece.mediaTime,
                    end = isBackward ? piece.mediaTime + 1 : piece.mediaEnd;
  const TimeValue64 mediaStart = (*media)->displayStartTime, mediaEnd = (*media)->displayEndTime;
  return {std::max(std::min({start, end - 1, mediaEnd - 1}), mediaStart),
          std::max(std::min(end, mediaEnd), mediaStart + 1)};
}

std::int32_t cutElsewhere(Track from, const EditPiece& edit, Track to) {
  const Media source = (*from)->media, destination = (*to)->media;
  const bool isSame = isMedia(source) && isMedia(destination) &&
                      (*source)->timeScale == (*destination)->timeScale &&
                      (*(*from)->movie)->timeScale == (*(*to)->movie)->timeScale;
  if (!isSame || edit.mediaTime < 0 || !isCutBetweenSamples(from, edit.mediaRate)) return 0;
  if (edit.cut != 0) return edit.cut;
  const auto cut = static_cast<std::int32_t>(cutBefore(from, edit) + 1);
  return edit.start == 0 ? -cut : cut;
}

std::vector<EditPiece> cutOut(Track track, TimeValue64 start, TimeValue64 end) {
  std::vector<EditPiece> pieces;
  for (const EditPiece& piece : editsBetween(track, start, end)) {
    const TimeScale scale = (*(*track)->movie)->timeScale;
    if (pieces.empty() || !takeLastPicture(track, piece, scale, pieces.back().lastSeen, &pieces.back()))
      pieces.push_back(piece);
  }
  if (pieces.empty()) return pieces;
  // What the last moment leaves of a sound is wanted when another one follows.
  EditPiece& last = pieces.back();
  const TimeValue64 left = leastCutOfSound(track, last.mediaRate),
                    mediaEnd = left > 0 ? (*(*track)->media)->displayEndTime : 0;
  if (last.mediaTime >= 0 && last.mediaEnd < mediaEnd && mediaEnd - last.mediaEnd < left)
    last.mediaEnd = mediaEnd;

  TrackEdit edit{};
  const std::int32_t index = GetTrackEditIndex_priv(track, limitedTimeValue(start));
  if (!pieces[0].startsInside || pieces[0].mediaTime < 0 || getTrackEdit(track, index, &edit) != noErr)
    return pieces;
  const Rest rest = restAfter(track, trackEdits(track)[index - 1], start - edit.start);
  EditPiece& first = pieces[0];
  first.mediaTime = rest.first.mediaTime;
  first.cut = rest.first.cut;
  const TimeValue shown = rest.first.trackDuration;
  if (rest.next.trackDuration == 0 || shown >= first.trackDuration || first.lastSeen == first.mediaTime)
    return pieces;
  EditPiece next = first;
  next.mediaTime = rest.next.mediaTime;
  next.trackDuration -= shown;
  next.start += shown;
  first.trackDuration = shown;
  first.mediaEnd = next.mediaTime;
  first.lastSeen = first.mediaTime;
  pieces.insert(pieces.begin() + 1, next);
  return pieces;
}

// --- Telling everybody

OSErr editedTrackSegment_priv(Track track, TimeValue start, TimeValue duration) {
  const Movie movie = (*track)->movie;
  coverageChanged(movie);
  if ((*track)->stateFlags & trackWasLeftOut) areaChanged(track);
  (*track)->edits.changed();
  // Else all tracks of a film would be asked while each of them is opened.
  if ((*track)->duration != (*movie)->duration) AdjustMovieDuration_priv(movie);
  BumpTrackSeed_priv(track);
  if ((*track)->stateFlags & trackDefersEditNotice) {
    (*track)->stateFlags |= trackWasEdited;
    return noErr;
  }
  invalidateMovieTimeTableValidityInfo(movie);
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  const OSErr error = ifAnswered(MediaTrackEditedAtTime(handler, start, duration));
  // What holds sound and pictures in one may only now have something to be heard.
  bool isMixed = false;
  const bool isNew = start == 0 && duration > 0 && duration == (*track)->duration;
  if (!isNew || MediaHasCharacteristic(handler, 'mpeg', &isMixed) != noErr || !isMixed) return error;
  const OSErr soundError = sendAudioContextToMediaHandler(movie, track, (*track)->media);
  return error == noErr ? soundError : error;
}

DeferredEditNotice::DeferredEditNotice(Track track) : track_(track) {
  (*track)->stateFlags |= trackDefersEditNotice;
  ++(*track)->refCount;
}

DeferredEditNotice::~DeferredEditNotice() {
  const bool wasEdited = (*track_)->stateFlags & trackWasEdited;
  (*track_)->stateFlags &= static_cast<std::uint16_t>(~(trackDefersEditNotice | trackWasEdited));
  if (wasEdited)
    dropError("the edits are made, whatever the media says of them",
              editedTrackSegment_priv(track_, 0, (*track_)->duration));
  InternalDisposeTrack_priv(track_);
}
