#include "movie/text_search.h"

#include <functional>
#include <tuple>
#include <utility>

#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_kinds.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/language_text.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

constexpr OSErr nothingToSearch = -1;

// Flags for media handlers, beside the client's own.
enum HandlerFlags : std::int16_t { findInPresentSample = 0x1, findFromOffset = 0x10 };

bool hasText(Track track) {
  bool has = false;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  return handler && MediaHasCharacteristic(handler, 'text', &has) == noErr && has;
}

bool canSearch(Track track, bool onlyEnabled) {
  return (!onlyEnabled || GetTrackEnabled_priv(track)) && hasText(track);
}

// The track itself, when it is one of the movie's, or else the first one that can be searched.
Track getTrack(Movie movie, Track track, bool onlyEnabled) {
  if (isTrack(track) && (*track)->movie == movie && canSearch(track, onlyEnabled)) return track;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    if (canSearch((*movie)->tracks[i], onlyEnabled)) return (*movie)->tracks[i];
  }
  return nullptr;
}

// Makes the string that is looked for in a track of a language.
using WantedText = std::function<OSErr(std::int16_t language, MRStringRef* string)>;

struct Hit {
  Track track = nullptr;
  std::int32_t index = 0;  // of the track
  TimeValue time = -1, duration = 0;
  std::int32_t offset = 0;
  std::int16_t length = 0;  // of the text, in characters

  bool holds(TimeValue moment) const { return time <= moment && moment < TimeValue64{time} + duration; }
  auto place() const { return std::tuple(time, index, offset); }
};

// All hits of a movie are in one order: by the time at which their text appears, by track, by character. Each
// track tells its first one behind the place where the search begins, or before it, and the nearest wins.
class Search {
 public:
  Search(Movie movie, const WantedText& text, std::uint32_t flags, TimeValue start, std::int16_t offset)
      : movie_(movie), text_(text), flags_(flags), start_(start), offset_(offset) {}

  Hit run(Track first) {
    firstIndex_ = FindTrackIndex_priv(first);
    if (flags_ & searchTextOneTrackOnly) return searchTrack(firstIndex_);
    Hit best;
    for (std::int32_t i = 1; i <= (*movie_)->trackCount; ++i) {
      if (i != firstIndex_ && !canSearch((*movie_)->tracks[i - 1], flags_ & searchTextEnabledTracksOnly))
        continue;
      const Hit hit = searchTrack(i);
      if (hit.time >= 0 && (best.time < 0 || isNearer(hit, best))) best = hit;
    }
    return best;
  }

 private:
  bool isBackward() const { return flags_ & searchTextBackward; }

  // Whether the search comes to it before it has to go round.
  bool liesAhead(const Hit& hit) const {
    if (hit.index == firstIndex_ && hit.holds(start_))
      return offset_ >= 0 && (isBackward() ? hit.offset < offset_ : hit.offset >= offset_);
    const auto place = std::pair(hit.time, hit.index), start = std::pair(start_, firstIndex_);
    return isBackward() ? place < start : place > start;
  }
  bool isNearer(const Hit& hit, const Hit& other) const {
    if (liesAhead(hit) != liesAhead(other)) return liesAhead(hit);
    return isBackward() ? hit.place() > other.place() : hit.place() < other.place();
  }

  Hit searchTrack(std::int32_t index) const {
    const Track track = (*movie_)->tracks[index - 1];
    Owned<MRStringRef> string;
    if (text_(GetMediaLanguage_priv((*track)->media), string.out()) != noErr) return {};
    if (index == firstIndex_)
      return ask(index, string, offset_ < 0 ? 0 : findInPresentSample | findFromOffset, offset_);
    // The text that the track shows now may have come up before the search begins, or with it.
    const Hit hit = ask(index, string, findInPresentSample, 0);
    return hit.time < 0 || !hit.holds(start_) || liesAhead(hit) ? hit : ask(index, string, 0, 0);
  }

