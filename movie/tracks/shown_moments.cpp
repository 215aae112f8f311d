#include "movie/shown_moments.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/limited.h"
#include "kinemo/arithmetic.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr ShownMoments always{INT32_MIN, INT64_MAX};

bool changesSpeed(Fixed rate) { return rate != 0 && rate != fixedOne; }

ShownMoments common(const ShownMoments& a, const ShownMoments& b) {
  return {std::max(a.first, b.first), std::min(a.end, b.end)};
}

// After how many moments the media has gone on by a distance, in whichever direction it plays: the opposite of
// playedDuration.
TimeValue64 momentsUntil(const PlayedEdit& edit, TimeValue64 distance) {
  if (distance <= 0) return 0;
  wide time = distance;
  const auto multiplyAndRoundUp = [&time](std::int32_t factor, std::int32_t divisor) {
    std::uint32_t remainder = 0;
    CompMulDivTrunc(&time, factor, divisor, &remainder);
    if (remainder != 0) time = limitedSum(time, 1);
  };
  const bool hasScales = edit.movieScale > 0 && edit.mediaScale > 0;
  if (changesSpeed(edit.rate)) {
    multiplyAndRoundUp(fixedOne, 1);
    if (hasScales) multiplyAndRoundUp(edit.movieScale, edit.mediaScale);
    multiplyAndRoundUp(edit.rate < 0 ? -1 : 1, edit.rate);
    return time;
  }
  if (!hasScales) return time;
  if (edit.mediaScale <= edit.movieScale) {
    multiplyAndRoundUp(edit.movieScale, edit.mediaScale);
    return time;
  }
  // A finer scale rounds up, so the moment behind the time before is the first one.
  std::uint32_t remainder = 0;
  --time;
  CompMulDivTrunc(&time, edit.movieScale, edit.mediaScale, &remainder);
  return limitedSum(time, 1);
}

bool holds(const MediaStretch& stretch, TimeValue64 mediaTime) {
  return stretch.start <= mediaTime && mediaTime < stretch.end;
}

// Whether an edit shows the stretch anew from its beginning, though the one before has just shown it. One that is much
// shorter than a unit of the media cannot say that it goes on inside of that one.
bool beginsAnew(const PlayedEdit& before, const PlayedEdit& edit, const MediaStretch& stretch) {
  const TimeValue64 twice = 2 * (edit.end - edit.start);
  if (playedDuration(twice, edit.movieScale, edit.mediaScale, edit.rate) == 0) return false;
  const TimeValue64 passed =
      playedDuration(before.end - before.start, before.movieScale, before.mediaScale, before.rate);
  return edit.mediaStart == stretch.start && edit.mediaStart != limitedSum(before.mediaStart, passed);
}

// The same beyond the edit, as long as those beside it go on.
ShownMoments momentsAround(Track track, std::int32_t index, const MediaStretch& stretch) {
  const std::int32_t count = (*track)->edits.count;
  PlayedEdit first = playedEdit(track, index), last = first;
  ShownMoments shown = momentsOf(first, stretch);
  for (std::int32_t i = index - 1; i > 0 && shown.first == first.start; --i) {
    const PlayedEdit before = playedEdit(track, i);
    if (before.start == before.end) continue;
    if (!goesOn(before, first, stretch)) break;
    first = before;
    shown.first = momentsOf(first, stretch).first;
  }
  for (std::int32_t i = index + 1; i <= count && shown.end == last.end; ++i) {
    const PlayedEdit next = playedEdit(track, i);
    if (next.start == next.end) continue;
    if (!goesOn(last, next, stretch)) break;
    last = next;
    shown.end = momentsOf(last, stretch).end;
  }
  return shown;
}

// When the active segment lets the track play, or does not, around a moment.
struct Segment {
  ShownMoments moments = always;
  bool plays = true;
};
Segment segmentAt(Track track, TimeValue64 moment, Playable where) {
  const MovieSegment active = (*(*track)->movie)->activeSegment;
  if (where == Playable::everywhere || active.start < 0) return {};
  if (moment < active.start) return {{always.first, active.start}, false};
  if (moment >= active.end) return {{active.end, always.end}, false};
  return {{active.start, active.end}};
}

// A time that a media has no picture for lies before its first one, or behind its last.
MediaStretch withoutPicture(Track track, TimeValue64 mediaTime) {
  const Media media = (*track)->media;
  const TimeValue64 start = isMedia(media) ? (*media)->displayStartTime : 0;
  return mediaTime < start ? MediaStretch{INT64_MIN, start} : MediaStretch{start, INT64_MAX};
}

}  // namespace

TimeValue64 playedDuration(TimeValue64 duration, TimeScale movieScale, TimeScale mediaScale, Fixed rate) {
  if (!changesSpeed(rate)) return convertedToScale(duration, movieScale, mediaScale);
  // Cut off only at the end: a unit of the media can be a whole picture, and at twice the speed each second one would
  // be left out.
  wide time = duration;
  std::uint32_t remainder = 0;
  CompMulDivTrunc(&time, rate, 1, &remainder);
  if (movieScale > 0 && mediaScale > 0) CompMulDivTrunc(&time, mediaScale, movieScale, &remainder);
  return time / fixedOne;
}

