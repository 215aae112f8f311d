#include "objectmodel/movies/chapters.h"

#include "host/errors.h"
#include "host/pascal_text.h"
#include "kinemo/controller_actions.h"
#include "movie/movie_time.h"

namespace {

// Calls `visit` for each chapter until it answers false.
template <typename Visit>
OSErr CallForEachChapter(ComponentInstance controller, Visit visit) {
  if (!controller) return paramErr;
  MovieChapter chapter{};
  for (std::int32_t i = 1; FindTrackChapterByIndex(controller, i, &chapter) == noErr; ++i) {
    if (!visit(chapter)) break;
  }
  return noErr;
}

}  // namespace

OSErr FindTrackChapterByIndex(ComponentInstance controller, std::int32_t index, MovieChapter* chapter) {
  if (!controller || index < 1) return paramErr;
  // A controller that does not know chapters leaves the record alone.
  ControllerChapter found{static_cast<std::uint32_t>(index), -1, {}};
  const ComponentResult result = MCDoAction(controller, controllerGetChapter, &found);
  if (result < 0) return static_cast<OSErr>(result);
  if (found.start == -1) return paramErr;
  *chapter = {index, found.start, stringOf(found.name)};
  return noErr;
}

OSErr CountMovieChapters(ComponentInstance controller, std::int32_t* count) {
  *count = 0;
  return CallForEachChapter(controller, [&](const MovieChapter&) { return ++*count > 0; });
}

OSErr FindTrackChapterByName(ComponentInstance controller, const std::string& name, MovieChapter* chapter) {
  OSErr result = paramErr;
  CallForEachChapter(controller, [&](const MovieChapter& candidate) {
    if (IdenticalString(PascalText(candidate.name), PascalText(name)) != 0) return true;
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
    if (candidate.start > now) return false;
    *chapter = candidate;
    result = noErr;
    return true;
  });
  return result;
}
