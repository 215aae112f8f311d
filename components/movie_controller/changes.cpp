/*
 * Finds out what has changed in a movie by comparing stored values with its present ones. watch
 * sets the starting point; then take is called until it returns nothing. Each call hands out at
 * most one change and stores the new value first, so that the next call goes on to the next one.
 * Load state and waiting come first; chapters are read only once the movie is complete.
 */
#include "changes.h"

#include <algorithm>
#include <utility>

#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

namespace {

std::vector<TimeValue> startsOfChapters(Movie movie) {
  std::vector<TimeValue> starts;
  Owned<MRArrayRef> all;
  if (KMGetMovieProperty(movie, 'chap', 'clst', sizeof(MRArrayRef), all.out(), nullptr) != noErr || !all)
    return starts;
  for (MRIndex i = 0; i < MRArrayGetCount(all); ++i) {
    const auto chapter = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(all, i));
    const auto start = static_cast<MRNumberRef>(MRDictionaryGetValue(chapter, MRLiteral("StartTime")));
    TimeValue time = 0;
    if (start) MRNumberGetValue(start, kMRNumberSInt32, &time);
    starts.push_back(time);
  }
  return starts;
}

// Counts from 1; 0 means a time before the first chapter, or no chapters. With starts at 0, 600
// and 1200, time 600 gives 2. The starts must ascend.
std::int32_t chapterAt(const std::vector<TimeValue>& starts, TimeValue time) {
  return static_cast<std::int32_t>(std::upper_bound(starts.begin(), starts.end(), time) - starts.begin());
}

}  // namespace

void MovieChanges::watch(Movie movie) {
  *this = {};
  if (!movie) return;
  // Its server may have broken off before anybody watched, and its viewer must hear of that too.
  loadState_ = std::max<std::int32_t>(GetMovieLoadState(movie), loadStateLoading);
  duration_ = GetMovieDuration(movie);
  isNew_ = chaptersMayDiffer_ = true;
}

std::optional<MovieChanges::Change> MovieChanges::take(Movie movie, bool waits) {
  if (loadState_ < loadStateComplete) {
    const std::int32_t state = GetMovieLoadState(movie);
    if (std::exchange(loadState_, state) != state) {
      chaptersMayDiffer_ = true;
      return Change{controllerLoadStateChanged, state};
    }
    // Only the beginning of a wait is told. Its end is just stored, so that the next wait counts
    // again.
    if (std::exchange(waits_, waits) != waits && waits) return Change{controllerWaiting, 0};
  }
  const TimeValue duration = GetMovieDuration(movie);
  chaptersMayDiffer_ |= std::exchange(duration_, duration) != duration;
  // Their names and times lie in the film's data, which nobody waits for here.
  if (loadState_ < loadStateComplete) {
    // A movie that was still loading when watched has its chapters told as news later; one that
    // was complete has them taken over silently.
    isNew_ = false;
    return std::nullopt;
  }
  const bool isNew = std::exchange(isNew_, false);
  if (std::exchange(chaptersMayDiffer_, false)) {
    std::vector<TimeValue> starts = startsOfChapters(movie);
    const bool areOthers = starts != chapters_;
    chapters_ = std::move(starts);
    if (areOthers && !isNew) return Change{controllerChaptersChanged, 0};
  }
  const std::int32_t chapter = chapterAt(chapters_, GetMovieTime(movie, nullptr));
  const bool isOther = std::exchange(chapter_, chapter) != chapter;
  return isOther && !isNew ? std::optional(Change{controllerChapterChanged, chapter}) : std::nullopt;
}
