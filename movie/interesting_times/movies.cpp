// The next interesting time of several tracks together, or of one, within the movie's active segment.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/activation.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr std::int16_t anyEdit = nextTimeMediaEdit | nextTimeTrackEdit;
constexpr std::int16_t anySample = nextTimeMediaSample | nextTimeSyncSample | nextTimeStep;

// Going backward, the stretch lies before the time.
struct Found {
  TimeValue time = -1, duration = 0;
};

class Search {
 public:
  std::vector<Track> tracks;
  Movie movie;
  TimeValue end;    // of the movie, or of the one track
  bool isOneTrack;  // then the last thing found ends with its edit
  std::int16_t flags;
  Fixed rate;

  Found run(TimeValue time) const;

 private:
  bool forward() const { return rate >= 0; }
  bool hasSegment() const {
    return !(flags & nextTimeIgnoreActiveSegment) && (*movie)->activeSegment.start >= 0;
  }
  TimeValue next(TimeValue from, bool edgeOK) const;
  TimeValue lastEnd(TimeValue time) const;
  bool checkTrackActiveSegment(Track track, Found* found) const;
  bool isShown(Found* found) const {
    return std::any_of(tracks.begin(), tracks.end(),
                       [&](Track track) { return checkTrackActiveSegment(track, found); });
  }
};

// The nearest boundary of any track.
TimeValue Search::next(TimeValue from, bool edgeOK) const {
  const auto asked = static_cast<std::int16_t>((flags & ~nextTimeEdgeOK) | (edgeOK ? nextTimeEdgeOK : 0));
  TimeValue nearest = -1;
  for (Track track : tracks) {
    const TimeValue ended = (*track)->duration;
    // What ends within the movie is found going backward too, also by whoever stands there.
    const bool hasEnded = ended < from || (ended == from && from < end && !forward() && edgeOK);
    const TimeValue time =
        hasEnded ? (forward() ? end : ended) : getTrackNextCoolTime_priv(track, asked, from, rate);
    const bool isAhead = forward() ? time > from : time < from;
    if (time < 0 || !(isAhead || (edgeOK && time == from))) continue;
    if (nearest < 0 || (forward() ? time < nearest : time > nearest)) nearest = time;
  }
  return nearest;
}

// Where that ends, or going backward begins, behind which there is nothing.
TimeValue Search::lastEnd(TimeValue time) const {
  if (isOneTrack) {
    Track track = tracks.front();
    TimeValue start = GetTrackOffset_priv(track), duration = end - start;
    dropError("a track without edits begins at 0",
              GetTrackEditInfo_priv(track, GetTrackEditIndex_priv(track, time), &start, &duration, nullptr,
                                    nullptr, nullptr));
    return forward() ? start + duration : start;
  }
  if (hasSegment()) return forward() ? activeSegmentEnd(movie) : (*movie)->activeSegment.start;
  return forward() ? end : 0;
}

// Whether the stretch can be seen in the active segment; it is cut to it then. What lies behind the segment
// is accepted as nothing, because no more can follow.
bool Search::checkTrackActiveSegment(Track track, Found* found) const {
  if (!hasSegment()) return true;
  const MovieSegment segment = (*movie)->activeSegment;
  const TimeValue64 other = TimeValue64{found->time} + (forward() ? found->duration : -found->duration);
  const TimeValue64 first = std::min<TimeValue64>(found->time, other);
  const TimeValue64 last = std::max<TimeValue64>(found->time, other);
  if (forward() ? first > segment.end : last < segment.start) {
    *found = {};
    return true;
  }
  if (forward() && first < segment.start) {
    if (last < segment.start) return false;
    if (!(flags & anyEdit)) {
      const std::int32_t sample = sampleShownAt(track, found->time);
      if (!(flags & anySample) || sample == 0 || sample != sampleShownAt(track, segment.start)) return false;
    }
  } else if (!forward() && last > segment.end && (!(flags & anyEdit) || first > segment.end)) {
    return false;
  }
  const auto from = static_cast<TimeValue>(std::max<TimeValue64>(first, segment.start));
  const auto to = static_cast<TimeValue>(std::min<TimeValue64>(last, segment.end));
  *found = {forward() ? from : to, to - from};
  return true;
}

// Each turn begins behind the last one, so that it ends.
Found Search::run(TimeValue time) const {
  bool edgeOK = flags & nextTimeEdgeOK;
  if (!edgeOK && time == (forward() ? end : 0)) return {};
  Found found;
  do {
    found = {next(time, edgeOK), 0};
    if (found.time < 0) return {};
    time = found.time;
    edgeOK = false;
    const TimeValue after = next(time, false);
    found.duration = std::abs((after >= 0 ? after : lastEnd(time)) - time);
  } while (!isShown(&found));
  const bool isMerelyTheEnd = found.time == end && !(flags & nextTimeTrackEdit);
  return found.time < 0 || isMerelyTheEnd ? Found{} : found;
}

bool isTrackInteresting(Track track, std::int16_t typeCount, const OSType* types) {
  if (!((*track)->versionFlags & trackEnabled)) return false;
  if (typeCount <= 0 || !types) return true;
  Media media = (*track)->media;
  if (!media) return false;
  return std::any_of(types, types + typeCount, [&](OSType type) {
    if (type == (*media)->handlerDesc.subType) return true;
    bool has = false;
    return (*media)->handler && MediaHasCharacteristic((*media)->handler, type, &has) == noErr && has;
  });
}

void answer(OSErr error, const Found& found, TimeValue* time, TimeValue* duration) {
  RSetMoviesError_priv(error);
  if (time) *time = found.time;
  if (duration) *duration = found.duration;
}

}  // namespace

void GetTrackNextInterestingTime_priv(Track track, std::int16_t flags, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration) {
  Found found;
  OSErr error = noErr;
  if (!isTrack(track)) {
    error = invalidTrack;
  } else if (time < 0 || time > (*track)->duration) {
    error = noSampleAtTime;
  } else if (!GetTrackMediaComponent_priv(track)) {
    error = invalidMedia;
  } else {
    found = Search{{track}, (*track)->movie, (*track)->duration, true, flags, rate}.run(time);
  }
  answer(error, found, interestingTime, interestingDuration);
}

void GetMovieNextInterestingTime_priv(Movie movie, std::int16_t flags, std::int16_t typeCount,
                                      const OSType* types, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration) {
  Found found;
  OSErr error = noErr;
  if (!isMovie(movie)) {
    error = invalidMovie;
  } else if (time < 0 || time > (*movie)->duration) {
    error = noSampleAtTime;
  } else {
    Search search{{}, movie, (*movie)->duration, false, flags, rate};
    for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
      Track track = (*movie)->tracks[i];
      if (isTrackInteresting(track, typeCount, types)) search.tracks.push_back(track);
    }
    if (search.tracks.empty()) error = noTrackInMovie;
    found = search.run(time);
  }
  answer(error, found, interestingTime, interestingDuration);
}
