#include "movie/text_search.h"

#include <cstdlib>

#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_kinds.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/language_text.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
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

struct Hit {
  Track track = nullptr;
  TimeValue time = -1, duration = 0;
  std::int32_t offset = 0;
  std::int16_t length = 0;  // of the text, in characters
};

class Search {
 public:
  Search(Movie movie, const void* text, Size size, std::uint32_t flags, TimeValue start, std::int16_t offset)
      : movie_(movie),
        text_(text),
        size_(size),
        flags_(flags),
        start_(start),
        givenOffset_(offset),
        offset_(offset),
        bestKey_(isBackward() ? -1 : 2 * TimeValue64{(*movie)->duration}) {
    constexpr std::int16_t own = findInPresentSample | findFromOffset;
    handlerFlags_ = static_cast<std::int16_t>(flags & 0xFFFF & ~std::uint32_t{own});
    if (offset >= 0) handlerFlags_ |= own;
  }

  Hit run(Track first);

 private:
  bool isBackward() const { return flags_ & searchTextBackward; }
  bool holdsStart(const Hit& hit) const {
    return hit.time <= start_ && start_ < TimeValue64{hit.time} + hit.duration;
  }
  Hit ask(Track track, MRStringRef string, std::int16_t handlerFlags, TimeValue time);
  Hit searchTrack(Track track, bool isFirst);
  void searchTracks(std::int32_t from, std::int32_t to, Track first);
  void rank(const Hit& hit, std::int32_t index);

  Movie movie_;
  const void* text_;
  Size size_;
  std::uint32_t flags_;
  TimeValue start_;
  std::int16_t givenOffset_;
  std::int32_t offset_;  // what handlers get, and replace
  std::int16_t handlerFlags_ = 0;

  Hit best_;
  std::int32_t bestIndex_ = 0;
  TimeValue64 bestKey_;
};

Hit Search::ask(Track track, MRStringRef string, std::int16_t handlerFlags, TimeValue time) {
  Hit hit{.track = track, .length = static_cast<std::int16_t>(MRStringGetLength(string))};
  const ComponentResult error = TextMediaFindNextTextMRString(
      GetTrackMediaComponent_priv(track), string, handlerFlags, time, &hit.time, &hit.duration, &offset_);
  if (error != noErr) hit.time = -1;
  hit.offset = offset_;
  return hit;
}

Hit Search::searchTrack(Track track, bool isFirst) {
  TimeValue time = start_;
  std::int16_t handlerFlags = handlerFlags_;
  // Backward from where the track shows nothing: from what comes next, without looking into that.
  if (isBackward() && start_ < (*track)->duration && TrackTimeToMediaTime_priv(start_, track) < 0) {
    TimeValue next = -1;
    GetTrackNextInterestingTime_priv(track, nextTimeMediaSample, start_, 0x10000, &next, nullptr);
    if (next >= 0) {
      time = next;
      handlerFlags = static_cast<std::int16_t>(handlerFlags & ~findInPresentSample);
    }
  }
  Owned<MRStringRef> string;
  Hit hit;
  const bool converts =
      copyTextOfLanguage(text_, size_, GetMediaLanguage_priv((*track)->media), string.out()) == noErr;
  if (converts) hit = ask(track, string, handlerFlags, time);
  handlerFlags_ = static_cast<std::int16_t>(handlerFlags_ & ~findFromOffset);
  if (!converts || isFirst || givenOffset_ == 0 || !(handlerFlags_ & findInPresentSample)) return hit;
  // The search begins in the middle of what is shown: what other tracks show already lies before that.
  const TimeValue64 near = TimeValue64{hit.time} + (isBackward() ? hit.duration : 0);
  if (std::abs(time - near) <= 1) return hit;
  return ask(track, string, static_cast<std::int16_t>(handlerFlags_ & ~findInPresentSample), time);
}

// The nearest hit in the direction of the search is the best one; of several at the same time, that of the
// first track.
void Search::rank(const Hit& hit, std::int32_t index) {
  if (hit.time < 0 || (!(handlerFlags_ & findInPresentSample) && holdsStart(hit))) return;
  TimeValue64 key = hit.time;
  if (hit.time < start_ || (hit.time == start_ && givenOffset_ > hit.offset)) key += (*movie_)->duration;
  if (isBackward()) key += hit.duration - 1;
  const bool isBetter = isBackward() ? key > bestKey_ : key < bestKey_;
  if (!isBetter && (key != bestKey_ || index >= bestIndex_)) return;
  best_ = hit;
  bestIndex_ = index;
  bestKey_ = key;
}

void Search::searchTracks(std::int32_t from, std::int32_t to, Track first) {
  for (std::int32_t index = from; index <= to; ++index) {
    Track track = (*movie_)->tracks[index - 1];
    if (track != first && !canSearch(track, flags_ & searchTextEnabledTracksOnly)) continue;
    rank(searchTrack(track, track == first), index);
  }
}

Hit Search::run(Track first) {
  if (flags_ & searchTextOneTrackOnly) return searchTrack(first, true);
  const std::int32_t index = FindTrackIndex_priv(first);
  searchTracks(index, (*movie_)->trackCount, first);
  handlerFlags_ = static_cast<std::int16_t>(handlerFlags_ & ~findInPresentSample);
  searchTracks(1, index - 1, first);
  return best_;
}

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

}  // namespace

OSErr MovieSearchText_priv(Movie movie, const void* text, Size size, std::uint32_t flags, Track* track,
                           TimeValue* time, std::int32_t* offset) {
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
  const Hit hit = Search(movie, text, size, flags, start, givenOffset).run(first);
  if (hit.time < 0) return static_cast<OSErr>(RSetMoviesError_priv(textNotFound));
  show(movie, hit, flags);
  if (track) *track = hit.track;
  if (time) *time = hit.time;
  if (offset) *offset = hit.offset;
  return static_cast<OSErr>(RSetMoviesError_priv(noErr));
}
