// What movies do as objects.
#include <filesystem>

#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/controllers.h"
#include "kinemo/data_references.h"
#include "kinemo/editing.h"
#include "kinemo/media.h"
#include "kinemo/movie_regions.h"
#include "kinemo/movie_time.h"
#include "kinemo/object_navigation.h"
#include "kinemo/opening.h"
#include "kinemo/time_bases.h"
#include "kinemo/tracks.h"
#include "movie/records.h"
#include "tests/objectmodel/controller.h"
#include "tests/objectmodel/movie_object.h"
#include "tests/objectmodel/objects.h"
#include "tests/support/host_folder.h"

namespace {

// Commands go out as 'cmd ' messages to the token that the base fixture holds; the helpers only
// wrap values for them.
class MovieCommands : public MovieObjects {
 protected:
  // The movie has no tracks to give it a length, so its duration is written straight into the
  // record. The time base gets the same end: 6000 units at 600 a second, or ten seconds.
  MovieCommands() {
    (*movie)->duration = 6000;
    const TimeRecord end{6000, 600, nullptr};
    SetTimeBaseStopTime(GetMovieTimeBase(movie), &end);
  }
  OSErr command(OSType id, std::initializer_list<ComponentMsgParam> parameters = {}) {
    return KMSendToObject(token, 0, nullptr, 'cmd ', id, parameters.begin(),
                          static_cast<std::int32_t>(parameters.size()), 0);
  }
  // The parameter keeps only the address of the value. A literal such as 600 lives until the whole
  // call expression ends, which is enough for command() but not for a parameter that is stored.
  static ComponentMsgParam number(OSType name, const std::int32_t& value) {
    return {name, 'long', 4, 0, &value};
  }
  // The size counts the terminating zero.
  static ComponentMsgParam text(OSType name, const std::string& value) {
    return {name, 'cstr', static_cast<std::uint32_t>(value.size() + 1), 0, value.c_str()};
  }
  TimeValue now() { return GetMovieTime(movie, nullptr); }
};

}  // namespace

TEST_F(MovieCommands, PlayAndStop) {
  // Twice the normal rate shows that 'play' takes the preferred rate and not simply 1.
  SetMoviePreferredRate(movie, 2 * normal);
  EXPECT_EQ(command('play'), noErr);
  EXPECT_EQ(GetMovieRate(movie), 2 * normal);
  EXPECT_EQ(command('stop'), noErr);
  EXPECT_EQ(GetMovieRate(movie), 0);
  EXPECT_EQ(command('aply'), noMovieController);
  EXPECT_EQ(command('step'), noMovieController);
  EXPECT_EQ(command('none'), unknownCommand);
}

TEST_F(MovieCommands, AreCarriedOutByTheStandardController) {
  const Rect place{0, 0, 10, 10};
  ComponentInstance controller = NewMovieController(movie, &place, 0);
  ASSERT_TRUE(controller);
  const bool isLooping = true;
  EXPECT_EQ(KMSetObjectProperty(token, 'nrml', 'loop', 'bool', &isLooping, 1, 0, nullptr, 0), noErr);
  EXPECT_TRUE(GetTimeBaseFlags(GetMovieTimeBase(movie)) & timeBaseLoops);

  std::string heard;
  KMMessageHandlerRef handler = nullptr;
  const KMMessageHandlerSpec spec{token, 'stat', 0, handlesBubbling};
  // It captures nothing, so that it can serve as a plain function; the string arrives through the
  // pointer given at installation.
  const auto hear = [](ComponentMessage, OSType, OSType id, std::uint32_t, Word log) -> std::int32_t {
    *log.to<std::string*>() += fourCharacters(id) + " ";
    return noErr;
  };
  KMInstallMessageHandler(&handler, &spec, hear, &heard, 0);
  EXPECT_EQ(command('play'), noErr);
  EXPECT_EQ(GetMovieRate(movie), normal);
  EXPECT_EQ(command('stop'), noErr);
  EXPECT_EQ(GetMovieRate(movie), 0);
  // Each command is heard as three messages, with both about the rate ahead of the one for playing
  // or pausing.
  EXPECT_EQ(heard, "rate ratd play rate ratd paus ");
  KMRemoveMessageHandler(handler);
  DisposeMovieController(controller);
}

TEST_F(MovieCommands, GoToPointsOfTheSelection) {
  // Start 600 and duration 1200 put the end at 1800, the second point visited below.
  EXPECT_EQ(command('sels', {number('sels', 600), number('seld', 1200)}), noErr);
  const struct {
    OSType command;
    TimeValue time;
  } ways[] = {{'gnsp', 600}, {'gnsp', 1800}, {'gnsp', 6000}, {'gpsp', 1800}, {'gpsp', 600}, {'gpsp', 0}};
  // The time carries over from row to row: forward over both ends of the selection to the movie's
  // end at 6000, then back the same way to 0.
  for (const auto& way : ways) {
    EXPECT_EQ(command(way.command), noErr);
    EXPECT_EQ(now(), way.time);
  }
  // The command answers noErr although 300 lies before 900, and the earlier start stays.
  EXPECT_EQ(command('sels', {number('sels', 900), number('sele', 300)}), noErr);
  TimeValue start = 0, duration = 0;
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(start, 600) << "the end comes before the start";
  SetMovieTimeValue(movie, 100);
  // The selection collapses to the current time.
  EXPECT_EQ(command('snon'), noErr);
  GetMovieSelection(movie, &start, &duration);
  EXPECT_EQ(start, 100);
  EXPECT_EQ(duration, 0);
}

