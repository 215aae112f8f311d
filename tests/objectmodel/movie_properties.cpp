// What movies answer as objects.
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/controllers.h"
#include "kinemo/editing.h"
#include "kinemo/media.h"
#include "kinemo/movie_files.h"
#include "kinemo/movie_regions.h"
#include "kinemo/movie_time.h"
#include "kinemo/object_navigation.h"
#include "kinemo/time_bases.h"
#include "kinemo/tracks.h"
#include "kinemo/user_data.h"
#include "movie/records.h"
#include "tests/editing/files.h"
#include "tests/movie/edit_lists.h"
#include "tests/objectmodel/controller.h"
#include "tests/objectmodel/movie_object.h"
#include "tests/objectmodel/objects.h"

namespace {

// Adds text access to the fixture's movie object. Both helpers pass values as 'cstr', so one table
// of strings can cover numbers, rectangles, switches and names alike.
class MovieProperties : public MovieObjects {
 protected:
  // Every property as text, or the number of the error.
  std::string read(OSType propertyClass, OSType property,
                   std::initializer_list<ComponentMsgParam> parameters = {}) {
    char text[256] = "";
    const OSErr error =
        KMGetObjectProperty(token, propertyClass, property, 'cstr', text, sizeof text, nullptr,
                            parameters.begin(), static_cast<std::int32_t>(parameters.size()));
    // Success and failure share one string, which lets a table expect an error like a value:
    // 'loop' asked for without a controller reads as "-2080".
    return error != noErr ? std::to_string(error) : text;
  }
  OSErr write(OSType propertyClass, OSType property, const std::string& text,
              std::initializer_list<ComponentMsgParam> parameters = {}) {
    return KMSetObjectProperty(token, propertyClass, property, 'cstr', text.c_str(),
                               static_cast<std::uint32_t>(text.size() + 1), 0, parameters.begin(),
                               static_cast<std::int32_t>(parameters.size()));
  }
  struct Case {
    OSType propertyClass, property;
    const char *value, *then;  // what is written, and what is read afterwards
    OSErr error = noErr;
  };
  // The cases run in order on one movie, so a case may build on what earlier ones wrote. The read
  // follows a refused write too, which shows that the old value stayed: 'dura' refuses "5" and
  // still reads "6000".
  void expect(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
      const std::string name = fourCharacters(c.propertyClass) + "/" + fourCharacters(c.property);
      if (c.value) {
        EXPECT_EQ(write(c.propertyClass, c.property, c.value), c.error) << name;
      }
      EXPECT_EQ(read(c.propertyClass, c.property), c.then) << name;
    }
  }
  Track addVideo(TimeValue duration = 0) {
    Track track = NewMovieTrack(movie, 100 * normal, 50 * normal, 0x100);
    EXPECT_NE(NewTrackMedia(track, 'vide', 600, nullptr, 0), nullptr);
    if (duration > 0) setDuration(duration);
    return track;
  }
  // The movie record and the stop time of its time base are set together; otherwise the length and
  // the place where playing ends would disagree. At 600 units a second, 6000 units are 10 seconds.
  void setDuration(TimeValue duration) {
    (*movie)->duration = duration;
    const TimeRecord end{duration, 600, nullptr};
    SetTimeBaseStopTime(GetMovieTimeBase(movie), &end);
  }
};

}  // namespace

