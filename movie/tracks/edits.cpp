// What a track plays when.
#include "movie/edits.h"

#include <algorithm>
#include <climits>

#include "editing/editing.h"
#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/movie_settings.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

// Tells which edit of a track plays at a track time and which media time that edit shows, and sets
// the empty stretch a track may begin with. Lookups walk edit by edit from the one found last,
// which is kept in the track's edit list. Whoever changes the list must therefore clear that
// memory, or later walks start from wrong bounds. Edits are numbered from 1 with 0 for none, so
// edit n is entry n - 1 of the array.
constexpr std::int32_t ignoresActiveSegment = 0x1;

// An edit covers its start but not its end. The bounds have 64 bits because the durations of a
// damaged list can add up to more than 32 bits hold.
struct FoundEdit {
  std::int32_t index = 0;  // from 1; 0 for none
  TimeValue64 start = 0, end = 0;
};

// Reads the first entry unchecked, so callers must have made sure that the list is not empty.
FoundEdit firstEdit(Track track) { return {1, 0, trackEdits(track)[0].trackDuration}; }

// The edit that was found last. It only holds between edits: whatever changes them clears it.
FoundEdit lastFoundEdit(Track track) {
  // A cacheIndex of 0 means that nothing is remembered; the walk then starts at edit 1.
  const TrackEdits& edits = (*track)->edits;
  return edits.cacheIndex > 0 ? FoundEdit{edits.cacheIndex, edits.cacheStart, edits.cacheEnd}
                              : firstEdit(track);
}

// The edit that holds a time of the track, walking from another one.
FoundEdit findEdit(Track track, TimeValue64 time, FoundEdit edit) {
  // With edits of 100, 50 and 200, time 120 from edit 1 (0 to 100) moves on once, to edit 2 (100
  // to 150). Edits without duration are passed over in both directions.
  const TrackEditEntry* edits = trackEdits(track);
  while (time < edit.start && edit.index > 1) {
    edit.end = edit.start;
    --edit.index;
    edit.start -= edits[edit.index - 1].trackDuration;
  }
  // Before the increment, edits[edit.index] is the next edit. The walk stops at the last one even
  // if the time lies behind its end.
  while (time >= edit.end && edit.index < (*track)->edits.count) {
    edit.start = edit.end;
    edit.end += edits[edit.index].trackDuration;
    ++edit.index;
  }
  return edit;
}

// The last edit of a damaged film can end beyond all times.
void remember(TrackType& track, const FoundEdit& edit) {
  // The cache fields have 32 bits. Leaving them alone keeps the older entry, which is still right.
  if (edit.end > INT_MAX) return;
  track.edits.cacheIndex = edit.index;
  track.edits.cacheStart = static_cast<TimeValue>(edit.start);
  track.edits.cacheEnd = static_cast<TimeValue>(edit.end);
}

// When an edit begins, walking from the last one.
TimeValue startOfEdit(Track track, std::int32_t index) {
  // The index must lie between 1 and the count. With edits of 100, 50 and 200, going from edit 1
  // to edit 3 adds 100 and 50, so it begins at 150.
  const TrackEditEntry* edits = trackEdits(track);
  FoundEdit edit = lastFoundEdit(track);
  for (; edit.index > index; --edit.index) edit.start -= edits[edit.index - 2].trackDuration;
  for (; edit.index < index; ++edit.index) edit.start += edits[edit.index - 1].trackDuration;
  // The walk moved only the start, so the end has to be worked out anew before the edit is
  // remembered.
  edit.end = edit.start + edits[index - 1].trackDuration;
  remember(**track, edit);
  return limitedTimeValue(edit.start);
}

// A negative start means that no segment is active. A segment from 600 to 1200 plays 600 but no
// longer 1200. Ignoring the segment still refuses times below 0.
bool canPlay(const MovieType& movie, TimeValue64 time, std::int32_t flags) {
  if (flags & ignoresActiveSegment || movie.activeSegment.start < 0) return time >= 0;
  return time >= movie.activeSegment.start && time < movie.activeSegment.end;
}

// Has to be true before a walk begins: it ensures that there is an edit to start from. The track's
// duration itself is already outside.
bool holds(const TrackType& track, TimeValue64 time) {
  return track.edits.count > 0 && time >= 0 && time < track.duration;
}

