/*
 * Answers scripts that ask a chapter for its name, number, start, end and duration, all read only.
 * The object keeps just a chapter number and a weak link to its movie. Each question therefore
 * locks the movie, looks the chapter up again through the movie's controller, and works the answer
 * out from the current start times. Codes outside the chapter's own table go on to the generic
 * object.
 */
#include "objectmodel/movies/chapter_object.h"

#include <algorithm>

#include "movie/movie.h"
#include "objectmodel/movies/chapters.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/names.h"

namespace {

constexpr InterfaceEntry chapterProperties[] = {
    {"Duration", 'time', 'dura', 'trcd', InterfaceEntry::isReadOnly},
    {"EndTime", 'time', 'endt', 'trcd', InterfaceEntry::isReadOnly},
    {"Name", 'nrml', 'name', 'mrst', InterfaceEntry::isReadOnly},
    {"Number", 'nrml', 'numb', 'long', InterfaceEntry::isReadOnly},
    {"StartTime", 'time', 'strt', 'trcd', InterfaceEntry::isReadOnly},
};

// Both reading and writing ask this first, so a row added to the table is at once claimed by both.
bool isOwn(OSType property) {
  return std::ranges::any_of(chapterProperties,
                             [&](const auto& entry) { return propertyInfoOf(entry).property == property; });
}

}  // namespace

KMOChapterObject::KMOChapterObject(std::int32_t number, KMOMovieObject& movie)
    : KMOGenericObject('chap', movie.token()), number_(number), movie_(movie.weak_from_this()) {}

const InterfaceDescription& KMOChapterObject::description() const {
  static const auto& description = *new InterfaceDescription({chapterProperties}, {}, {});
  return description;
}

OSErr KMOChapterObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  if (!isOwn(property)) return KMOGenericObject::GetProperty(propertyClass, property, message);
  // While a message is on its way to the chapter, its movie may be closed.
  const auto held = movie_.lock();
  if (!held) return noSuchObject;
  // The cast holds because the constructor takes the link from a KMOMovieObject and nothing else.
  auto& object = static_cast<KMOMovieObject&>(*held);
  Movie movie = object.movie();
  ComponentInstance controller = object.GetController();
  MovieChapter chapter, next;
  // The chapter is found by number, so after an edit the same object may tell of different times,
  // or fail here.
  const OSErr error = FindTrackChapterByIndex(controller, number_, &chapter);
  if (error != noErr) return error;
  // A chapter ends before the next one begins, which may be where it begins itself.
  const TimeValue end = FindTrackChapterByIndex(controller, number_ + 1, &next) == noErr
                            ? std::max(chapter.start, next.start - 1)
                            : GetMovieDuration_priv(movie);
  const auto answer = [&](TimeValue time) { return setResult(message, 'trcd', timeOfMovie(movie, time)); };
  // With starts at 600 and 1200, the first chapter ends at 1199 and lasts 599. If both start at
  // 600, it ends at 600 and lasts 0.
  switch (property) {
    case 'strt':
      return answer(chapter.start);
    case 'dura':
      return answer(end - chapter.start);
    case 'endt':
      return answer(end);
    case 'numb':
      return setResult(message, 'long', number_);
    // Only 'name' gets here, because isOwn lets no code through but the five of the table. A new
    // row needs its own case, or it would answer with the name.
    default:
      return setNameResult(message, GetChapterName(movie, chapter));
  }
}

// Own properties are refused before the movie is looked at, so the error is the same when the
// movie has gone.
OSErr KMOChapterObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  return isOwn(property) ? propertyIsReadOnly
                         : KMOGenericObject::SetProperty(propertyClass, property, message);
}