PlayedEdit playedEdit(Track track, std::int32_t index) {
  TrackEdit edit{};
  dropError("nothing is played by an edit that is not there", getTrackEdit(track, index, &edit));
  const Media media = (*track)->media;
  const bool hasMedia = isMedia(media);
  return {edit.start,
          edit.end(),
          hasMedia ? edit.mediaTime : -1,
          hasMedia ? (*media)->displayEndTime : 0,
          edit.rate,
          (*(*track)->movie)->timeScale,
          hasMedia ? (*media)->timeScale : 0};
}

TimeValue64 mediaTimeAt(const PlayedEdit& edit, TimeValue64 moment) {
  if (edit.mediaStart < 0) return -1;
  const TimeValue64 passed = playedDuration(moment - edit.start, edit.movieScale, edit.mediaScale, edit.rate);
  return std::min(limitedSum(edit.mediaStart, passed), edit.mediaEnd - 1);
}

ShownMoments momentsOf(const PlayedEdit& edit, const MediaStretch& stretch) {
  const bool isLast = stretch.end >= edit.mediaEnd, isBackward = edit.rate < 0;
  // The first moment that shows a time, or one that the media comes to later.
  const auto firstFrom = [&](TimeValue64 mediaTime) {
    const TimeValue64 distance = isBackward ? limitedDifference(edit.mediaStart, mediaTime)
                                            : limitedDifference(mediaTime, edit.mediaStart);
    return std::min(limitedSum(edit.start, momentsUntil(edit, distance)), edit.end);
  };
  if (isBackward)
    return {isLast ? edit.start : firstFrom(stretch.end - 1),
            stretch.start == INT64_MIN ? edit.end : firstFrom(stretch.start - 1)};
  return {firstFrom(stretch.start), isLast ? edit.end : firstFrom(stretch.end)};
}

bool goesOn(const PlayedEdit& before, const PlayedEdit& edit, const MediaStretch& stretch) {
  return holds(stretch, mediaTimeAt(before, before.end - 1)) &&
         holds(stretch, mediaTimeAt(edit, edit.start)) && !beginsAnew(before, edit, stretch);
}

TimeValue64 firstMomentOf(const PlayedEdit& edit, TimeValue64 mediaTime) {
  return momentsOf(edit, {mediaTime, mediaTime + 1}).first;
}

ShownMoments shownMoments(Track track, TimeValue64 moment, const MediaStretch& stretch, Playable where) {
  const Segment segment = segmentAt(track, moment, where);
  if (!segment.plays) return segment.moments;
  const TimeValue duration = (*track)->duration;
  if (moment < 0) return {always.first, 0};
  const std::int32_t index =
      moment < duration ? GetTrackEditIndex_priv(track, static_cast<TimeValue>(moment)) : 0;
  if (index == 0) return {std::min<TimeValue64>(moment, duration), always.end};
  const PlayedEdit edit = playedEdit(track, index);
  ShownMoments shown =
      edit.mediaStart < 0 ? ShownMoments{edit.start, edit.end} : momentsAround(track, index, stretch);
  // Whoever goes on from here comes on, whatever a handler said of its media.
  shown = {std::min(shown.first, moment), std::max(shown.end, moment + 1)};
  return common(shown, segment.moments);
}

ShownByTrack shownAt(Track track, TimeValue64 moment, Playable where) {
  const TimeValue64 mediaTime = where == Playable::everywhere
                                    ? mediaTimeInWholeTrack(track, moment)
                                    : TrackTimeToMediaDisplayTime_priv(moment, track);
  ShownByTrack shown;
  MediaStretch stretch{};
  TimeValue64 stays = 0;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (mediaTime < 0 || !handler ||
      MediaMediaDisplayTimeToSampleNum(handler, &mediaTime, &shown.sample, &stretch.start, &stays) != noErr) {
    shown.sample = 0;
    stretch = withoutPicture(track, mediaTime);
  } else {
    stretch.end = limitedSum(stretch.start, stays);
  }
  shown.moments = shownMoments(track, moment, stretch, where);
  return shown;
}

bool KMGetPlayedEdit_priv(Track track, TimeValue64 moment, PlayedEdit* edit) {
  if (!isValid(track) || moment > INT32_MAX) return false;
  const std::int32_t index =
      GetTrackEditIndex_priv(track, static_cast<TimeValue>(std::max<TimeValue64>(moment, -1)));
  if (index > 0) *edit = playedEdit(track, index);
  return index > 0 && moment < edit->end;  // a damaged track may claim to be longer than its edits
}

void KMGetShownMoments_priv(Track track, TimeValue64 moment, const MediaStretch* stretch, std::int32_t flags,
                            ShownMoments* moments) {
  if (!moments) return;
  const Playable where = flags & 0x1 ? Playable::everywhere : Playable::inActiveSegment;
  *moments = isValid(track) ? shownMoments(track, moment, *stretch, where) : always;
}
