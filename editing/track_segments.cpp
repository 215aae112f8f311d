// Changing what a track plays.
#include <algorithm>
#include <cstdlib>

#include "editing/coming_media.h"
#include "editing/edit_list.h"
#include "editing/editing.h"
#include "host/fixed.h"
#include "movie/chapters.h"
#include "movie/edits.h"
#include "movie/movie_settings.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

// How much media plays in one unit of movie time, in whole units of its own.
TimeValue64 mediaInMovieUnit(Media media, Fixed rate) {
  // A Fixed has 16 fraction bits, so adding 0xFFFF before the shift rounds up. With 1000 media
  // units and 600 movie units a second at rate 1, one movie unit is 1.67 media units and gives 2.
  const TimeValue64 fixed = TimeValue64{(*media)->timeScale} * rate / (*(*(*media)->track)->movie)->timeScale;
  // At least 1: with 0, extendLastEdit would refuse even media that goes on exactly where the last
  // edit ends.
  return std::max<TimeValue64>((fixed + 0xFFFF) >> 16, 1);
}

// Media that goes on where the last edit ends makes that one longer. Adding the media as a whole avoids that
// the rounded durations of many short pieces drift away from it. False when there is no such edit.
bool extendLastEdit(Track track, TimeValue64 mediaTime, TimeValue64 mediaDuration, Fixed rate, OSErr* error) {
  // The result tells whether the media has been dealt with, error how that went. Error is set only
  // when the result is true, and the caller must not append an edit of its own then.
  const std::int32_t count = (*track)->edits.count;
  if (count == 0) return false;
  const Media media = (*track)->media;
  TrackEditEntry& last = trackEdits(track)[count - 1];
  // An edit without media has a negative media time and cannot grow. The new media must also begin
  // behind the start of the last edit, or the sum below would not span both.
  if (last.mediaTime < 0 || last.mediaRate != rate || mediaTime <= last.mediaTime) return false;
  const TimeValue64 end = last.mediaTime + trackToMediaTime(track, last.trackDuration, rate);
  // A gap or an overlap smaller than one movie unit is taken for rounding, as movie time cannot
  // express it.
  if (std::abs(mediaTime - end) >= mediaInMovieUnit(media, rate)) return false;
  // Measured from the start of the edit to the end of the new media, and converted once. At 1000
  // media and 600 movie units a second, a hundred pieces of 33 make 1980 movie units; each rounded
  // to 20, they would make 2000.
  const TimeValue64 duration = mediaToTrackTime(media, mediaTime - last.mediaTime + mediaDuration, rate);
  // Rounding must not make the edit shorter than it was.
  const TimeValue64 longer = std::max<TimeValue64>(duration - last.trackDuration, 0);
  const TimeValue old = (*track)->duration;
  *error = badDuration;
  // True with badDuration: the track would outgrow 32 bits, and a separate edit would not fit
  // either.
  if (longer > INT32_MAX - old) return true;
  const auto added = static_cast<TimeValue>(longer);
  last.trackDuration += added;
  (*track)->duration += added;
  *error = editedTrackSegment_priv(track, old, added);
  return true;
}

}  // namespace

// Plays a piece of the media from trackStart on, or at the end of the track when that is -1. Media
// still being imported is offered to playExpected first, then an append tries to lengthen the last
// edit, and only what is left becomes an edit of its own.
OSErr InsertMediaIntoTrack_priv(Track track, TimeValue trackStart, TimeValue64 mediaTime,
                                TimeValue64 mediaDuration, Fixed mediaRate) {
  if (!isValid(track)) return invalidTrack;
  if (!isValid((*track)->media)) return invalidMedia;
  const Media media = (*track)->media;
  const TimeValue64 mediaEnd = (*media)->displayEndTime;
  if (mediaRate <= 0 || mediaDuration <= 0) return recorded(badDuration);
  // Nothing to play from there on, which is no error. This comes before the check of trackStart,
  // so a bad start goes unreported here.
  if (mediaTime >= mediaEnd) return noErr;
  if (trackStart < -1 || mediaTime < 0) return recorded(noSampleAtTime);
  // Subtracting cannot overflow, as mediaTime lies between 0 and mediaEnd by now. With an end of
  // 1000 and a start of 900, at most 100 are accepted.
  if (mediaDuration > mediaEnd - mediaTime) return recorded(badDuration);

  OSErr error = noErr;
  if (ImportersTurn::isLatest((*track)->movie) &&
      playExpected(track, trackStart, mediaTime, mediaDuration, mediaRate, &error)) {
    return recorded(error);
  }
  if (trackStart == -1) {
    if (extendLastEdit(track, mediaTime, mediaDuration, mediaRate, &error)) return recorded(error);
    trackStart = (*track)->duration;
  }
  // Media shorter than one movie unit still gets one, so that it has a place in the track.
  const TimeValue64 duration = std::max<TimeValue64>(mediaToTrackTime(media, mediaDuration, mediaRate), 1);
  if (duration > INT32_MAX) return recorded(badDuration);
  const std::int32_t countBefore = (*track)->edits.count;
  error = InsertIntoTrack_priv(track, trackStart, static_cast<TimeValue>(duration), mediaTime, mediaRate);
  // Compared with the count before, exactly one more edit leads to consolidateLastEdits. Any other
  // outcome, such as a split edit or a failed insertion, takes consolidateEdits_priv, and the
  // error is reported only afterwards.
  if ((*track)->edits.count == countBefore + 1) {
    consolidateLastEdits(track);
  } else {
    consolidateEdits_priv(track);
  }
  return recorded(error);
}