// Gives -1 when the track shows no media at this time, be it for the segment, the track's bounds
// or an empty edit.
TimeValue64 mediaTimeAt(Track track, TimeValue64 time, std::int32_t flags) {
  if (!isValid(track)) return -1;
  if (!isMedia((*track)->media) || !canPlay(**(*track)->movie, time, flags) || !holds(**track, time))
    return -1;
  const FoundEdit found = findEdit(track, time, lastFoundEdit(track));
  // playedEdit looks up the start of the same edit again; having it remembered makes that walk end
  // at once.
  remember(**track, found);
  return mediaTimeAt(playedEdit(track, found.index), time);
}

// An edit with media time -1 shows nothing; as the first one it is the track's offset.
bool beginsWithNothing(Track track) {
  return (*track)->edits.count > 0 && trackEdits(track)[0].mediaTime == -1;
}

}  // namespace

// Skips the unused first entry. The pointer leads into the handle's block, so get it again after
// anything that may resize or move the list.
TrackEditEntry* trackEdits(Track track) {
  return reinterpret_cast<TrackEditEntry*>(*(*track)->edits.list) + 1;
}

TimeValue64 mediaTimeInWholeTrack(Track track, TimeValue64 time) {
  return mediaTimeAt(track, time, ignoresActiveSegment);
}
TimeValue TrackTimeToMediaTimePriv_priv(TimeValue time, Track track, std::int32_t flags) {
  return limitedTimeValue(mediaTimeAt(track, time, flags));
}
TimeValue TrackTimeToMediaTime_priv(TimeValue time, Track track) {
  return TrackTimeToMediaTimePriv_priv(time, track, 0);
}
TimeValue64 TrackTimeToMediaDisplayTime_priv(TimeValue64 time, Track track) {
  return mediaTimeAt(track, time, 0);
}

std::int32_t GetTrackEditCount_priv(Track track) { return isValid(track) ? (*track)->edits.count : 0; }

// Gives 0 for times outside of the track. The active segment plays no part here.
std::int32_t GetTrackEditIndex_priv(Track track, TimeValue time) {
  if (!isValid(track) || !holds(**track, time)) return 0;
  const FoundEdit found = findEdit(track, time, lastFoundEdit(track));
  remember(**track, found);
  return found.index;
}

// Each result may be left out by passing null, and none is written when the edit is not found.
OSErr GetTrackEditInfo_priv(Track track, std::int32_t index, TimeValue* start, TimeValue* duration,
                            TimeValue* mediaTime, TimeValue* mediaDuration, Fixed* rate) {
  TrackEdit edit{};
  if (const OSErr error = getTrackEdit(track, index, &edit)) return error;
  if (start) *start = edit.start;
  if (duration) *duration = edit.duration;
  if (mediaTime) *mediaTime = limitedTimeValue(edit.mediaTime);
  if (mediaDuration) *mediaDuration = limitedTimeValue(edit.mediaDuration);
  if (rate) *rate = edit.rate;
  return noErr;
}

OSErr getTrackEdit(Track track, std::int32_t index, TrackEdit* edit) {
  if (!isTrack(track)) return invalidTrack;
  if (index < 1 || index > (*track)->edits.count) return noEditAtIndex;
  // A stored media time below -1 is given out as -1, so a negative one always means an empty edit.
  const TrackEditEntry stored = trackEdits(track)[index - 1];
  // The conversion reads the time scale of the media, so a track without one gets a media duration
  // of 0. In a movie of scale 600 with a media of scale 30, 600 units become 30, or 60 at double
  // rate.
  const TimeValue64 inMedia =
      (*track)->media ? trackToMediaTime(track, stored.trackDuration, stored.mediaRate) : 0;
  *edit = {startOfEdit(track, index), stored.trackDuration, std::max<TimeValue64>(stored.mediaTime, -1),
           inMedia, stored.mediaRate};
  return noErr;
}

Fixed GetTrackEditRate_priv(Track track, TimeValue time) {
  if (!isValid(track)) return 0;
  const std::int32_t index = GetTrackEditIndex_priv(track, time);
  if (index > 0) return trackEdits(track)[index - 1].mediaRate;
  RSetMoviesError_priv(noSampleAtTime);
  return 0;
}

Fixed GetTrackEditRate64_priv(Track track, TimeValue64 time) {
  // All negative times become -1, as a bare cast could turn one into a valid time: -4294967296
  // would become 0.
  if (time <= INT_MAX) return GetTrackEditRate_priv(track, time < 0 ? -1 : static_cast<TimeValue>(time));
  RSetMoviesError_priv(needs64BitCall);
  return 0;
}

