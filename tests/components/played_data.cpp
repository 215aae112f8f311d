// Films that lack some of the clips that they play, or that they once played.
#include <array>
#include <string_view>

#include "host/testing/clock.h"
#include "kinemo/easy.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"

namespace {

// Checks what a film shows, sounds and reports while the clips it refers to are missing, cut
// short, replaced or back again. The fixture writes clips of one colour and one level each, and a
// project that refers to them. The tests change the clip files behind an opened project and ask
// for a pixel, a sample and a status, so that colour and level tell which clip was read. Blue lies
// behind the other pictures and shows where they leave a gap. A project must be made while its
// clips are whole.
constexpr int size = 8;
constexpr TimeValue second = 600;
constexpr std::uint32_t rate = 8000;
using Color = std::array<std::uint8_t, 3>;
constexpr Color red{200, 0, 0}, green{0, 200, 0}, blue{0, 0, 200};

struct PlayedData : testing::Test {
  PlayedData() {
    EnterMovies();
    makeClip("red.mov", red, 0.25);
    makeClip("green.mov", green, 0.5);
    makeClip("blue.mov", blue, 0);
  }
  ~PlayedData() override { ExitMovies(); }

  // Two seconds of one colour and one level.
  static void makeClip(const char* name, Color color, float level) {
    easy::NewFilm film(pathOf(name), size, size);
    std::string data;
    for (int i = 0; i < size * size; ++i)
      data += std::string{'\xFF'} + std::string(color.begin(), color.end());
    film.addFrame('raw ', size, size, data, 2);
    film.addSound(std::vector<float>(2 * rate, level), rate);
    film.save();
  }
  // A second of red, one of green and one of red, and a blue film behind them.
  static void makeProject(bool withoutRedPictures = false, bool withoutRedSound = false) {
    const easy::Film film(NewMovie(0));
    const auto insert = [&](const char* name, TimeValue time, TimeValue duration) {
      const MovieIn clip(name);
      EXPECT_EQ(InsertMovieSegment(clip.movie, film, 0, duration, time), noErr);
    };
    insert("red.mov", 0, second);
    insert("green.mov", second, second);
    insert("red.mov", 2 * second, second);
    // Only the two tracks of the inserted clips exist yet, so a track that is not the first 'vide'
    // one is the sound. The blue track must therefore come later.
    for (std::int32_t i = 1; i <= 2; ++i) {
      const Track track = GetMovieIndTrack(film, i);
      if (!(GetMovieIndTrackType(film, 1, 'vide', matchesMediaType) == track ? withoutRedPictures
                                                                             : withoutRedSound))
        continue;
      for (const TimeValue time : {TimeValue{0}, 2 * second}) {
        // Deleting moves what follows to earlier times, and the empty segment of equal length
        // moves it back: green stays at 600 to 1200, and the second red part is still found at
        // 1200.
        EXPECT_EQ(DeleteTrackSegment(track, time, second), noErr);
        EXPECT_EQ(InsertEmptyTrackSegment(track, time, second), noErr);
      }
    }
    const MovieIn clip("blue.mov");
    const Track behind = GetMovieIndTrackType(clip.movie, 1, 'vide', matchesMediaType);
    Track back = nullptr;
    EXPECT_EQ(AddEmptyTrackToMovie(behind, film, nullptr, 0, &back), noErr);
    // Blue is 2 seconds long and the film 3, so it is laid down twice: at 0 for 1200 units, and
    // its first 600 again at 1200.
    for (const TimeValue time : {TimeValue{0}, 2 * second})
      EXPECT_EQ(InsertTrackSegment(behind, back, 0, time == 0 ? 2 * second : second, time), noErr);
    // A higher layer lies further back, so blue is seen only where the tracks in front of it have
    // no picture.
    SetTrackLayer(back, 1);
    const OwnedHandle file = refOf("project.mov");
    ComponentInstance storage = nullptr;
    EXPECT_EQ(CreateMovieStorage(file, 'alis', 'KNPL', 0, createMovieFileDeleteCurFile, &storage, nullptr),
              noErr);
    EXPECT_EQ(AddMovieToStorage(film, storage), noErr);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
  }
};

// Takes the middle pixel, in row 4 at byte 4 * 4 = 16, and leaves out its first byte, since red,
// green and blue are in bytes 1 to 3.
Color colorIn(const easy::Canvas& canvas) {
  const char* const pixel = canvas.row(size / 2) + 4 * (size / 2);
  return {std::uint8_t(pixel[1]), std::uint8_t(pixel[2]), std::uint8_t(pixel[3])};
}
// Draws into a fresh canvas, so nothing from an earlier call can be taken for a picture. The film
// stays active and at this time, which tests use when they call MoviesTask afterwards.
Color colorAt(Movie movie, TimeValue time) {
  const easy::Canvas canvas(size, size);
  SetMovieActive(movie, true);
  SetMovieTimeValue(movie, time);
  easy::draw(movie, canvas);
  return colorIn(canvas);
}
float levelAt(Movie movie, TimeValue time) { return extractSound(movie, time, 1).at(0); }

}  // namespace

