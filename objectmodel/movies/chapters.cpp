/*
 * Finds a movie's chapters by number, by name or by the current time, and counts them. Everything
 * rests on FindTrackChapterByIndex, which asks the controller for one chapter. The searches walk
 * up from 1 until that fails, while counting probes a few numbers instead. Names come from the
 * movie's own chapter list where an entry has the same start time, and otherwise from what the
 * controller told.
 */
#include "objectmodel/movies/chapters.h"

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "kinemo/controller_actions.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "objectmodel/names.h"

namespace {

// Calls `visit` for each chapter until it answers false.
template <typename Visit>
OSErr CallForEachChapter(ComponentInstance controller, Visit visit) {
  if (!controller) return paramErr;
  MovieChapter chapter{};
  // The first index that fails ends the walk, whatever the error was, so numbers must run on
  // without gaps.
  for (std::int32_t i = 1; FindTrackChapterByIndex(controller, i, &chapter) == noErr; ++i) {
    if (!visit(chapter)) break;
  }
  return noErr;
}

// What the movie itself calls the chapter that begins at a time; NULL when it has none there.
Owned<MRStringRef> nameInMovie(MRArrayRef chapters, TimeValue start) {
  for (MRIndex i = 0; chapters && i < MRArrayGetCount(chapters); ++i) {
    const auto chapter = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(chapters, i));
    const auto number = static_cast<MRNumberRef>(MRDictionaryGetValue(chapter, MRLiteral("StartTime")));
    // Starts at -1 for each entry, so nothing is carried over from the entry before.
    TimeValue found = -1;
    if (!number || !MRNumberGetValue(number, kMRNumberSInt32, &found) || found != start) continue;
    // The dictionary belongs to the array, so the name is retained to outlive both.
    return Owned<MRStringRef>::retained(
        static_cast<MRStringRef>(MRDictionaryGetValue(chapter, MRLiteral("Name"))));
  }
  return {};
}

Owned<MRArrayRef> chaptersOf(Movie movie) {
  Owned<MRArrayRef> all;
  dropError("NULL without chapters",
            KMGetMovieProperty_priv(movie, 'chap', 'clst', sizeof(MRArrayRef), all.out(), nullptr));
  return all;
}

Owned<MRStringRef> nameOfChapter(MRArrayRef all, const MovieChapter& chapter) {
  const Owned<MRStringRef> name = nameInMovie(all, chapter.start);
  return name ? name : nameFromStored(chapter.name);
}

}  // namespace

Owned<MRStringRef> GetChapterName(Movie movie, const MovieChapter& chapter) {
  return nameOfChapter(chaptersOf(movie), chapter);
}

OSErr FindTrackChapterByIndex(ComponentInstance controller, std::int32_t index, MovieChapter* chapter) {
  if (!controller || index < 1) return paramErr;
  // A controller that does not know chapters leaves the record alone.
  ControllerChapter found{static_cast<std::uint32_t>(index), -1, {}};
  const ComponentResult result = MCDoAction(controller, controllerGetChapter, &found);
  if (result < 0) return static_cast<OSErr>(result);
  // The start was set to -1 before the call. If it is still -1, the controller reported no error
  // but filled nothing in.
  if (found.start == -1) return paramErr;
  *chapter = {index, found.start, stringOf(found.name)};
  return noErr;
}

OSErr CountMovieChapters(ComponentInstance controller, std::int32_t* count) {
  *count = 0;
  if (!controller) return paramErr;
  // To find one, a controller may look at all of them: so few are asked for.
  const auto isThere = [&](std::int32_t index) {
    MovieChapter chapter{};
    return FindTrackChapterByIndex(controller, index, &chapter) == noErr;
  };
  // `*count` is the highest number known to be there, or 0, and `behind` ends up as one that is
  // not.
  std::int32_t behind = 1;
  // Doubles until a chapter is missing, then halves the gap. With 5 chapters, 1, 2 and 4 are there
  // and 8 is not; 6 is not, 5 is, and the count is 5.
  for (; behind < 1 << 30 && isThere(behind); behind *= 2) *count = behind;
  while (behind - *count > 1) {
    const std::int32_t middle = *count + (behind - *count) / 2;
    (isThere(middle) ? *count : behind) = middle;
  }
  return noErr;
}

OSErr FindTrackChapterByName(Movie movie, ComponentInstance controller, MRStringRef name,
                             MovieChapter* chapter) {
  OSErr result = paramErr;
  // Fetched once before the walk, so that the list is not asked for again with each candidate.
  const Owned<MRArrayRef> all = chaptersOf(movie);
  CallForEachChapter(controller, [&](const MovieChapter& candidate) {
    // Of several chapters with the same name, the first one wins.
    if (!isSameName(nameOfChapter(all, candidate), name)) return true;
    *chapter = candidate;
    result = noErr;
    return false;
  });
  return result;
}

OSErr FindCurrentChapter(Movie movie, ComponentInstance controller, MovieChapter* chapter) {
  const TimeValue now = GetMovieTime_priv(movie, nullptr);
  OSErr result = paramErr;
  CallForEachChapter(controller, [&](const MovieChapter& candidate) {
    // Relies on chapters coming in order of time. With starts at 0, 600 and 1200 and the time at
    // 700, the walk keeps 0, then 600, and stops at 1200. Before the first start the result stays
    // paramErr.
    if (candidate.start > now) return false;
    *chapter = candidate;
    result = noErr;
    return true;
  });
  return result;
}
