#include "editing/last_picture.h"

#include "editing/sample_times.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

PlayedEdit played(Media media, const TrackEditEntry& edit, TimeScale scale) {
  return {0,     edit.trackDuration, edit.mediaTime, (*media)->displayEndTime, edit.mediaRate,
          scale, (*media)->timeScale};
}

bool showsPictures(Track track, const TrackEditEntry& edit) {
  const Media media = (*track)->media;
  return edit.mediaTime >= 0 && isMedia(media) && (*media)->mediaType != 'soun';
}

EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeScale scale, TimeValue64 lastSeen) {
  EditWithEnd both{edit, {0, -1, edit.mediaRate}};
  const HeldPicture held = heldPicture(track, played((*track)->media, edit, scale), lastSeen);
  if (held.from == 0) {
    both.edit.mediaTime = held.mediaTime;
  } else if (held.from < edit.trackDuration) {
    both.edit.trackDuration = static_cast<TimeValue>(held.from);
    both.end.trackDuration = edit.trackDuration - both.edit.trackDuration;
    both.end.mediaTime = held.mediaTime;
  }
  return both;
}

}  // namespace

HeldPicture heldPicture(Track track, PlayedEdit edit, TimeValue64 lastSeen) {
  const HeldPicture none{edit.end, -1};
  edit.mediaEnd = INT64_MAX;  // it may get longer
  if (edit.mediaStart < 0 || edit.rate < 0 || mediaTimeAt(edit, edit.end - 1) <= lastSeen) return none;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  std::int32_t sample = 0;
  TimeValue64 appears = 0, stays = 0;
  if (!handler || shownAt(handler, lastSeen, &sample, &appears, &stays) != noErr) return none;
  const TimeValue64 end = appears + stays;
  const TimeValue64 from = momentsOf(edit, {appears, end}).end;
  if (from <= edit.start || from >= edit.end) return none;

  // So that all of it lies in the picture: other programs count by its length, and not by its last moment.
  const auto mediaTimeFrom = [&](TimeValue64 moment) {
    return end - 1 - playedDuration(edit.end - moment, edit.movieScale, edit.mediaScale, edit.rate);
  };
  // An edit that shows no other picture may as well begin earlier in it.
  if (appears <= edit.mediaStart && mediaTimeFrom(edit.start) >= appears)
    return {edit.start, mediaTimeFrom(edit.start)};
  const TimeValue64 mediaTime = mediaTimeFrom(from);
  return mediaTime >= appears ? HeldPicture{from, mediaTime} : none;
}

EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeValue64 lastSeen) {
  return showsPictures(track, edit) ? endingWith(track, edit, (*(*track)->movie)->timeScale, lastSeen)
                                    : EditWithEnd{edit, {}};
}

EditWithEnd endingAsBefore(Track track, const TrackEditEntry& before, const TrackEditEntry& now,
                           TimeScale from, TimeScale to) {
  if (!showsPictures(track, now)) return {now, {}};
  const TimeValue64 lastSeen = mediaTimeAt(played((*track)->media, before, from), before.trackDuration - 1);
  return endingWith(track, now, to, lastSeen);
}

EditWithEnd endingAsBefore(Track track, const TrackEditEntry& before, const TrackEditEntry& now) {
  const TimeScale scale = (*(*track)->movie)->timeScale;
  return endingAsBefore(track, before, now, scale, scale);
}