TEST_F(MovieProperties, AreReadAndSet) {
  addVideo(6000);
  // Rectangles read as top, left, bottom, right and 'dims' as height, width, so the 100 by 50
  // track gives "0, 0, 50, 100". Edges must fit into 16 bits: with a width of 200, a left edge of
  // 40000 ends at 32567, which is 32767 - 200, and the width stays. With the left edge back at 0,
  // a width of 70000 ends at 32767. A selection end of 9000 is held to the movie's end, 6000.
  expect({
      {'nrml', 'rate', nullptr, "0"},
      {'nrml', 'prte', "2", "2"},
      {'nrml', '?ply', "true", "true"},
      {'nrml', 'rate', "0", "0"},
      {'nrml', 'balo', "false", "false"},
      {'nrml', 'aclo', "true", "true"},
      {'nrml', 'chmd', "3", "3"},
      {'area', 'ploc', "10, 20", "10, 20"},
      {'nrml', 'drty', "false", "false"},
      {'nrml', 'fwrp', "true", "true"},
      {'nrml', 'frev', nullptr, "false"},
      {'nrml', 'ID  ', "17", "17"},
      {'meta', 'nam1', "Holiday", "Holiday"},
      {'nrml', 'stts', nullptr, ""},
      {'nrml', 'lang', nullptr, "-1"},
      {'objt', 'clas', "moov", "moov", propertyIsReadOnly},
      {'time', 'dura', "5", "6000", propertyIsReadOnly},
      {'time', 'time', "300", "300"},
      {'time', 'ptim', "120", "120"},
      {'time', 'sdur', "600", "600"},
      {'time', 'strs', "100", "100"},
      {'time', 'ends', "50", "50"},
      {'time', 'ends', "9000", "6000"},
      {'time', 'drat', nullptr, "0"},
      {'area', 'rect', nullptr, "0, 0, 50, 100"},
      {'area', 'left', "20", "20"},
      {'area', 'botm', "80", "80"},
      {'area', 'widt', "200", "200"},
      {'area', 'loc ', "0, 0", "0, 0"},
      {'area', 'hght', "0", "0"},
      {'area', 'hght', "50", "50"},
      {'area', 'dims', nullptr, "50, 200"},
      {'area', 'left', "-30000", "-30000"},
      {'area', 'left', "40000", "32567"},
      {'area', 'widt', nullptr, "200"},
      {'area', 'left', "0", "0"},
      {'area', 'widt', "70000", "32767"},
      {'area', 'widt', "200", "200"},
      {'audi', 'gain', "0.5", "0.5"},
      {'audi', 'sbal', "0.5", "0.5"},
      {'audi', 'volu', "64", "64"},
      {'audi', 'mute', "true", "true"},
      {'audi', 'trbl', "1.5", "0"},
      {'has?', 'eyes', nullptr, "true"},
      {'has?', 'ears', nullptr, "false"},
      {'has?', 'str?', nullptr, "false"},
      {'has?', 'dur?', nullptr, "true"},
      {'has?', 'chp?', nullptr, "false"},
      {'edit', 'cut?', nullptr, "true"},
      {'edit', 'und?', nullptr, "false"},
      {'nrml', 'cut?', nullptr, "-2195"},
      {'nrml', 'loop', "true", "-2080", noMovieController},
      {'nrml', 'none', "1", "-2195", noSuchProperty},
  });
  // The low half of this 64-bit value is 100, so a conversion that dropped the high half would
  // read back 100. Limiting the full value gives the movie's end, 6000.
  const TimeRecord farBehind{(wide{1} << 32) + 100, 600, nullptr};
  EXPECT_EQ(KMSetObjectProperty(token, 'time', 'ends', 'trcd', &farBehind, sizeof farBehind, 0, nullptr, 0),
            noErr);
  EXPECT_EQ(read('time', 'ends'), "6000");
  // 'can?' takes the code of another property as its parameter. In class 'has?' it knows 'eyes',
  // but it answers -50 when asked about itself, or when 'eyes' is asked for in class 'nrml'.
  const OSType eyes = 'eyes', can = 'can?';
  EXPECT_EQ(read('has?', 'can?', {{'data', 'code', 4, 0, &eyes}}), "true");
  EXPECT_EQ(read('has?', 'can?', {{'data', 'code', 4, 0, &can}}), "-50");
  EXPECT_EQ(read('nrml', 'can?', {{'data', 'code', 4, 0, &eyes}}), "-50");
}

TEST_F(MovieProperties, ComeFromTheControllerWhenThereIsOne) {
  setDuration(6000);
  // The list arrives as a block of ComponentPropertyInfo records that the caller must release, so
  // its size is taken first and then divided by the size of one record.
  const auto countListed = [&] {
    MRDataRef list = nullptr;
    EXPECT_EQ(KMGetObjectProperty(token, 'pnfo', 'list', 'mrdt', &list, sizeof list, nullptr, nullptr, 0),
              noErr);
    const MRIndex size = MRDataGetLength(list);
    MRRelease(list);
    return size / static_cast<MRIndex>(sizeof(ComponentPropertyInfo));
  };
  const MRIndex without = countListed();
  TestController controller(movie);
  // Undo is allowed, cutting is not, and sound is claimed although no track was added. The answers
  // below must come from these flags, since the movie without a controller in the test above says
  // the opposite.
  controller.info = controllerCanUndo | controllerHasSound;
  controller.chapters = {0, 600, 1200};
  EXPECT_EQ(read('nrml', 'loop'), "false");
  EXPECT_EQ(countListed(), without + 19);
  EXPECT_EQ(controller.told(), "22 ");
  expect({{'edit', 'und?', nullptr, "true"},
          {'edit', 'cut?', nullptr, "false"},
          {'has?', 'ears', nullptr, "true"},
          {'has?', 'chp?', nullptr, "true"},
          {'chap', 'curc', nullptr, "1"}});
  EXPECT_EQ(write('nrml', 'loop', "true"), noErr);
  EXPECT_EQ(write('time', 'sdur', "600"), noErr);
  EXPECT_EQ(write('chap', 'curc', "2"), noErr);
  EXPECT_EQ(controller.told(), "21 29 30 12 ");
}

