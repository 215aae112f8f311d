// Which part of a movie around a time is loaded, when data handlers keep parts of the data.
#include <algorithm>

#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/media_handlers.h"
#include "movie/ask_handler.h"
#include "movie/edits.h"
#include "movie/media_data.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"
#include "moviefile/arriving/time_table.h"
#include "moviefile/movie_status.h"

namespace {

struct Range {
  std::int64_t start, end;
};

// False when a data handler cannot tell.
bool askHandlers(const TimeTable& table, std::vector<LoadedExtent>* extents) {
  constexpr std::uint32_t isComplete = 0x10, isChanging = 0x20;
  for (const TimeTableEntry& entry : table.entries) {
    std::uint32_t state = 0;
    std::int64_t around[3] = {};
    if (KMGetComponentProperty(entry.dataHandler, 'dhlr', 'csta', sizeof state, &state, nullptr) != noErr) {
      return false;
    }
    LoadedExtent extent{};
    // 0x10 alone means that all is there; 0x30 is complete but still changing, so its range is
    // asked for.
    extent.isAll = (state & (isComplete | isChanging)) == isComplete;
    if (!extent.isAll) {
      if (KMGetComponentProperty(entry.dataHandler, 'dhlr', 'cnhs', sizeof around, around, nullptr) !=
          noErr) {
        return false;
      }
      extent.kind = 1;
      extent.hasRange = true;
      // From 1000, 200 and 300 this makes 800 and 500: a start 200 before the position and a
      // length that takes in both sides.
      extent.bytes = {around[0] - around[1], around[1] + around[2]};
    }
    extents->push_back(extent);
  }
  // Only now that the list has stopped growing: a push_back may move the extents and leave such
  // pointers dangling. For the same reason nothing may be added afterwards.
  for (LoadedExtent& extent : *extents) extent.range = extent.hasRange ? &extent.bytes : nullptr;
  return true;
}

// Finds the loaded stretch of one track around a time: first in the edit that plays then, and from
// there edit by edit to both sides. The extents are held by reference and must outlive the object.
class TrackRange {
 public:
  TrackRange(Track track, const LoadedExtents& extents) : track_(track), extents_(extents) {}

  Range around(TimeValue time) {
    const TimeValue duration = (*track_)->duration;
    const Range all{GetTrackOffset_priv(track_), duration};
    if (duration < 1) return all;
    // A time at or behind the end is taken as the last moment: 900 in a track of 600 becomes 599.
    time = std::min(time, duration - 1);
    const std::int32_t index = GetTrackEditIndex_priv(track_, time);
    if (index < 1) return all;
    bool goesOnBeyond = true;
    Range range = inEdit(index, time, &goesOnBeyond, all);
    if (!goesOnBeyond) return range;
    const std::int32_t count = GetTrackEditCount_priv(track_);
    // An edit beside counts with its whole duration or not at all, and the first that does not go
    // on ends the walk on its side.
    for (std::int32_t i = index + 1; i <= count && goesOn(i, loadedFromStart); ++i) {
      range.end += editOf(i).duration;
    }
    for (std::int32_t i = index - 1; i >= 1 && goesOn(i, loadedUpToEnd); --i)
      range.start -= editOf(i).duration;
    return range;
  }
  // Whether the media's handler could not answer.
  bool hasFailed() const { return hasFailed_; }

 private:
  TrackEdit editOf(std::int32_t index) const {
    TrackEdit edit{};
    dropError("nothing is played by an edit that is not there", getTrackEdit(track_, index, &edit));
    return edit;
  }

  // Asks for the loaded part of the edit's media. The answer is whether it may go on in the edits beside.
  bool ask(const TrackEdit& edit, std::int32_t mode, const TimeValue64* time, std::int64_t* start,
           std::int64_t* duration) {
    // Set beforehand, so a handler that leaves the flags alone lets the range go on.
    std::int32_t flags = 1;
    const ComponentResult error = MediaSTDisplayTimeRangeToContainedDisplayTimeRange(
        (*(*track_)->media)->handler, &edit.mediaTime, &edit.mediaDuration, &extents_, mode, time, start,
        duration, &flags);
    if (error == noErr) return flags & 1;
    // A handler that lacks this call is no error to record, but either way hasFailed is set and
    // rangeOfTracks leaves the track out.
    if (!notImplemented(error)) recorded(static_cast<OSErr>(error));
    hasFailed_ = true;
    return false;
  }
  bool goesOn(std::int32_t index, std::int32_t mode) {
    const TrackEdit edit = editOf(index);
    std::int64_t start = 0, duration = 0;
    return edit.mediaTime < 0 || ask(edit, mode, nullptr, &start, &duration);
  }