  Hit ask(std::int32_t index, MRStringRef string, int ownFlags, std::int32_t offset) const {
    const Track track = (*movie_)->tracks[index - 1];
    constexpr std::uint32_t own = findInPresentSample | findFromOffset;
    TimeValue time = start_;
    // Backward from where the track shows nothing: from what comes next, without looking into that.
    if (isBackward() && start_ < (*track)->duration && TrackTimeToMediaTime_priv(start_, track) < 0) {
      TimeValue next = -1;
      GetTrackNextInterestingTime_priv(track, nextTimeMediaSample, start_, fixedOne, &next, nullptr);
      if (next >= 0) {
        time = next;
        ownFlags &= ~findInPresentSample;
      }
    }
    Hit hit{.track = track,
            .index = index,
            .offset = offset,
            .length = static_cast<std::int16_t>(MRStringGetLength(string))};
    const auto flags =
        static_cast<std::int16_t>((flags_ & 0xFFFF & ~own) | static_cast<std::uint32_t>(ownFlags));
    const ComponentResult error = TextMediaFindNextTextMRString(
        GetTrackMediaComponent_priv(track), string, flags, time, &hit.time, &hit.duration, &hit.offset);
    if (error != noErr) hit.time = -1;
    return hit;
  }

  const Movie movie_;
  const WantedText& text_;
  const std::uint32_t flags_;
  const TimeValue start_;
  const std::int16_t offset_;  // below 0: not in the text that the first track shows
  std::int32_t firstIndex_ = 0;
};

void unhiliteAllTracks(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if (hasText(track)) TextMediaHiliteTextSample(GetTrackMediaComponent_priv(track), -1, -1, -1, nullptr);
  }
}

void show(Movie movie, const Hit& hit, std::uint32_t flags) {
  if (!(flags & searchTextDontGoToFound)) {
    SetMovieTimeValue_priv(movie, hit.time + (flags & searchTextBackward ? hit.duration - 1 : 0));
  }
  if (!(flags & searchTextDontHilite)) {
    unhiliteAllTracks(movie);
    const auto first = static_cast<std::int16_t>(hit.offset);
    TextMediaHiliteTextSample(GetTrackMediaComponent_priv(hit.track), hit.time, first,
                              static_cast<std::int16_t>(first + hit.length), nullptr);
  }
  MoviesTask_priv(movie, 0);
}

OSErr searchMovie(Movie movie, const WantedText& text, std::uint32_t flags, Track* track, TimeValue* time,
                  std::int32_t* offset) {
  if (!isValid(movie)) return invalidMovie;
  Track first = getTrack(movie, track ? *track : nullptr, flags & searchTextEnabledTracksOnly);
  if (!first) return nothingToSearch;
  TimeValue start = time && *time >= 0 ? *time : GetMovieTime_priv(movie, nullptr);
  const TimeValue end = (*movie)->duration;
  if (start > end) {
    if (!(flags & searchTextWraps)) return nothingToSearch;
    start = flags & searchTextBackward ? end : 0;
  }
  const auto givenOffset = static_cast<std::int16_t>(offset ? *offset : -1);
  const Hit hit = Search(movie, text, flags, start, givenOffset).run(first);
  if (hit.time < 0) return static_cast<OSErr>(RSetMoviesError_priv(textNotFound));
  show(movie, hit, flags);
  if (track) *track = hit.track;
  if (time) *time = hit.time;
  if (offset) *offset = hit.offset;
  return static_cast<OSErr>(RSetMoviesError_priv(noErr));
}

}  // namespace

OSErr searchMovieForString(Movie movie, MRStringRef text, std::uint32_t flags, Track* track, TimeValue* time,
                           std::int32_t* offset) {
  const auto same = [&](std::int16_t, MRStringRef* string) {
    *string = MRRetain(text);
    return OSErr{noErr};
  };
  return searchMovie(movie, same, flags, track, time, offset);
}
OSErr MovieSearchText_priv(Movie movie, const void* text, Size size, std::uint32_t flags, Track* track,
                           TimeValue* time, std::int32_t* offset) {
  const auto inLanguage = [&](std::int16_t language, MRStringRef* string) {
    return copyTextOfLanguage(text, size, language, string);
  };
  return searchMovie(movie, inLanguage, flags, track, time, offset);
}