TEST_F(MovieCommands, WorkThroughTheController) {
  TestController controller(movie);
  controller.chapters = {0, 600};
  controller.info = 0;
  // Named variables, because the table below keeps their addresses beyond the expression that
  // builds it.
  const std::int32_t second = 2, third = 3;
  const struct {
    OSType command;
    std::vector<ComponentMsgParam> parameters;
    const char* told;
    OSErr result;
  } cases[] = {
      {'step', {}, "18 1 ", noErr},
      {'aply', {}, "83 ", noErr},
      {'rvrs', {}, "55 ", noErr},
      {'gend', {}, "8 35 12 ", noErr},
      {'goch', {number('numb', second)}, "12 ", noErr},
      {'goch', {number('numb', third)}, "", paramErr},
      {'sall', {}, "29 30 ", noErr},
      {'undo', {}, "", -9995},
  };
  for (const auto& c : cases) {
    // The parameters are in a vector, which command() does not take. With two chapters, number 2
    // is the last: 3 gives paramErr and the controller is told nothing.
    EXPECT_EQ(KMSendToObject(token, 0, nullptr, 'cmd ', c.command, c.parameters.data(),
                             static_cast<std::int32_t>(c.parameters.size()), 0),
              c.result);
    EXPECT_EQ(controller.told(), c.told) << fourCharacters(c.command);
  }
}

TEST_F(MovieCommands, TurnThePictureAboutItsMiddle) {
  Track track = NewMovieTrack(movie, 100 * normal, 50 * normal, 0);
  NewTrackMedia(track, 'vide', 600, nullptr, 0);
  const Fixed quarter = 90 * normal;
  // A box 100 wide and 50 high turns about (50, 25), so it comes to lie between 25 and 75 across:
  // 50 wide, with its middle still at 50.
  EXPECT_EQ(command('rota', {{'data', 'fixd', 4, 0, &quarter}}), noErr);
  Rect box{};
  GetMovieBox(movie, &box);
  EXPECT_EQ(box.right - box.left, 50);
  EXPECT_EQ(box.bottom - box.top, 100);
  EXPECT_EQ((box.left + box.right) / 2, 50);
  // Three more quarters complete the circle, and the box must be exactly the first one again.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(command('rota', {{'data', 'fixd', 4, 0, &quarter}}), noErr);
  GetMovieBox(movie, &box);
  EXPECT_EQ(box, (Rect{0, 0, 50, 100}));
  SetTrackDimensions(track, 97 * normal, 64 * normal);  // whose middle lies between pixels
  // The middle is at 48.5 across. Two full circles would let an error of rounding in each turn add
  // up and move the box.
  for (int i = 0; i < 8; ++i) EXPECT_EQ(command('rota', {{'data', 'fixd', 4, 0, &quarter}}), noErr);
  GetMovieBox(movie, &box);
  EXPECT_EQ(box, (Rect{0, 0, 64, 97}));
  EXPECT_EQ(command('rota'), noSuchParameter);
}

TEST_F(MovieCommands, SaveToAFile) {
  const std::string path = scratchFolder() / "saved.mov";
  EXPECT_EQ(command('svas'), noSuchParameter);
  EXPECT_EQ(command('svas', {text('file', path)}), noErr);
  EXPECT_GT(std::filesystem::file_size(path), 100u);
  Handle dataRef = nullptr;
  OSType type = 0;
  KMNewDataReferenceFromFullPath(path.c_str(), path.size(), posixPathStyle, 0, &dataRef, &type);
  Movie saved = nullptr;
  EXPECT_EQ(NewMovieFromDataRef(&saved, 0, nullptr, dataRef, type), noErr);
  EXPECT_EQ(GetMovieTimeScale(saved), 600);
  // The movie just opened needs a token of its own, so that the next save goes from it into the
  // file it came from.
  KMObjectToken object{};
  KMGetMovieObjectToken(&object, saved);
  const auto size = std::filesystem::file_size(path);
  const ComponentMsgParam file = text('file', path);
  EXPECT_EQ(KMSendToObject(object, 0, nullptr, 'cmd ', 'svas', &file, 1, 0), noErr);
  EXPECT_GE(std::filesystem::file_size(path), size) << "its own file is updated, not replaced";
  DisposeMovie(saved);
  QRMemDisposeHandle(dataRef);
}