// Who unplugs one disk saw a white film.
TEST_F(PlayedData, ThatIsMissingLeavesAGap) {
  makeProject();
  std::filesystem::remove(pathOf("red.mov"));
  const MovieIn project("project.mov");
  EXPECT_EQ(GetMoviesError(), unresolvedDataRef);
  EXPECT_EQ(GetMovieStatus(project.movie, nullptr), unresolvedDataRef);
  // The middles of the three seconds, 300, 900 and 1500, and then the first again, after green has
  // been read. Integer division gives 1 for 900 / 600 alone.
  for (const TimeValue time : {second / 2, 3 * second / 2, 5 * second / 2, second / 2}) {
    const bool isThere = time / second == 1;
    EXPECT_EQ(colorAt(project.movie, time), isThere ? green : blue) << time;
    EXPECT_NEAR(levelAt(project.movie, time), isThere ? 0.5 : 0, 0.001) << time;
  }
  const Track pictures = GetMovieIndTrackType(project.movie, 1, 'vide', matchesMediaType);
  SetTrackEnabled(pictures, false);
  SetTrackEnabled(pictures, true);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(colorAt(project.movie, 3 * second / 2), green);
  std::string named;
  try {
    easy::save(project.movie, pathOf("copy.mov"));
  } catch (const easy::Error& error) {
    named = error.file;
  }
  EXPECT_EQ(named, pathOf("red.mov"));
}

// What was seen last stayed there, of whatever clip that was.
TEST_F(PlayedData, ThatWasCutOffLeavesAGap) {
  makeProject();
  const MovieIn project("project.mov");
  EXPECT_EQ(colorAt(project.movie, second / 2), red);
  std::filesystem::resize_file(pathOf("red.mov"), 12);
  EXPECT_EQ(colorAt(project.movie, 3 * second / 2), green);
  EXPECT_EQ(colorAt(project.movie, 5 * second / 2), blue);
  // 1200 - 60 = 1140 is still in the green second. A read that fails behind it must not silence
  // what comes before the gap.
  EXPECT_NEAR(levelAt(project.movie, 2 * second - second / 10), 0.5, 0.001) << "just before the gap";
  EXPECT_EQ(GetMovieStatus(project.movie, nullptr), eofErr);
  // Another film under the name blue.mov counts as a missing clip, and that status must win over
  // the eofErr that red.mov still causes.
  write("blue.mov", read("green.mov"));
  EXPECT_EQ(GetMovieStatus(project.movie, nullptr), unresolvedDataRef) << "one that is gone counts for more";
}

// The place stayed white until the film was opened again, or its status said that the file ends too early.
TEST_F(PlayedData, ThatHasItsEndAgainIsSeen) {
  makeProject();
  const std::string whole = read("red.mov");
  StoppedClock clock;
  const MovieIn project("project.mov");
  const easy::Canvas canvas(size, size);
  for (const bool isNewFile : {false, true}) {
    std::filesystem::resize_file(pathOf("red.mov"), 12);
    EXPECT_EQ(colorAt(project.movie, second / 2), blue);
    SetMovieGWorld(project.movie, canvas.world(), nullptr);
    MoviesTask(project.movie, 0);
    if (isNewFile) std::filesystem::remove(pathOf("red.mov"));
    write("red.mov", whole);
    // The clock has stood still since the file was cut, so the status must look at the file anew
    // without waiting for time to pass.
    EXPECT_EQ(GetMovieStatus(project.movie, nullptr), noErr) << isNewFile;
    for (int i = 0; i < 3; ++i) {
      clock.advance(1);
      MoviesTask(project.movie, 0);
    }
    EXPECT_EQ(colorIn(canvas), red) << isNewFile;
    // The canvas is declared after the project and is destroyed first, so the film must let go of
    // it before the test ends.
    SetMovieGWorld(project.movie, nullptr, nullptr);
  }
}

