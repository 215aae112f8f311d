// The boundaries of one track. Its media handler knows those of the media; a boundary in the movie is the
// first moment at which an edit shows what begins there.
#include <algorithm>

#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/records.h"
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
  TimeValue next(const TrackEdit& edit, TimeValue from, bool edgeOK);
  TimeValue nextSampleForward(const TrackEdit& edit, TimeValue from, bool edgeOK);
  TimeValue nextSampleBackward(const TrackEdit& edit, TimeValue from, bool edgeOK);

  TimeValue64 ask(TimeValue64 mediaTime, bool forward, bool edgeOK);
  bool beginsWith(const TrackEdit& edit, TimeValue64 boundary) const;
  TimeValue64 mediaTimeAt(const TrackEdit& edit, TimeValue64 time) const {
    return edit.mediaTime + trackToMediaTime(track_, time - edit.start, edit.rate);
  }
  TimeValue64 firstMomentOf(const TrackEdit& edit, TimeValue64 mediaTime) const;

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
bool Boundaries::beginsWith(const TrackEdit& edit, TimeValue64 boundary) const {
  if (boundary == edit.mediaTime) return true;
  const std::int32_t sample = boundary >= 0 ? sampleAt(handler_, boundary) : 0;
  if (sample == 0 || sample != sampleAt(handler_, edit.mediaTime)) return false;
  return edit.start == 0 || sample != sampleShownAt(track_, edit.start - 1);
}

TimeValue64 Boundaries::firstMomentOf(const TrackEdit& edit, TimeValue64 mediaTime) const {
  const TimeValue64 time =
      edit.start + mediaToTrackTime((*track_)->media, mediaTime - edit.mediaTime, edit.rate);
  return mediaTimeAt(edit, time) < mediaTime ? time + 1 : time;  // where the scales do not divide
}

TimeValue Boundaries::nextSampleForward(const TrackEdit& edit, TimeValue from, bool edgeOK) {
  if (edgeOK && from == edit.start && beginsWith(edit, ask(edit.mediaTime, false, true))) return from;
  const TimeValue64 mediaTime = mediaTimeAt(edit, from);
  TimeValue64 boundary = ask(mediaTime, true, edgeOK);
  // Several moments can show the same time of the media.
  if (edgeOK && boundary >= 0 && firstMomentOf(edit, boundary) < from) boundary = ask(mediaTime, true, false);
  // Slow motion may just reach the end.
  const TimeValue64 mediaEnd = edit.mediaTime + std::max<TimeValue64>(edit.mediaDuration, 1);
  if (boundary < 0 || boundary > mediaEnd) return -1;
  const TimeValue64 time = firstMomentOf(edit, boundary);
  return time < edit.end() ? static_cast<TimeValue>(time) : -1;
}

TimeValue Boundaries::nextSampleBackward(const TrackEdit& edit, TimeValue from, bool edgeOK) {
  TimeValue64 boundary = ask(mediaTimeAt(edit, from), false, true);
  while (boundary > edit.mediaTime) {
    const TimeValue64 time = firstMomentOf(edit, boundary);
    if (time < from || (edgeOK && time == from)) return static_cast<TimeValue>(time);
    const TimeValue64 earlier = ask(boundary, false, false);
    if (earlier >= boundary) return -1;
    boundary = earlier;
  }
  return (edit.start < from || edgeOK) && beginsWith(edit, boundary) ? edit.start : -1;
}

TimeValue Boundaries::next(const TrackEdit& edit, TimeValue from, bool edgeOK) {
  if (flags_ & nextTimeTrackEdit) {
    const bool startCounts = forward_ ? edgeOK && from == edit.start : edgeOK || edit.start < from;
    if (startCounts) return edit.start;
    return forward_ ? static_cast<TimeValue>(edit.end()) : -1;
  }
  if (edit.mediaTime < 0 || edit.duration <= 0) return -1;
  return forward_ ? nextSampleForward(edit, from, edgeOK) : nextSampleBackward(edit, from, edgeOK);
}

TimeValue Boundaries::next(TimeValue time) {
  if (!handler_ && !(flags_ & nextTimeTrackEdit)) return -1;  // the edits outlive their media
  const TimeValue end = (*track_)->duration;
  bool edgeOK = flags_ & nextTimeEdgeOK;
  if (time == end) {
    if (edgeOK && flags_ & nextTimeTrackEdit) return end;
    if (forward_) return -1;
    --time;
    edgeOK = true;
  }
  TrackEdit edit{};
  for (std::int32_t index = GetTrackEditIndex_priv(track_, time); getTrackEdit(track_, index, &edit) == noErr;
       index += forward_ ? 1 : -1) {
    const TimeValue found = next(edit, time, edgeOK);
    if (failed_) return -1;
    if (found >= 0) return found;
    time = forward_ ? static_cast<TimeValue>(edit.end()) : edit.start - 1;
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
