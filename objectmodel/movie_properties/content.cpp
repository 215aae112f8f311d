// What there is in a movie.
#include "kinemo/movies.h"
#include "movie/movie.h"
#include "moviefile/movie_status.h"
#include "objectmodel/movie_properties/property.h"
#include "objectmodel/movies/chapters.h"
#include "objectmodel/movies/movie_lookups.h"

namespace {

// The usual test of hasTrack: a track counts if it is enabled and its media has the
// characteristic.
constexpr std::int32_t byCharacteristic = matchesMediaCharacteristic | onlyEnabledTracks;

// Asking for the first matching track is enough, as only its existence matters.
bool hasTrack(Movie movie, OSType type, std::int32_t flags = byCharacteristic) {
  return GetMovieIndTrackType_priv(movie, 1, type, flags) != nullptr;
}
// This goes by media type and without the flag for enabled tracks, so a disabled 'strm' track
// makes the movie streaming too.
bool isStreaming(Movie movie) { return hasTrack(movie, 'strm', matchesMediaType); }
// A movie without tracks has no duration by this test, nor has one with an enabled track of the
// characteristic 'noti'.
bool hasDuration(Movie movie) { return GetMovieTrackCount_priv(movie) > 0 && !hasTrack(movie, 'noti'); }
// If the question itself fails, the answer is false, and getKind then takes the movie for 'loc?'
// unless it is streaming.
bool isFastStart(Movie movie) {
  bool needsTimeTable = false;
  return KMMovieNeedsTimeTable_priv(movie, &needsTimeTable) == noErr && needsTimeTable;
}

// Enabled tracks whose media has a characteristic.
OSErr getCharacteristic(KMOMovieObject& object, OSType id, ComponentMessage message) {
  constexpr struct {
    // The id that a client asks for often differs from the characteristic that is looked up:
    // 'key?' asks for 'keyf' and 'svd?' for 'vsnd'. A new pair also needs a row in contentRows, or
    // GetProperty won't find it.
    OSType id, characteristic;
  } tests[] = {{'eyes', 'eyes'}, {'txt?', 'text'}, {'key?', 'keyf'}, {'skn?', 'skin'}, {'stp?', 'step'},
               {'svd?', 'vsnd'}, {'vfr?', 'vfrr'}, {'nli?', 'nonl'}, {'mgp?', 'mpeg'}};
  for (const auto& test : tests) {
    if (test.id == id) return setResult(message, 'bool', hasTrack(object.movie(), test.characteristic));
  }
  return noSuchProperty;
}

OSErr getKind(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Movie movie = object.movie();
  const auto answer = [&](bool value) { return setResult(message, 'bool', value); };
  switch (id) {
    case 'str?':
      return answer(isStreaming(movie));
    case 'dur?':
      return answer(hasDuration(movie));
    case 'fst?':
      return answer(isFastStart(movie));
    case 'lst?':
      // 'lst?' and 'sst?' can't both be true, since they need opposite answers from hasDuration.
      // Both can be false: a movie with a 'strm' track, an enabled 'noti' track and an enabled
      // 'timb' track is neither.
      return answer(isStreaming(movie) && !hasDuration(movie) && !hasTrack(movie, 'timb'));
    case 'sst?':
      return answer(isStreaming(movie) && hasDuration(movie));
    default:
      // Of the rows that lead here only 'loc?' is left for the default. A new id for getKind needs
      // a case of its own, or it gets this answer.
      return answer(!isFastStart(movie) && !isStreaming(movie));
  }
}

OSErr getInteractive(KMOMovieObject& object, OSType, ComponentMessage message) {
  // A controller's own flags decide when there is one; the tracks are looked at only without it.
  // The same movie may therefore answer differently once it gets a controller.
  const bool isInteractive = object.GetController() ? (object.controllerInfo() & controllerIsInteractive) != 0
                                                    : hasTrack(object.movie(), 'actn');
  return setResult(message, 'bool', isInteractive);
}
OSErr getAudio(KMOMovieObject& object, OSType, ComponentMessage message) {
  // The order is that of getInteractive: controller first, then enabled tracks that can be heard.
  // 'ears' and 'snd?' share this answer.
  const bool hasAudio = object.GetController() ? (object.controllerInfo() & controllerHasSound) != 0
                                               : hasTrack(object.movie(), 'ears');
  return setResult(message, 'bool', hasAudio);
}
OSErr getHasFrameRate(KMOMovieObject& object, OSType, ComponentMessage message) {
  Fixed rate = 0;
  // The rate itself is dropped; being able to get one is the answer.
  return setResult(message, 'bool', object.GetFrameRate('frte', &rate) == noErr);
}
OSErr getHasLanguages(KMOMovieObject& object, OSType, ComponentMessage message) {
  return setResult(message, 'bool', GetMovieLanguage(object.movie()).has_value());
}
OSErr getHasChapters(KMOMovieObject& object, OSType, ComponentMessage message) {
  std::int32_t count = 0;
  const OSErr error = CountMovieChapters(object.GetController(), &count);
  // A failed count reads as no chapters, so the client gets false and not the error.
  return setResult(message, 'bool', error == noErr && count > 0);
}

// The third entry decides what becomes of a write. With isReadOnly it ends at the row; with
// nullptr SetProperty goes on to the generic object and then to the toolbox.
constexpr MovieProperty contentRows[] = {
    {'?toy', getInteractive, isReadOnly}, {'ears', getAudio, isReadOnly},
    {'snd?', getAudio, isReadOnly},       {'eyes', getCharacteristic, nullptr},
    {'txt?', getCharacteristic, nullptr}, {'key?', getCharacteristic, nullptr},
    {'skn?', getCharacteristic, nullptr}, {'stp?', getCharacteristic, nullptr},
    {'svd?', getCharacteristic, nullptr}, {'vfr?', getCharacteristic, nullptr},
    {'nli?', getCharacteristic, nullptr}, {'mgp?', getCharacteristic, nullptr},
    {'str?', getKind, nullptr},           {'dur?', getKind, nullptr},
    {'fst?', getKind, nullptr},           {'lst?', getKind, nullptr},
    {'sst?', getKind, nullptr},           {'loc?', getKind, nullptr},
    {'fps?', getHasFrameRate, nullptr},   {'lan?', getHasLanguages, nullptr},
    {'chp?', getHasChapters, nullptr},
};

}  // namespace

constinit const std::span<const MovieProperty> contentProperties(contentRows);
