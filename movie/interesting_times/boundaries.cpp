// The boundaries of one track. Its media handler knows those of the media; a boundary in the movie is the
// first moment at which an edit shows what begins there.
#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/track.h"

namespace {

std::int32_t sampleAt(ComponentInstance handler, TimeValue64 mediaTime) {
  std::int32_t sample = 0;
  const ComponentResult error =
      MediaMediaDisplayTimeToSampleNum(handler, &mediaTime, &sample, nullptr, nullptr);
  return error == noErr ? sample : 0;
}

class Boundaries {
 public:
  Boundaries(Track track, std::int16_t flags, bool forward)
      : track_(track), handler_(GetTrackMediaComponent_priv(track)), flags_(flags), forward_(forward) {}
  TimeValue next(TimeValue time);

 private:
  TimeValue next(const PlayedEdit& edit, TimeValue from, bool edgeOK);
  TimeValue nextSampleForward(const PlayedEdit& edit, TimeValue from);
  TimeValue lastSampleUntil(const PlayedEdit& edit, TimeValue64 time);

  TimeValue64 ask(TimeValue64 mediaTime, bool forward, bool edgeOK);
  bool beginsWith(const PlayedEdit& edit, TimeValue64 boundary) const;

  Track track_;
  ComponentInstance handler_;
  std::int16_t flags_;
  bool forward_;
  bool failed_ = false;
};

TimeValue64 Boundaries::ask(TimeValue64 mediaTime, bool forward, bool edgeOK) {
  const auto flags = static_cast<std::int16_t>((flags_ & ~nextTimeEdgeOK) | (edgeOK ? nextTimeEdgeOK : 0));
  TimeValue64 found = -1;
  const ComponentResult error = MediaNextInterestingTime64(handler_, 1, flags, &mediaTime,
                                                           forward ? fixedOne : -fixedOne, &found, 0, 0, 0);
  if (error == noErr) return found;
  failed_ = true;
  return -1;
}

// Whether what begins at the boundary is what the edit shows first. It may have been cut, but an edit that
// only goes on with it begins nothing.
bool Boundaries::beginsWith(const PlayedEdit& edit, TimeValue64 boundary) const {
  if (boundary < 0) return false;
  const ShownByTrack shown = shownAt(track_, edit.start);
  if (shown.sample == 0) return boundary == edit.mediaStart;
  return shown.moments.first == edit.start && shown.sample == sampleAt(handler_, boundary);
}

// Behind the time.
TimeValue Boundaries::nextSampleForward(const PlayedEdit& edit, TimeValue from) {
  const TimeValue64 boundary = ask(mediaTimeAt(edit, from), true, false);
  if (boundary < 0) return -1;
  const TimeValue64 time = firstMomentOf(edit, boundary);
  return time > from && time < edit.end ? static_cast<TimeValue>(time) : -1;
}

// At the time or before it.
TimeValue Boundaries::lastSampleUntil(const PlayedEdit& edit, TimeValue64 time) {
  if (time < edit.start) return -1;
  const TimeValue64 boundary = ask(mediaTimeAt(edit, time), false, true);
  if (boundary > edit.mediaStart) return static_cast<TimeValue>(firstMomentOf(edit, boundary));
  return beginsWith(edit, boundary) ? static_cast<TimeValue>(edit.start) : -1;
}

TimeValue Boundaries::next(const PlayedEdit& edit, TimeValue from, bool edgeOK) {
  if (flags_ & nextTimeTrackEdit) {
    const bool startCounts = forward_ ? edgeOK && from == edit.start : edgeOK || edit.start < from;
    if (startCounts) return static_cast<TimeValue>(edit.start);
    return forward_ ? static_cast<TimeValue>(edit.end) : -1;
  }
  if (edit.mediaStart < 0 || edit.end <= edit.start) return -1;
  if (!forward_) return lastSampleUntil(edit, edgeOK ? from : TimeValue64{from} - 1);
  return edgeOK && lastSampleUntil(edit, from) == from ? from : nextSampleForward(edit, from);
}

TimeValue Boundaries::next(TimeValue time) {
  if (!handler_ && !(flags_ & nextTimeTrackEdit)) return -1;  // the edits outlive their media
  const TimeValue end = (*track_)->duration;
  bool edgeOK = flags_ & nextTimeEdgeOK;
  if (time == end) {
    // Whoever comes from before finds the end of the track too.
    if (edgeOK && (forward_ || flags_ & nextTimeTrackEdit)) return end;
    if (forward_) return -1;
    --time;
    edgeOK = true;
  }
  for (std::int32_t index = GetTrackEditIndex_priv(track_, time);
       index > 0 && index <= (*track_)->edits.count; index += forward_ ? 1 : -1) {
    const PlayedEdit edit = playedEdit(track_, index);
    const TimeValue found = next(edit, time, edgeOK);
    if (failed_) return -1;
    if (found >= 0) return found;
    time = static_cast<TimeValue>(forward_ ? edit.end : edit.start - 1);
    edgeOK = edgeOK || !(flags_ & nextTimeMediaEdit);
  }
  return forward_ ? end : -1;
}

}  // namespace

TimeValue getTrackNextCoolTime_priv(Track track, std::int16_t flags, TimeValue time, Fixed rate) {
  return Boundaries(track, flags, rate >= 0).next(time);
}

std::int32_t sampleShownAt(Track track, TimeValue time) {
  const TimeValue64 mediaTime = mediaTimeInWholeTrack(track, time);
  return mediaTime < 0 ? 0 : sampleAt(GetTrackMediaComponent_priv(track), mediaTime);
}