OSErr InsertEmptyTrackSegment_priv(Track track, TimeValue time, TimeValue duration) {
  if (!isValid(track)) return invalidTrack;
  if (duration < 0) return recorded(badDuration);
  if (time < 0) return recorded(noSampleAtTime);
  // Empty time at the end or behind it adds nothing, unless media is still expected there.
  if (time >= (*track)->duration && !isExpectingMedia(track)) return noErr;
  // A media time of -1 marks an edit that plays nothing; extendLastEdit leaves such edits alone.
  const OSErr error = InsertIntoTrack_priv(track, time, duration, -1, fixedOne);
  consolidateEdits_priv(track);
  return recorded(error);
}

OSErr DeleteTrackSegment_priv(Track track, TimeValue time, TimeValue duration) {
  if (!isValid(track)) return invalidTrack;
  if (duration < 0) return recorded(badDuration);
  if (time < 0) return recorded(noSampleAtTime);
  if (duration == 0 || (time >= (*track)->duration && !isExpectingMedia(track))) return noErr;
  // Room for the splits is made before any edit changes, so a failure here ends the call with the
  // edits as they were.
  if (const OSErr error = addSplitSpace_priv(track, 6)) return recorded(error);
  // The end is summed in 64 bits and then limited, since time and duration together can exceed a
  // TimeValue.
  showPlacesUntil(track, limitedTimeValue(TimeValue64{time} + duration));
  const TimeValue left = (*track)->duration - time;
  // What reaches past the end is cut off: deleting 300 from 900 on in a track of 1000 takes away
  // 100.
  const TimeValue deleted = std::min(duration, left);
  // After splitting, the deleted time is made up of whole edits, from first up to but not
  // including behind. The pointer to the edits is fetched only after that.
  const auto [first, behind] = SplitTrackAround(track, time, time + deleted);
  TrackEditEntry* const edits = trackEdits(track);
  // Closes the gap from the front. Of five edits with first 1 and behind 3, edits 3 and 4 move to
  // 1 and 2, and the count falls to 3.
  std::copy(edits + behind, edits + (*track)->edits.count, edits + first);
  (*track)->edits.count -= behind - first;
  (*track)->duration -= deleted;
  if (deleted == left) {
    consolidateLastEdits(track);
  } else {
    consolidateEdits_priv(track);
  }
  const Movie movie = (*track)->movie;
  forgetChapterList(movie);
  const OSErr error = editedTrackSegment_priv(track, time, duration);
  keepTimesAfterTrackEdit(movie);
  return recorded(error);
}

OSErr ScaleTrackSegment_priv(Track track, TimeValue time, TimeValue oldDuration, TimeValue newDuration) {
  if (!isValid(track)) return invalidTrack;
  if (oldDuration <= 0 || newDuration <= 0) return recorded(badDuration);
  if (time < 0) return recorded(noSampleAtTime);
  // Tested after the other checks, so that bad arguments are reported even when nothing would
  // change.
  if (oldDuration == newDuration) return noErr;
  const Movie movie = (*track)->movie;
  OSErr error = ScaleTrackEdits_priv(track, time, oldDuration, newDuration);
  // The longer duration covers both the old and the new extent: shrinking 300 to 100 reports 300.
  if (error == noErr) error = editedTrackSegment_priv(track, time, std::max(oldDuration, newDuration));
  keepTimesAfterTrackEdit(movie);
  return recorded(error);
}