TimeValue GetTrackOffset_priv(Track track) {
  return isValid(track) && beginsWithNothing(track) ? trackEdits(track)[0].trackDuration : 0;
}

// Without an empty edit at the beginning one is inserted; otherwise the existing one gets the new
// length, or is removed for 0.
void SetTrackOffset_priv(Track track, TimeValue offset) {
  if (!isValid(track)) return;
  const TimeValue old = GetTrackOffset_priv(track);
  if (offset == old) return;
  if (offset < 0) {
    RSetMoviesError_priv(badDuration);
    return;
  }
  // The old offset is 0 here, so the new one is above 0 and there is something to insert.
  if (!beginsWithNothing(track)) {
    dropError("the call records it", InsertEmptyTrackSegment_priv(track, 0, offset));
    return;
  }
  // Added up in 64 bits so that the sum cannot overflow before it is checked. A duration of 1000
  // whose offset goes from 200 to 300 becomes 1100.
  const TimeValue64 duration = TimeValue64{(*track)->duration} + offset - old;
  if (duration > INT_MAX) {
    RSetMoviesError_priv(badDuration);
    return;
  }
  const Movie movie = (*track)->movie;
  (*track)->duration = static_cast<TimeValue>(duration);
  (*track)->edits.changed();
  // The remembered edit has just been cleared. No lookup may come before the list is finished, or
  // it would remember old bounds again.
  TrackEditEntry* edits = trackEdits(track);
  if (offset > 0) {
    edits[0].trackDuration = offset;
  } else {
    // Moves the other edits down by one; only the count shrinks, not the handle.
    std::copy(edits + 1, edits + (*track)->edits.count, edits);
    --(*track)->edits.count;
  }
  // The longer of both offsets covers all that changed: going from 200 to 50 reports 0 to 200.
  dropError("the edit is made, whatever the media says of it",
            editedTrackSegment_priv(track, 0, std::max(old, offset)));
  keepTimesAfterTrackEdit(movie);
}

// Looks for the sample edit by edit, beginning with the one that holds trackTime and going on in
// the direction. If no edit matches, foundTime stays -1 and the result is still noErr.
OSErr FindTrackSampleID_priv(Track track, std::int32_t sampleID, TimeValue trackTime, std::int32_t direction,
                             TimeValue* foundTime) {
  if (!foundTime) return recorded(paramErr);
  *foundTime = -1;
  if (!isTrack(track) || trackTime < 0 || trackTime > (*track)->duration) return recorded(invalidTrack);
  const Media media = (*track)->media;
  if (!isMedia(media)) return recorded(invalidMedia);

  std::int32_t sample = 0;
  TimeValue64 sampleStart = 0, sampleDuration = 0;
  ComponentInstance handler = (*media)->handler;
  ComponentResult error = MediaSampleIDToSampleNumber(handler, sampleID, &sample);
  if (error == noErr) error = MediaSampleNumToDisplayTime(handler, sample, &sampleStart, &sampleDuration);
  if (error != noErr) return recorded(static_cast<OSErr>(error));
  const TimeValue64 sampleEnd = sampleStart + sampleDuration;

  // The end of the track belongs to no edit, so the search starts one unit earlier, in the last
  // edit that has a duration.
  if (trackTime > 0 && trackTime == (*track)->duration) --trackTime;
  const std::int32_t step = direction < 0 ? -1 : 1;
  TrackEdit edit{};
  // An index of 0 or one past the count makes getTrackEdit fail, which ends the loop. The first
  // edit is searched as a whole, so the answer can lie on either side of trackTime.
  for (std::int32_t index = GetTrackEditIndex_priv(track, trackTime);
       getTrackEdit(track, index, &edit) == noErr; index += step) {
    const TimeValue64 mediaEnd = edit.mediaTime + edit.mediaDuration;
    TimeValue64 point = -1;
    if (sampleStart >= edit.mediaTime && sampleStart < mediaEnd) {
      point = sampleStart;
    } else if (sampleEnd > edit.mediaTime && sampleEnd < mediaEnd) {
      point = sampleEnd;
    }
    // An empty edit has to be left out even if a point was found: with a media duration of 50 it
    // spans -1 to 49 and would seem to hold a sample at 0.
    if (point == -1 || edit.mediaTime < 0) continue;
    *foundTime = limitedTimeValue(firstMomentOf(playedEdit(track, index), point));
    break;
  }
  return noErr;
}
