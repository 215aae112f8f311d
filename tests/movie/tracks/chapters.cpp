/*
 * Checks how a movie's chapter list is put together and which track it comes from. A small media
 * handler registered here hands out an array that the test fills, and the movie finds that handler
 * through a 'chap' reference from another track to the chapter track. Names in the user data of
 * tracks are merged into the list. The tests turn the list into a string, so that order, names and
 * times are compared at once.
 */
#include "movie/chapters.h"

#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"

namespace {

// Borrowed from the test, which keeps the array alive and can add to it while the handler hands it
// out.
MRArrayRef handlersChapters = nullptr;

OSErr initialize(Word, Media, Handle, OSType) { return noErr; }
OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
OSErr getPropertyInfo(Word, OSType, OSType property, Word, Word, Word) {
  return property == 'clst' ? OSErr{noErr} : noSuchProperty;
}
// Gives the caller a reference of its own, so releasing the result leaves the test's array alone.
OSErr getProperty(Word, OSType, OSType, std::uint32_t, MRArrayRef* value, Word) {
  *value = static_cast<MRArrayRef>(MRRetain(handlersChapters));
  return noErr;
}
constexpr ComponentOperation operations[] = {
    {MediaHandlerInitSelector, receiveCall<initialize>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
};

// Gives -1 for a missing key, which cannot be mistaken for one of the times used here.
std::int32_t numberIn(MRDictionaryRef chapter, MRStringRef key) {
  std::int32_t value = -1;
  const auto number = static_cast<MRNumberRef>(MRDictionaryGetValue(chapter, key));
  if (number) MRNumberGetValue(number, kMRNumberSInt32, &value);
  return value;
}

// The caller owns the result and must release it. Name and numbers are let go of at the end of
// this function and live on in the dictionary.
MRMutableDictionaryRef chapter(const char* name, std::int32_t start, std::int32_t end) {
  MRMutableDictionaryRef made = MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements);
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, name, 0));
  const Owned<MRNumberRef> first(MRNumberCreate(nullptr, kMRNumberSInt32, &start));
  const Owned<MRNumberRef> last(MRNumberCreate(nullptr, kMRNumberSInt32, &end));
  MRDictionarySetValue(made, MRLiteral("Name"), text);
  MRDictionarySetValue(made, MRLiteral("StartTime"), first);
  MRDictionarySetValue(made, MRLiteral("EndTime"), last);
  return made;
}

// Writes "name start-end; " for each chapter, in the order of the list. A list that is set in
// spite of an error gets a text of its own, so a test that expects the plain error fails on it.
std::string listOf(Movie movie) {
  Owned<MRArrayRef> chapters;
  const OSErr error = GetMovieChapterList(movie, chapters.out());
  if (error != noErr) return chapters ? "a list after an error" : "error " + std::to_string(error);
  std::string all;
  for (MRIndex i = 0; i < MRArrayGetCount(chapters); ++i) {
    const auto each = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(chapters, i));
    const auto name = static_cast<MRStringRef>(MRDictionaryGetValue(each, MRLiteral("Name")));
    for (MRIndex c = 0; c < MRStringGetLength(name); ++c) {
      all += static_cast<char>(MRStringGetCharacterAtIndex(name, c));
    }
    all += " " + std::to_string(numberIn(each, MRLiteral("StartTime"))) + "-" +
           std::to_string(numberIn(each, MRLiteral("EndTime"))) + "; ";
  }
  return all;
}

}  // namespace

TEST(Chapters, ComeFromTheirTrackAndFromNamesOfTracks) {
  const Component component =
      RegisterComponent({{'mhlr', 'chts', 'test', componentIsThreadSafe, 0}, 1, "Chapters", operations});
  const PictureMovie movie;
  (*movie.movie)->duration = 1000;
  Track first = movie.add({0, 0, 4, 4}), second = movie.add({0, 0, 4, 4});
  // With neither a chapter track nor a name on a track there is an error, while a chapter track
  // whose list is empty gives an empty list, as checked below.
  EXPECT_EQ(listOf(movie), "error -2030");

  Track chapters = NewMovieTrack(movie, 0, 0, 0);
  ASSERT_NE(NewTrackMedia(chapters, 'chts', 600, nullptr, 0), nullptr);
  std::int32_t index = 0;
  ASSERT_EQ(AddTrackReference(first, chapters, 'chap', &index), noErr);
  Owned<MRMutableArrayRef> own(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  handlersChapters = own;
  EXPECT_EQ(listOf(movie), "");
  for (MRMutableDictionaryRef each : {chapter("end", 900, 950), chapter("start", 100, 300)}) {
    MRArrayAppendValue(own, each);
    MRRelease(each);
  }
  EXPECT_EQ(listOf(movie), "end 900-950; start 100-300; ") << "as the handler has them";

  const auto name = [](Track track, const std::string& text, std::int16_t language) {
    OwnedHandle handle;
    QRMemPtrToHand(text.data(), handle.out(), static_cast<Size>(text.size()));
    AddUserDataText(GetTrackUserData(track), handle, "\251chp"_code, 1, language);
  };
  constexpr std::int16_t german = 2;
  name(first, "late", 0);
  name(second, "early", german);
  // The first track starts with an empty edit of 600, so its name belongs at 600 and not at 0.
  setEdits(first, {{600, -1, 0x10000}, {200, 0, 0x10000}});
  setEdits(second, {{700, 0, 0x10000}});
  // Once names are added, the list is sorted by time, and each chapter ends where the next one
  // starts: "start" is lengthened from 300 to 600, and "early" is cut to 100 though its track
  // lasts 700. The last one keeps its end at 950.
  EXPECT_EQ(listOf(movie), "early 0-100; start 100-600; late 600-900; end 900-950; ");
  // The lengthened end must go into a copy, since these dictionaries belong to the handler.
  EXPECT_EQ(numberIn(static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(own, 1)), MRLiteral("EndTime")), 300)
      << "the handler's own chapters stay as they are";
  UnregisterComponent(component);
}

// Another track can have the next ones; what lies first in the film does not matter. Other programs have a list of
// their own, which would tell of chapters that are gone.
TEST(Chapters, GoWithTheirTrack) {
  const PictureMovie movie;
  const Track first = NewMovieTrack(movie, 0, 0, 0), pictures = movie.add({0, 0, 4, 4}),
              second = NewMovieTrack(movie, 0, 0, 0);
  // Both are referred to by the same track, and the first reference counts until its track is
  // gone.
  for (const Track chapters : {first, second}) {
    ASSERT_NE(NewTrackMedia(chapters, 'text', 600, nullptr, 0), nullptr);
    SetTrackEnabled(chapters, false);
    ASSERT_EQ(AddTrackReference(pictures, chapters, 'chap', nullptr), noErr);
  }
  const auto chapterTrack = [&] {
    // An ID of 0 stands for no chapter track.
    std::int32_t id = 0;
    EXPECT_EQ(KMGetMovieProperty(movie, 'chap', 'ctid', sizeof id, &id, nullptr), noErr);
    return id == 0 ? nullptr : GetMovieTrack(movie, id);
  };
  const UserData list = GetMovieUserData(movie);
  ASSERT_EQ(SetUserDataItem(list, "chapters", 8, 'chpl', 1), noErr);
  EXPECT_EQ(chapterTrack(), first);
  DisposeMovieTrack(first);
  EXPECT_EQ(chapterTrack(), second);
  // Disposing of the chapter track also removes the 'chpl' item from the movie's user data.
  EXPECT_EQ(CountUserDataType(list, 'chpl'), 0);
}
