/*
 * Collects the chapters of a movie as an array of dictionaries with name, language, start and end.
 * GetMovieChapterList looks up the movie's chapter track, copies the list that its media handler
 * answers, and appends one entry for each track whose user data holds a chapter name. Only if one
 * was appended is the list sorted by start and the ends set anew. Any error on the way ends the
 * work, and the caller gets no list. Two smaller helpers tell whether a track names chapters for
 * others and remove stored chapter lists from the movie's user data.
 */
#include "movie/chapters.h"

#include "foundation/movies_error.h"
#include "host/memory.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "metadata/user_data_text.h"
#include "movie/edits.h"
#include "movie/language_text.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"

namespace {

using Chapter = Owned<MRMutableDictionaryRef>;

// What the media handler says of its chapters.
OSErr copyHandlersChapters(Track track, Owned<MRMutableArrayRef>* chapters) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // Asks only whether the handler has such a list; its error goes back to the caller as it is.
  ComponentResult error = KMGetComponentPropertyInfo(handler, 'chap', 'clst', nullptr, nullptr, nullptr);
  Owned<MRArrayRef> own;
  if (error == noErr) {
    error = KMGetComponentProperty(handler, 'chap', 'clst', sizeof(MRArrayRef), own.out(), nullptr);
  }
  if (error != noErr) return static_cast<OSErr>(error);
  // The copy can take more entries, but its dictionaries are still the handler's own. So order
  // replaces them and does not write into them.
  chapters->reset(MRArrayCreateMutableCopy(nullptr, own));
  return *chapters ? OSErr{noErr} : memFullErr;
}

// The kind has to match the type of the value, which is handed over as a bare pointer. False means
// that no number could be made, and the chapter then lacks this key.
template <typename Number>
bool put(const Chapter& chapter, MRStringRef key, MRNumberKind kind, Number value) {
  const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kind, &value));
  if (number) MRDictionarySetValue(chapter, key, number);
  return number != nullptr;
}

std::int32_t startOf(const void* chapter) {
  // A chapter without a start counts as one that begins at 0.
  std::int32_t start = 0;
  const auto number = static_cast<MRNumberRef>(
      MRDictionaryGetValue(static_cast<MRDictionaryRef>(chapter), MRLiteral("StartTime")));
  if (number) MRNumberGetValue(number, kMRNumberSInt32, &start);
  return start;
}

std::int32_t localChapterSort(const void* a, const void* b, void*) {
  const std::int32_t first = startOf(a), second = startOf(b);
  // Compares and does not subtract, since the difference of two 32-bit times may overflow. Starts
  // of 600 and 0 give 1, equal ones 0.
  return first < second ? -1 : first > second;
}

OSErr makeChapter(Track track, MRStringRef name, Chapter* chapter) {
  chapter->reset(MRDictionaryCreateMutable(nullptr, 4, &kMRObjectElements, &kMRObjectElements));
  if (!*chapter) return memFullErr;
  MRDictionarySetValue(*chapter, MRLiteral("Name"), name);
  const bool isComplete =
      put(*chapter, MRLiteral("Language"), kMRNumberSInt16, GetMediaLanguage_priv((*track)->media)) &&
      put(*chapter, MRLiteral("StartTime"), kMRNumberSInt32, GetTrackOffset_priv(track)) &&
      put(*chapter, MRLiteral("EndTime"), kMRNumberSInt32, GetTrackDuration_priv(track));
  return isComplete ? OSErr{noErr} : memFullErr;
}

// A track can be a chapter by itself: its user data has the name.
OSErr addTrackChapter(Track track, MRMutableArrayRef chapters, bool* wasAdded) {
  constexpr OSType chapterName = "\251chp"_code;
  UserData userData = (*track)->userData;
  // A track without such a name is no error: the list just stays as it is.
  if (!userData || CountUserDataType_priv(userData, chapterName) == 0) return noErr;
  const OwnedHandle text(QRMemNewHandle(0));
  if (!text) return memFullErr;
  // In the language of the media; else in one that it names itself.
  std::uint16_t language = 0;
  if (PrivateGetUserDataText_priv(userData, text, chapterName, 1, 0) == noErr) {
    language = static_cast<std::uint16_t>(GetMediaLanguage_priv((*track)->media));
  } else if (getNextUserDataScriptTag(userData, chapterName, 1, true, 0, &language) != noErr ||
             PrivateGetUserDataText_priv(userData, text, chapterName, 1,
                                         static_cast<std::int16_t>(language)) != noErr) {
    // A name that can be read in neither way is passed over too, so that one bad track does not
    // cost the movie its whole list.
    return noErr;
  }
  Owned<MRStringRef> name;
  Chapter chapter;
  // The text is passed on as a plain pointer into the handle, so its block must not move until the
  // string is made.
  const HandleLock lock(text);
  OSErr error = copyTextOfLanguage(*Handle{text}, QRMemGetHandleSize(text),
                                   static_cast<std::int16_t>(language), name.out());
  if (error == noErr) error = makeChapter(track, name, &chapter);
  if (error != noErr) return error;
  // The flag is set only here and never cleared, so one appended chapter is enough for the list to
  // be ordered, whatever the later tracks do.
  MRArrayAppendValue(chapters, chapter);
  *wasAdded = true;
  return noErr;
}