TEST_F(PlayedData, ThatIsBackIsSeenAgain) {
  makeProject();
  const std::string red = read("red.mov");
  // The lambda keeps its own date and adds a second at each write, so the four calls end up 1 to 4
  // seconds past the first file. Two writes in quick succession could otherwise carry the same
  // date and pass for no change.
  auto putIntoRed = [date = std::filesystem::last_write_time(pathOf("red.mov"))](const std::string& film,
                                                                                 bool isNewFile) mutable {
    if (isNewFile) std::filesystem::rename(pathOf("red.mov"), pathOf("former.mov"));
    write("red.mov", film);
    std::filesystem::last_write_time(pathOf("red.mov"), date += std::chrono::seconds(1));
  };
  StoppedClock clock;
  const MovieIn project("project.mov");
  const easy::Canvas canvas(size, size);
  EXPECT_EQ(colorAt(project.movie, 3 * second / 2), green);
  for (const bool isNewFile : {false, true}) {
    putIntoRed(read("green.mov").substr(0, red.size() / 4), false);
    EXPECT_EQ(colorAt(project.movie, second / 2), blue);
    EXPECT_EQ(levelAt(project.movie, second - 1), 0) << "where the file has nothing";
    EXPECT_EQ(GetMovieStatus(project.movie, nullptr), unresolvedDataRef);
    SetMovieGWorld(project.movie, canvas.world(), nullptr);
    putIntoRed(red, isNewFile);
    for (int i = 0; i < 3; ++i) {
      clock.advance(1);
      MoviesTask(project.movie, 0);
    }
    EXPECT_EQ(colorIn(canvas), ::red) << isNewFile;
    EXPECT_EQ(GetMovieStatus(project.movie, nullptr), noErr);
    EXPECT_NEAR(levelAt(project.movie, second - 1), 0.25, 0.001) << isNewFile;
    SetMovieGWorld(project.movie, nullptr, nullptr);
  }
}

// Who plugged a disk in waited a second for each clip that the film lacked.
TEST_F(PlayedData, ThatIsWantedNowIsLookedForFirst) {
  makeProject();
  const std::string kept = read("red.mov"), other = read("blue.mov");
  StoppedClock clock;
  const MovieIn project("project.mov");
  const easy::Canvas canvas(size, size);
  for (const char* each : {"red.mov", "green.mov"}) {
    const auto date = std::filesystem::last_write_time(pathOf(each));
    write(each, other);
    std::filesystem::last_write_time(pathOf(each), date + std::chrono::seconds(1));
  }
  EXPECT_EQ(colorAt(project.movie, second / 2), blue);
  EXPECT_EQ(GetMovieStatus(project.movie, nullptr), unresolvedDataRef);
  SetMovieGWorld(project.movie, canvas.world(), nullptr);
  std::filesystem::remove(pathOf("red.mov"));
  write("red.mov", kept);
  // One second and two turns must do, while green.mov is still another film: the clip at the
  // film's current time has to come first.
  clock.advance(1);
  for (int i = 0; i < 2; ++i) MoviesTask(project.movie, 0);
  EXPECT_EQ(colorIn(canvas), red);
  SetMovieGWorld(project.movie, nullptr, nullptr);
}

// The pictures stayed, and the sound was gone with the file: only the pictures had been asked for meanwhile.
TEST_F(PlayedData, ThatIsBackForAMomentStaysForAllTracks) {
  makeProject();
  const std::string kept = read("red.mov");
  std::filesystem::remove(pathOf("red.mov"));
  const MovieIn project("project.mov");
  EXPECT_EQ(levelAt(project.movie, second / 2), 0);
  write("red.mov", kept);
  // Asking one track is enough to find the file. It is gone again before anything is drawn or
  // extracted, so picture and sound both depend on what this call found.
  EXPECT_EQ(GetTrackStatus(GetMovieIndTrackType(project.movie, 1, 'vide', matchesMediaType)), noErr);
  std::filesystem::remove(pathOf("red.mov"));
  EXPECT_EQ(colorAt(project.movie, second / 2), red);
  EXPECT_NEAR(levelAt(project.movie, second / 2), 0.25, 0.001);
}