  Range inEdit(std::int32_t index, TimeValue time, bool* goesOnBeyond, const Range& all) {
    const TrackEdit edit = editOf(index);
    const std::int64_t editEnd = edit.end();
    // An empty edit plays no media and counts as loaded throughout. goesOnBeyond stays true, so
    // the edits beside it are still asked.
    if (edit.mediaTime < 0) return {edit.start, editEnd};
    const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime_priv(time, track_);
    std::int64_t start = edit.mediaTime, duration = 0;
    *goesOnBeyond = ask(edit, loadedAroundTime, &mediaTime, &start, &duration);
    if (duration <= 0) return all;
    // What the edit plays of its media is all that was asked for.
    const bool reachesEnd = start + duration >= edit.mediaTime + edit.mediaDuration;
    const ShownMoments loaded = momentsOf(playedEdit(track_, index), {start, start + duration});
    // With media from 1000 lasting 500, a loaded part from 1200 lasting 300 reaches the end at
    // 1500. Then the edit's own end is taken, because around adds whole edits to it.
    return {loaded.first, reachesEnd ? editEnd : loaded.end};
  }

  const Track track_;
  const LoadedExtents& extents_;
  bool hasFailed_ = false;
};

// The part that all tracks have around the time.
Range rangeOfTracks(Movie movie, TimeValue time, const TimeTable& table,
                    const std::vector<LoadedExtent>& extents) {
  Range range{0, (*movie)->duration};
  for (std::size_t i = 0; i < table.entryOfDataRef.size(); ++i) {
    Track track = (*movie)->tracks[i];
    const std::vector<std::int16_t>& entries = table.entryOfDataRef[i];
    constexpr OSType timeCode = 'tmcd';
    // A track without entries is passed over before its media is looked at, and time code tracks
    // do not narrow the range.
    if (entries.empty() || (*(*track)->media)->handlerDesc.subType == timeCode) continue;
    // Has to live as long as trackRange, which works with the handle through known.
    OwnedHandle map;
    if (QRMemPtrToHand(entries.data(), map.out(), static_cast<Size>(entries.size() * sizeof entries[0])) !=
        noErr) {
      continue;
    }
    const LoadedExtents known{sizeof(LoadedExtents), static_cast<std::int16_t>(entries.size()), map,
                              static_cast<std::int32_t>(extents.size()), extents.data()};
    TrackRange trackRange(track, known);
    Range ofTrack = trackRange.around(time);
    if (trackRange.hasFailed()) continue;
    // An empty beginning needs no data, nor does what comes after the track.
    if (ofTrack.start <= GetTrackOffset_priv(track)) ofTrack.start = 0;
    if (ofTrack.end >= (*track)->duration) ofTrack.end = (*movie)->duration;
    range = {std::max(range.start, ofTrack.start), std::min(range.end, ofTrack.end)};
    // Tracks that share nothing give an empty range, not a negative one: 200 to 300 and 400 to 500
    // make 400 to 300, and the end is raised to 400.
    range.end = std::max(range.start, range.end);
  }
  return range;
}

}  // namespace

OSErr PrivateKMGetLoadedTimeRangeAroundTimeInMovie(Movie movie, const TimeRecord* time, TimeValue* start,
                                                   TimeValue* duration, std::uint32_t flags,
                                                   ComponentInstance exceptImporter) {
  // Stored first, so that the early returns without a range answer -1 and 0.
  store(start, -1);
  store(duration, 0);
  if (!isValid(movie)) return invalidMovie;
  const TimeValue around =
      time ? static_cast<TimeValue>(convertedToScale(time->value, time->scale, (*movie)->timeScale))
           : GetMovieTime_priv(movie, nullptr);
  Range range{0, (*movie)->duration};
  if (knowExtentTable(movie) == noErr && arrivalOf(movie).needsExtents) {
    const TimeTable& table = arrivalOf(movie).extentTable;
    std::vector<LoadedExtent> extents;
    if (!askHandlers(table, &extents)) {  // then nothing speaks against any part
      store(start, range.start);
      store(duration, range.end);
      return noErr;
    }
    range = rangeOfTracks(movie, around, table, extents);
  }
  TimeValue loaded = 0;
  const OSErr error = PrivateGetMaxLoadedTimeInMovie_priv(movie, &loaded, flags, exceptImporter);
  if (error == noErr) {
    // With 300 loaded, a range from 100 to 500 is answered as 100 lasting 200, and one that starts
    // behind 300 as no range, without an error.
    if (range.start > loaded) return noErr;
    range.end = std::min<std::int64_t>(range.end, loaded);
  }
  store(start, range.start);
  store(duration, range.end - range.start);
  // When the loaded time could not be found, the range is still given, uncut, along with the
  // error.
  return recorded(error);
}