// Each chapter lasts until the next one begins. The handler's own dictionaries stay as they are.
OSErr order(MRMutableArrayRef chapters) {
  const MRIndex count = MRArrayGetCount(chapters);
  MRArraySortValues(chapters, {0, count}, localChapterSort, nullptr);
  // The last chapter has no successor and keeps its end; a list of one or none is left alone.
  // Starts of 0, 600 and 1500 give the first two the ends 600 and 1500.
  for (MRIndex i = 0; i + 1 < count; ++i) {
    const auto old = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(chapters, i));
    const Chapter chapter(MRDictionaryCreateMutableCopy(nullptr, old));
    const std::int32_t end = startOf(MRArrayGetValueAtIndex(chapters, i + 1));
    if (!chapter || !put(chapter, MRLiteral("EndTime"), kMRNumberSInt32, end)) return memFullErr;
    MRArraySetValueAtIndex(chapters, i, chapter);
  }
  return noErr;
}

}  // namespace

OSErr findChapterTrack(Movie movie, Track* track) {
  std::uint32_t id = 0;
  OSErr error = KMGetMoviePropertyInfo_priv(movie, 'chap', 'ctid', nullptr, nullptr, nullptr);
  if (error == noErr) error = KMGetMovieProperty_priv(movie, 'chap', 'ctid', sizeof id, &id, nullptr);
  if (error != noErr) return error;
  *track = id != 0 ? PrivateGetMovieTrack_priv(movie, static_cast<std::int32_t>(id)) : nullptr;
  // An ID of 0 stands for no chapter track and gives the same error as an ID that no track has.
  return *track ? OSErr{noErr} : noTrackInMovie;
}

OSErr GetMovieChapterList(Movie movie, MRArrayRef* chapters) {
  *chapters = nullptr;
  if (!isValid(movie)) return invalidMovie;
  Track chapterTrack = nullptr;
  Owned<MRMutableArrayRef> all;
  // Without a chapter track the answer is its error, even if some tracks carry chapter names of
  // their own.
  OSErr error = findChapterTrack(movie, &chapterTrack);
  if (error == noErr) error = copyHandlersChapters(chapterTrack, &all);
  bool mustOrder = false;
  for (std::int32_t i = 0; error == noErr && i < (*movie)->trackCount; ++i) {
    error = addTrackChapter((*movie)->tracks[i], all, &mustOrder);
  }
  if (error == noErr && mustOrder) error = order(all);
  // Hands the array over to the caller, who has to release it. After an error it is freed here and
  // the answer stays NULL.
  if (error == noErr) *chapters = all.give();
  return error;
}

bool namesChapters(Track track) {
  const MoviesErrorKeeper keeper;
  const Media media = (*track)->media;
  // isMedia has to come first, as the tests behind it read the media's record. One track that
  // refers to this one as its chapters is enough.
  return isMedia(media) && (*media)->mediaType == 'text' && (*media)->handler &&
         GetTrackIndReferenced_priv(track, 'chap', 1, nullptr, nullptr, nullptr) == noErr;
}

void forgetChapterList(Movie movie) {
  constexpr OSType chapterList = 'chpl';
  // Counted anew before each removal, as there may be several lists and the first is always the
  // one taken. The loop also ends when a removal fails; otherwise a list that cannot be removed
  // would keep it going forever.
  const auto isThere = [&] {
    return (*movie)->userData && CountUserDataType_priv((*movie)->userData, chapterList) > 0;
  };
  while (isThere() && RemoveUserData_priv((*movie)->userData, chapterList, 1) == noErr) continue;
}