// Until the film had had its turns its sound was extracted as silence, and scenes were copied without their clip.
TEST_F(PlayedData, ThatFollowsItsMovedProjectIsInCopiesAtOnce) {
  const std::array<std::string, 2> clips{"red.mov", "green.mov"};
  const std::array contents{read("red.mov"), read("green.mov")};
  std::filesystem::create_directories(pathOf("moved"));
  const auto exported = [](Movie project) {
    const FSSpec file = specOf("exported.mov");
    return FlattenMovieData(project, flattenAddMovieToDataFork, &file, 'KNPL', 0,
                            createMovieFileDeleteCurFile);
  };
  const auto inserted = [](Movie project) {
    const Movie other = NewMovie(0);
    EXPECT_EQ(InsertMovieSegment(project, other, 0, second, 0), noErr);
    return other;
  };
  // The film itself, one second of it in a new film, and an export. No MoviesTask call comes
  // before them.
  const std::function<Movie(Movie)> ways[] = {[](Movie project) { return project; }, inserted, exported};
  for (const std::size_t missing : {1, 2}) {
    for (const auto& way : ways) {
      SCOPED_TRACE(std::to_string(missing) + " missing, way " + std::to_string(&way - ways));
      for (std::size_t i = 0; i < clips.size(); ++i) write(clips[i].c_str(), contents[i]);
      makeProject();
      std::filesystem::rename(pathOf("project.mov"), pathOf("moved/project.mov"));
      for (std::size_t i = 0; i < missing; ++i) std::filesystem::remove(pathOf(clips[i].c_str()));
      const MovieIn project("moved/project.mov");
      // The clips appear beside the project after it was opened, so opening cannot have found
      // them. With missing == 1, green.mov stays where it was.
      for (std::size_t i = 0; i < missing; ++i) write(("moved/" + clips[i]).c_str(), contents[i]);
      const Movie copy = way(project.movie);
      ASSERT_TRUE(copy);
      EXPECT_NEAR(levelAt(copy, second / 2), 0.25, 0.001);
      EXPECT_EQ(colorAt(copy, second / 2), red);
      EXPECT_EQ(GetMovieStatus(copy, nullptr), noErr);
      if (copy != project.movie) DisposeMovie(copy);
      for (std::size_t i = 0; i < missing; ++i)
        std::filesystem::remove(pathOf(("moved/" + clips[i]).c_str()));
    }
  }
}

// Where the film had first taken a later part of a clip, a shorter one in its place showed its own pictures.
TEST_F(PlayedData, IsNotReadFromAShorterClip) {
  const auto makeLong = [](const char* name, Color color, int pictures) {
    easy::NewFilm film(pathOf(name), size, size);
    std::string data;
    for (int i = 0; i < size * size; ++i)
      data += std::string{'\xFF'} + std::string(color.begin(), color.end());
    for (int i = 0; i < pictures; ++i) film.addFrame('raw ', size, size, data, 1);
    film.save();
  };
  makeLong("long.mov", red, 8);
  const easy::Film film(NewMovie(0));
  const MovieIn clip("long.mov");
  // Both parts go in at 0, so the second pushes the first back: the film begins with seconds 0 to
  // 2 of the clip, followed by 6 to 8.
  for (const TimeValue start : {6 * second, TimeValue{0}})
    EXPECT_EQ(InsertMovieSegment(clip.movie, film, start, 2 * second, 0), noErr);
  EXPECT_EQ(colorAt(film, second / 2), red);
  makeLong("short.mov", green, 4);
  write("long.mov", read("short.mov"));
  // This place needs only the clip's second picture, which the short clip has too. But seconds 6
  // to 8 lie beyond its 4, so it must not be used at all.
  EXPECT_NE(colorAt(film, 3 * second / 2), green);
  EXPECT_EQ(GetMovieStatus(film, nullptr), unresolvedDataRef);
}

// A missing clip counts only while a track still uses it. With the pictures cut out, the sound
// still needs red.mov; with both cut out, the film opens, reports and saves without an error.
TEST_F(PlayedData, MayBeMissingWhereItWasCutOut) {
  const struct { bool pictures, sound; } cutOut[] = {{true, false}, {false, true}, {true, true}};
  for (const auto& each : cutOut) {
    makeClip("red.mov", red, 0.25);
    makeProject(each.pictures, each.sound);
    std::filesystem::remove(pathOf("red.mov"));
    const MovieIn project("project.mov");
    const OSErr expected = each.pictures && each.sound ? noErr : unresolvedDataRef;
    EXPECT_EQ(GetMoviesError(), expected);
    EXPECT_EQ(GetMovieStatus(project.movie, nullptr), expected);
    EXPECT_EQ(colorAt(project.movie, 3 * second / 2), green);
    if (each.pictures && each.sound) {
      EXPECT_NO_THROW(easy::save(project.movie, pathOf("copy.mov")));
    }
  }
}
