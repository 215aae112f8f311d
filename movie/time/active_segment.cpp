// The part of a movie that plays.
#include <algorithm>
#include <cstdint>

#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/time_bases.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/valid.h"

namespace {

// ForEachMedia_priv gets this with the address of a MovieSegment. The handlers hear the bounds
// after all cutting, so even where the movie stores -1 as its start they get a real one.
OSErr tellMediaActiveSegmentChanged(Media media, Word segment) {
  const auto& told = *segment.to<const MovieSegment*>();
  if ((*media)->handler) MediaSetActiveSegment((*media)->handler, told.start, told.end);
  return noErr;
}

// A stretch that ends no later than this.
MovieSegment cutAt(TimeValue last, TimeValue start, TimeValue duration) {
  // The sum is made in 64 bits, as start plus duration may exceed a TimeValue. A negative duration
  // counts as 0. The start is not cut: last 600, start 700 and duration 50 give {700, 600}, which
  // the caller has to put right.
  const TimeValue64 end = TimeValue64{start} + std::max(duration, 0);
  return {start, static_cast<TimeValue>(std::min<TimeValue64>(last, end))};
}

MovieSegment previewOf(const MovieType& movie) {
  return cutAt(INT32_MAX, movie.previewTime, movie.previewDuration);
}

// What a track can play of its movie.
MovieSegment partToPlay(const TrackType& track) {
  const MovieType& movie = **track.movie;
  MovieSegment part{0, track.duration};
  // A negative start means that no segment is set. Then the preview counts in preview mode, and
  // otherwise the whole track.
  if (movie.activeSegment.start >= 0) {
    part = movie.activeSegment;
  } else if (movie.playMode & playsPreview) {
    part = previewOf(movie);
  }
  part.end = std::min(part.end, track.duration);
  return part;
}

// The bits of the play mode are compared with the track's flags as they stand. A track needs each
// of them and trackEnabled too; one missing bit leaves it out.
bool takesPart(const TrackType& track) {
  const auto needed = static_cast<std::uint32_t>((*track.movie)->playMode) | trackEnabled;
  return (track.versionFlags & needed) == needed && (*track.movie)->active;
}

// A movie that plays on at its end rests there. When the end moves away it goes on from there, however long it
// has rested. One that follows another movie stays in step with it.
class RestAtEnd {
 public:
  explicit RestAtEnd(Movie movie) : movie_(movie) {
    const TimeBase base = (*movie)->timeBase;
    if (GetTimeBaseMasterTimeBase_priv(base)) return;
    rests_ = isAtEnd();
    GetTimeBaseTime_priv(base, 0, &time_);
  }
  void goOn() const {
    if (!rests_ || !isMovie(movie_)) return;
    const TimeBase base = (*movie_)->timeBase;
    TimeRecord first{}, last{};
    GetTimeBaseStartTime_priv(base, time_.scale, &first);
    GetTimeBaseStopTime_priv(base, time_.scale, &last);
    const bool isForward = GetTimeBaseRate_priv(base) > 0;
    // Forward, at rest at 1000: a stop time moved to 1500 sets the movie to 1000 again, while one
    // still at 1000 changes nothing. Backward, a start time moved from 200 to 100 lets it go on
    // from 200.
    if (isForward ? time_.value >= first.value && time_.value < last.value
                  : time_.value > first.value && time_.value <= last.value)
      SetMovieTime_priv(movie_, &time_);
  }

 private:
  bool isAtEnd() const {
    const Fixed rate = GetTimeBaseRate_priv((*movie_)->timeBase);
    const std::int32_t status = GetTimeBaseStatus_priv((*movie_)->timeBase, nullptr);
    if (rate == 0 || status & timeBaseRateIsPending) return false;
    return status & (rate > 0 ? timeBaseIsAfterStop : timeBaseIsBeforeStart);
  }

  Movie movie_;
  bool rests_ = false;
  TimeRecord time_{};
};

void store(TimeValue* output, TimeValue value) {
  if (output) *output = value;
}

}  // namespace