// The switch is set while there is no controller, so the movie's object has to keep it for later.
// The second turn shows that the first controller did not use it up.
TEST_F(MovieProperties, ListenToEveryControllerThatComesLater) {
  EXPECT_EQ(write('nrml', 'dome', "true"), noErr);
  for (int i = 0; i < 2; ++i) {
    const TestController controller(movie);
    EXPECT_EQ(controller.notifications.size(), 2u) << "it tells how loading goes on";
  }
}

TEST_F(MovieProperties, TimesOfTheOutermostMovieGoBackAsTheyCame) {
  setDuration(6000);
  const Movie outer = NewMovie(0);
  SetMovieTimeScale(outer, 1000);
  const Track parent = NewMovieTrack(outer, 0, 0, 0);
  SetMovieParentTrack(movie, parent);
  const bool isRoot = true;
  const ComponentMsgParam root{'root', 'bool', 1, 0, &isRoot};
  // With the 'root' parameter set, times count in the outermost movie's scale: 500 of 1000 is half
  // a second, which is 300 of 600 in the inner movie.
  const std::int32_t number = 500;
  EXPECT_EQ(KMSetObjectProperty(token, 'time', 'time', 'long', &number, 4, 0, &root, 1), noErr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 300);
  TimeRecord time{};
  EXPECT_EQ(KMGetObjectProperty(token, 'time', 'time', 'trcd', &time, sizeof time, nullptr, &root, 1), noErr);
  EXPECT_EQ(time.value, 500);
  EXPECT_EQ(KMSetObjectProperty(token, 'time', 'time', 'trcd', &time, sizeof time, 0, &root, 1), noErr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 300);

  // An empty edit of 2000 units, marked by media time -1, now stands before 1000 units of media,
  // so the inner movie starts at 2000 in the outer one.
  setEdits(parent, {{2000, -1, normal}, {1000, 0, normal}});
  EXPECT_EQ(KMGetObjectProperty(token, 'time', 'strt', 'trcd', &time, sizeof time, nullptr, &root, 1), noErr);
  EXPECT_EQ(time.value, 2000);
  // Without 'root' the end is told in the inner scale: 2000 + 1000 outer units are 3 seconds, and
  // 3 * 600 is 1800.
  EXPECT_EQ(KMGetObjectProperty(token, 'time', 'endt', 'trcd', &time, sizeof time, nullptr, nullptr, 0),
            noErr);
  EXPECT_EQ(time.value, 1800) << "in the inner movie's own time scale";
  DisposeMovie(outer);
}

TEST_F(MovieProperties, AHandlerKeepsTheControllerAsItIs) {
  EXPECT_EQ(write('nrml', 'ctyp', "stna"), noErr);
  WatchingHandler handler("asked", token, handlesBubbling, 'vlmr');
  // What the handler returns becomes the result of the write, and the type stored before must then
  // still be there.
  handler.result = userCanceledErr;
  EXPECT_EQ(write('nrml', 'ctyp', "none"), userCanceledErr);
  Big<OSType> type = 0;
  EXPECT_EQ(GetUserDataItem(GetMovieUserData(movie), &type, sizeof type, 'ctyp', 1), noErr);
  EXPECT_EQ(type, OSType{'stna'});
  takeLog();
}

TEST_F(MovieProperties, SayWhereTheMovieIsFrom) {
  EXPECT_EQ(read('nrml', 'url '), "");
  OwnedHandle dataRef;
  QRMemPtrToHand("http://example.com/a.mov", dataRef.out(), 25);
  EXPECT_EQ(SetMovieDefaultDataRef(movie, dataRef, 'url '), noErr);
  EXPECT_EQ(read('nrml', 'url '), "http://example.com/a.mov");
  Handle stored = nullptr;
  EXPECT_EQ(KMGetObjectProperty(token, 'nrml', 'moov', 'hndl', &stored, sizeof stored, nullptr, nullptr, 0),
            noErr);
  EXPECT_GT(QRMemGetHandleSize(stored), 100);
  QRMemDisposeHandle(stored);
}

TEST_F(MovieProperties, SayOfWhatKindItsFileIs) {
  // The length is given because the bytes contain zeros; a string made from the literal alone
  // would end at the first one.
  const std::string sound("RIFF&\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0@\x1F\0\0\x80>\0\0\2\0\x10\0data\2\0\0\0\0\0",
                          46);
  // Either the file type or the ending of the name is enough for a movie, since both films are
  // empty files. With neither, the read gives an error number.
  const struct {
    const char* name;
    OSType type;
    const char* expected;
    std::string contents;
  } cases[] = {{"film", 'MooV', "video/kinemo", ""},
               {"film.mov", 0, "video/kinemo", ""},
               {"sound.wav", 0, "audio/wav", sound},
               {"notes.txt", 0, "text/plain", "Notes"},
               {"notes", 0, "-2003", ""}};
  for (const auto& c : cases) {
    const FSSpec file = specOf(c.name);
    ASSERT_EQ(FSpCreate(&file, 'TEST', c.type, 0), noErr);
    // The global function is meant; the fixture's own write hides it here.
    if (!c.contents.empty()) ::write(c.name, c.contents);
    EXPECT_EQ(SetMovieDefaultDataRef(movie, refOf(c.name), 'alis'), noErr);
    EXPECT_EQ(read('nrml', 'mime'), c.expected) << c.name;
  }
}

