/*
 * Parts an edit where its last picture has to be held, and joins such a pair again. endingWith
 * describes the edit as a PlayedEdit, and heldPicture finds from it when the second part begins
 * and what it plays. takeLastPicture goes the other way, and parts its result once more as a trial
 * before it accepts it. They all depend on `lastSeen`, which must come from the edit as it was
 * before a change; endingAsBefore keeps to that order.
 */
#include "editing/last_picture.h"

#include "editing/sample_times.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// The edit begins at 0 here, so all moments that follow from it count from its own start.
PlayedEdit played(Media media, const TrackEditEntry& edit, TimeScale scale) {
  return {0,     edit.trackDuration, edit.mediaTime, (*media)->displayEndTime, edit.mediaRate,
          scale, (*media)->timeScale};
}

// Empty edits, sound and tracks without a valid media have no picture to hold.
bool showsPictures(Track track, const TrackEditEntry& edit) {
  const Media media = edit.mediaTime >= 0 ? (*track)->media : nullptr;
  return isMedia(media) && (*media)->mediaType != 'soun';
}

}  // namespace

HeldPicture heldPicture(Track track, PlayedEdit edit, TimeValue64 lastSeen) {
  const HeldPicture none{edit.end, -1};
  edit.mediaEnd = INT64_MAX;  // it may get longer
  // Nothing has to be held if the last moment does not get past `lastSeen`. Empty edits and those
  // that play backwards are left alone.
  if (edit.mediaStart < 0 || edit.rate < 0 || mediaTimeAt(edit, edit.end - 1) <= lastSeen) return none;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  std::int32_t sample = 0;
  TimeValue64 appears = 0, stays = 0;
  if (!handler || shownAt(handler, lastSeen, &sample, &appears, &stays) != noErr) return none;
  const TimeValue64 end = appears + stays;
  // The moment at which the picture would give way to the next one. Outside the edit there is
  // nothing to part.
  const TimeValue64 from = momentsOf(edit, {appears, end}).end;
  if (from <= edit.start || from >= edit.end) return none;

  // So that all of it lies in the picture: other programs count by its length, and not by its last moment.
  const auto mediaTimeFrom = [&](TimeValue64 moment) {
    // Counts back from the last unit of the picture. If it lasts from 1000 to 1100 and 30 units
    // are still to be played, they begin at 1069 and end at 1099.
    return end - 1 - playedDuration(edit.end - moment, edit.movieScale, edit.mediaScale, edit.rate);
  };
  // An edit that shows no other picture may as well begin earlier in it.
  if (appears <= edit.mediaStart && mediaTimeFrom(edit.start) >= appears)
    return {edit.start, mediaTimeFrom(edit.start)};
  // A picture that is too short gives a time before it appears: from 1000 to 1020 with 30 to play
  // would begin at 989 and show the picture before it. Then the edit stays whole.
  const TimeValue64 mediaTime = mediaTimeFrom(from);
  return mediaTime >= appears ? HeldPicture{from, mediaTime} : none;
}

// A hold from 0 only moves the edit within its media, one from inside parts it, and one from its
// end leaves it as it is.
EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeScale scale, TimeValue64 lastSeen) {
  EditWithEnd both{edit, {0, -1, edit.mediaRate}};
  if (!showsPictures(track, edit)) return both;
  const HeldPicture held = heldPicture(track, played((*track)->media, edit, scale), lastSeen);
  if (held.from == 0) {
    both.edit.mediaTime = held.mediaTime;
  } else if (held.from < edit.trackDuration) {
    both.edit.trackDuration = static_cast<TimeValue>(held.from);
    // The two durations add up to the old one, so later edits keep their place.
    both.end.trackDuration = edit.trackDuration - both.edit.trackDuration;
    both.end.mediaTime = held.mediaTime;
  }
  return both;
}

EditWithEnd endingWith(Track track, const TrackEditEntry& edit, TimeValue64 lastSeen) {
  return endingWith(track, edit, (*(*track)->movie)->timeScale, lastSeen);
}

TimeValue64 lastSeenOf(Track track, const TrackEditEntry& edit, TimeScale scale) {
  return showsPictures(track, edit)
             ? mediaTimeAt(played((*track)->media, edit, scale), edit.trackDuration - 1)
             : -1;
}

EditWithEnd endingAsBefore(Track track, const TrackEditEntry& before, const TrackEditEntry& now) {
  const TimeScale scale = (*(*track)->movie)->timeScale;
  return endingWith(track, now, scale, lastSeenOf(track, before, scale));
}

// Changes `edit` only when the result is true. Both edits must play forwards at the same speed.
bool takeLastPicture(Track track, const TrackEditEntry& next, TimeScale scale, TimeValue64 lastSeen,
                     TrackEditEntry* edit) {
  if (!showsPictures(track, *edit) || next.mediaTime < 0 || next.mediaRate != edit->mediaRate ||
      next.mediaRate < 0)
    return false;
  // Without the media's end as a limit, times run on past it and can be compared with where the
  // picture ends.
  const auto playedOn = [&](const TrackEditEntry& each) {
    PlayedEdit all = played((*track)->media, each, scale);
    all.mediaEnd = INT64_MAX;
    return all;
  };
  const auto lastOf = [](const PlayedEdit& each) { return mediaTimeAt(each, each.end - 1); };
  const PlayedEdit first = playedOn(*edit), second = playedOn(next);
  // Films can have thousands of edits, and what follows asks the media.
  if (next.mediaTime > mediaTimeAt(first, first.end) || mediaTimeAt(second, second.end) < lastSeen)
    return false;
  std::int32_t sample = 0;
  TimeValue64 appears = 0, stays = 0;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler || shownAt(handler, lastSeen, &sample, &appears, &stays) != noErr) return false;
  const MediaStretch picture{appears, appears + stays};
  // The second edit must stay within the picture to its last moment, and go on from where the
  // first one stops.
  if (lastOf(second) >= picture.end || !goesOn(first, second, picture)) return false;
  TrackEditEntry both = *edit;
  both.trackDuration += next.trackDuration;
  // Parts the joined edit as a later caller would. If that does not end within the same picture,
  // the two stay separate.
  const EditWithEnd parted = endingWith(track, both, scale, lastSeen);
  const PlayedEdit start = playedOn(parted.edit), end = playedOn(parted.end);
  const bool isAsBefore = parted.end.trackDuration > 0
                              ? lastOf(end) < picture.end && goesOn(start, end, picture)
                              : lastOf(start) < picture.end;
  if (isAsBefore) *edit = both;
  return isAsBefore;
}