void SetMovieActiveSegment_priv(Movie movie, TimeValue start, TimeValue duration) {
  if (!isValid(movie)) return;
  const MovieSegment old = (*movie)->activeSegment;
  if ((start < 0 && old.start < 0) || (start == old.start && duration == old.end - old.start)) return;

  const bool isPreview = (*movie)->playMode & playsPreview;
  const TimeValue whole = (*movie)->duration;
  MovieSegment segment{0, whole};
  if (start >= 0) segment = cutAt(isPreview ? INT32_MAX : whole, start, duration);
  if (isPreview) {
    const MovieSegment preview = previewOf(**movie);
    // With a preview of 100 to 300, a segment of 20 to 60 becomes 100 to 100, empty but within the
    // preview. One of 350 to 400 becomes {350, 300} here, and 300 to 300 once the start is cut
    // too.
    segment.start = std::max(segment.start, preview.start);
    segment.end = std::min(std::max(segment.end, preview.start), preview.end);
  }
  segment.start = std::min(segment.start, segment.end);  // nothing plays behind the end
  (*movie)->activeSegment = {start < 0 ? -1 : segment.start, segment.end};

  // A preview may reach beyond the movie, which ends there all the same.
  const TimeRecord first{std::min(segment.start, whole), (*movie)->timeScale, nullptr};
  const TimeRecord last{std::min(segment.end, whole), (*movie)->timeScale, nullptr};
  // Has to be made before the bounds move, since it notes whether the movie rests at the old end,
  // and when.
  const RestAtEnd rest(movie);
  SetTimeBaseStartTime_priv((*movie)->timeBase, &first);
  SetTimeBaseStopTime_priv((*movie)->timeBase, &last);
  coverageChanged(movie);
  dropError("the handlers are only told", ForEachMedia_priv(movie, tellMediaActiveSegmentChanged, &segment));
  rest.goOn();
}

void restoreActiveSegment(Movie movie, const MovieSegment& segment) {
  SetMovieActiveSegment_priv(movie, segment.start, segment.start < 0 ? 0 : segment.end - segment.start);
  // All of it counts again when a movie that was cut gets its end back.
  if (isMovie(movie)) (*movie)->activeSegment = segment;
}

// Outside a preview the stored end may lie behind the movie, as movieDurationChanged() can move
// the stop time and leave the segment alone. A stored 1000 reads as 600 in a movie of 600, and as
// 1000 again in one of 1200.
TimeValue activeSegmentEnd(Movie movie) {
  const MovieType& record = **movie;
  const bool isPreview = record.playMode & playsPreview;
  return isPreview ? record.activeSegment.end : std::min(record.activeSegment.end, record.duration);
}

void movieDurationChanged(Movie movie) {
  const MovieType& record = **movie;
  const bool isPreview = record.playMode & playsPreview;
  const MovieSegment& segment = record.activeSegment;
  // Nothing may be left of the segment.
  if (!isPreview && segment.start >= record.duration) return SetMovieActiveSegment_priv(movie, -1, 0);
  const TimeValue end = segment.start < 0 ? record.duration : std::min(segment.end, record.duration);
  const TimeRecord last{end, record.timeScale, nullptr};
  const RestAtEnd rest(movie);
  SetTimeBaseStopTime_priv(record.timeBase, &last);
  rest.goOn();
}

void GetMovieActiveSegment_priv(Movie movie, TimeValue* start, TimeValue* duration) {
  if (!isValid(movie)) return;
  const TimeValue first = (*movie)->activeSegment.start;
  store(start, first);
  store(duration, first < 0 ? -1 : activeSegmentEnd(movie) - first);
}

void GetTrackActiveSegment_priv(Track track, TimeValue* start, TimeValue* duration) {
  if (!isValid(track)) return;
  store(start, -1);
  store(duration, 0);
  if (!takesPart(**track)) return;
  const MovieSegment part = partToPlay(**track);
  TimeValue first = -1, last = 0;
  TimeValue64 editStart = 0;
  // The edits follow one another, so a running sum gives their place in the movie. A negative
  // media time marks an empty edit, which takes time but is not played. Take lengths of 100
  // (empty), 200, 50 (empty) and 300, and a part of 50 to 500: first becomes 100, last 300 and
  // then 500, so the result is 100 with a duration of 400, the inner gap included.
  for (std::int32_t i = 0; i < (*track)->edits.count && editStart < part.end; ++i) {
    const TrackEditEntry edit = trackEdits(track)[i];
    const TimeValue64 editEnd = editStart + edit.trackDuration;
    if (edit.mediaTime >= 0 && editEnd > part.start) {
      if (first < 0) first = static_cast<TimeValue>(std::max<TimeValue64>(part.start, editStart));
      last = static_cast<TimeValue>(std::min<TimeValue64>(part.end, editEnd));
    }
    editStart = editEnd;
  }
  if (first < 0) return;
  store(start, first);
  store(duration, last - first);
}