TEST_F(MovieProperties, ChildrenAreTracksControllerAndChapters) {
  Track first = addVideo(), second = addVideo(6000);
  KMObjectToken tracks[2]{}, child{};
  std::uint32_t count = 0;
  for (const std::int32_t i : {1, 2})
    EXPECT_EQ(KMGetObjectChild(&tracks[i - 1], token, 'trak', 0, 'indx', i), noErr);
  EXPECT_NE(tracks[0], tracks[1]);
  EXPECT_EQ(KMGetObjectParent(&child, tracks[0]), noErr);
  EXPECT_EQ(child, token);
  EXPECT_EQ(KMGetObjectChild(&child, token, 'trak', 'vide', 'ID  ', GetTrackID(second)), noErr);
  EXPECT_EQ(child, tracks[1]);
  EXPECT_EQ(KMGetObjectChild(&child, token, 'trak', 'soun', 'indx', 1), noSuchObject);
  SetUserDataItem(GetTrackUserData(first), "Left", 4, 'name', 1);
  EXPECT_EQ(KMGetObjectChild(&child, token, 'trak', 0, 'name', "left"), noErr);
  EXPECT_EQ(child, tracks[0]);

  TestController controller(movie);
  controller.chapters = {0, 600, 1200};
  SetMovieTimeValue(movie, 700);
  // Two tracks, one controller and three chapters make 6. Three children stand before the
  // chapters, so index 5 is the second chapter, and 7 lies beyond the end.
  EXPECT_EQ(KMGetObjectChildCount(&count, token, '****', 0), noErr);
  EXPECT_EQ(count, 6u);
  KMObjectToken chapter{};
  // At time 700 the current chapter is the second, which begins at 600 and ends before 1200. Its
  // index, its name and the middle one of three must lead to the same token.
  EXPECT_EQ(KMGetObjectChild(&chapter, token, 'chap', 0, 'rele', 'this'), noErr);
  for (const auto& [form, value] : {std::pair<OSType, Word>{'indx', 2}, {'name', "2"}, {'indx', 'midd'}}) {
    EXPECT_EQ(KMGetObjectChild(&child, token, 'chap', 0, form, value), noErr);
    EXPECT_EQ(child, chapter);
  }
  EXPECT_EQ(KMGetObjectChild(&child, token, '****', 0, 'indx', 5), noErr);
  EXPECT_EQ(child, chapter);
  EXPECT_EQ(KMGetObjectChild(&child, token, '****', 0, 'indx', 7), noSuchObject);
  // The end is the last unit before the next chapter, 1200 - 1 = 1199, and the length is 1199 -
  // 600 = 599, not 600.
  for (const auto& [property, value] :
       {std::pair<OSType, int>{'strt', 600}, {'endt', 1199}, {'dura', 599}, {'numb', 2}}) {
    std::int32_t number = 0;
    EXPECT_EQ(KMGetObjectProperty(chapter, 'time', property, 'long', &number, 4, nullptr, nullptr, 0), noErr);
    EXPECT_EQ(number, value);
  }

  const auto remove = [&](KMObjectToken gone) {
    const ComponentMsgParam parameter{'reft', 'mobj', sizeof gone, 0, &gone};
    return KMSendToObject(token, 0, nullptr, 'kids', 'deth', &parameter, 1, 0);
  };
  EXPECT_EQ(remove(chapter), notImplementedYet);
  EXPECT_EQ(remove(tracks[0]), noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  EXPECT_EQ(remove(tracks[0]), paramErr);

  // A new object of the movie has new children.
  EXPECT_EQ(KMNotifyMovieHasClosed(movie), noErr);
  EXPECT_EQ(KMGetMovieObjectToken(&token, movie), noErr);
  EXPECT_EQ(KMGetObjectChild(&child, token, 'trak', 0, 'indx', 1), noErr);
  // The remaining track is the one that tracks[1] stood for, yet it gets a new token under the new
  // object.
  EXPECT_NE(child, tracks[1]);
  KMObjectToken parent{};
  EXPECT_EQ(KMGetObjectParent(&parent, child), noErr);
  EXPECT_EQ(parent, token);
}
