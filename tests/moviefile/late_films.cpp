// Films that come from a server piece by piece: a program that does with them what it does with a file gets
// what it gets from the file.
#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controller_actions.h"
#include "kinemo/error_numbers.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"

namespace {

class LateFilms : public testing::Test {
 protected:
  LateFilms() { EnterMovies(); }
  ~LateFilms() override { ExitMovies(); }

  // A film of two seconds.
  static std::string make(const char* name, const std::string& options) {
    EXPECT_TRUE(ffmpeg("-f lavfi -i testsrc=size=32x24:rate=10 -f lavfi -i sine=sample_rate=8000 -t 2 " +
                       options + " " + name));
    return read(name);
  }
  static constexpr const char* inFragments =
      "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16be -movflags empty_moov -frag_duration 200000";

  Movie open(const std::string& path, std::uint32_t flags = newMovieActive) const {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, flags, nullptr, server.dataRef(path), 'url '), noErr);
    return movie;
  }

  Server server;
};

double secondsOf(Movie movie) {
  return static_cast<double>(GetMovieDuration(movie)) / GetMovieTimeScale(movie);
}

// The length, what lies in a copy in one piece, and the sound as a file of its own.
std::vector<std::string> resultsOf(Movie movie) {
  const FSSpec file = specOf("saved.mov");
  const Movie saved =
      FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'KMPL', 0, createMovieFileDeleteCurFile);
  EXPECT_EQ(GetMoviesError(), noErr);
  if (saved) DisposeMovie(saved);
  const std::string copy = read("saved.mov");
  std::vector<std::string> results{std::to_string(secondsOf(movie)), copy.substr(copy.find("mdat"))};
  if (!GetMovieIndTrackType(movie, 1, 'soun', matchesMediaType)) return results;
  const OSErr error = ConvertMovieToDataRef(movie, nullptr, refOf("saved.wav"), 'alis', 'WAVE', 0,
                                            conversionReplacesFile, nullptr);
  results.push_back(std::to_string(error));  // some sound has no decoder here
  if (error == noErr) results.push_back(read("saved.wav"));
  return results;
}

}  // namespace

TEST_F(LateFilms, GiveWhatTheSameFileGives) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string raw = "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16be ";
  const std::pair<const char*, std::string> films[] = {
      {"early.mov", make("early.mov", raw + "-movflags +faststart")},
      {"late.mov", make("late.mov", raw)},
      {"late.mp4", make("late.mp4", "-c:v mjpeg -c:a aac")},
      {"fragments.mov", make("fragments.mov", inFragments)},
      {"sound.wav", make("sound.wav", "-vn")},
      {"notes.txt", "One\nTwo\nThree"}};
  write("notes.txt", films[5].second);
  int pauses = 0;
  for (const auto& [name, film] : films) {
    const MovieIn file(name);
    ASSERT_NE(file.movie, nullptr) << name;
    const std::vector<std::string> expected = resultsOf(file.movie);
    server.answer(std::string("/") + name,
                  {film,
                   "application/octet-stream",
                   200,
                   "",
                   {sendBytes(film.size() / 3), standStill(), sendBytes(film.size() / 3), standStill()}});
    std::thread later([&, first = pauses + 1] {
      for (int i = first; i < first + 2; ++i) {
        server.hasPaused(i);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        server.goOn();
      }
    });
    pauses += 2;
    const Movie movie = open(std::string("/") + name);
    if (movie) {
      EXPECT_TRUE(resultsOf(movie) == expected) << name;
      DisposeMovie(movie);
    }
    later.join();
  }
}

// Some servers say that they send parts, and refuse them. Data that has changed by then is not mixed in.
TEST_F(LateFilms, ComeWholeWhereTheirPartsAreRefused) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", "-s 160x120 -c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16be");
  const MovieIn file("film.mov");
  const std::vector<std::string> expected = resultsOf(file.movie);
  for (const bool changes : {false, true}) {
    const std::string path = changes ? "/changing.mov" : "/film.mov";
    bool isFirst = true;
    server.answer(path, [&film, &isFirst, changes](const std::string& request) -> Page {
      if (startOf(request) > 0) return {"", "text/plain", 416};
      Page page = partOf(film, request, changes && !isFirst ? "\"2\"" : "\"1\"");
      if (std::exchange(isFirst, false)) page.steps = {sendBytes(film.size() / 4), standStill()};
      return page;
    });
    Movie movie = nullptr;
    const OSErr error = NewMovieFromDataRef(&movie, newMovieActive, nullptr, server.dataRef(path), 'url ');
    EXPECT_EQ(error, changes ? ioErr : noErr);
    if (!movie) continue;
    EXPECT_TRUE(resultsOf(movie) == expected);
    DisposeMovie(movie);
  }
}

// With a controller a film waits for its data: it plays all of it, only later.
TEST_F(LateFilms, StandStillWhereTheirDataEnds) {
  const Movie made = NewMovie(0);
  constexpr std::uint32_t rate = 8000, seconds = 20;
  addSoundTrack(made, rate, 1, seconds * rate, tone(440, rate));
  const std::string film = storedForServers(made, "sound.mov");
  const std::size_t start = film.size() - 2 * seconds * rate;
  const enum { goesOn, isStopped, isHalted, isGone } cases[] = {goesOn, isStopped, isHalted, isGone};
  for (const auto each : cases) {
    Server own;
    std::vector<Step> steps{sendBytes(start + 2 * 4 * rate), standStill()};
    if (each == isGone) steps = {steps[0], refuseNext(1000), cutConnection()};
    own.answer("/film.mov", {film, "video/x-kinemo", 200, "ETag: \"1\"\r\n", steps});
    StoppedClock clock;
    Movie movie = nullptr;
    ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, own.dataRef("/film.mov"), 'url '), noErr);
    const Rect place{0, 0, 16, 200};
    const ComponentInstance controller = (NewMovieController(movie, &place, 0));
    const auto wished = [&] {
      Fixed rate = 0;
      MCDoAction(controller, controllerGetRate, &rate);
      return rate;
    };
    const auto loaded = [&] {
      TimeValue time = 0;
      GetMaxLoadedTimeInMovie(movie, &time);
      return static_cast<double>(time) / GetMovieTimeScale(movie);
    };
    EXPECT_TRUE(comesTrue([&] { return loaded() >= 3; }));
    const auto time = [&] {
      return static_cast<double>(GetMovieTime(movie, nullptr)) / GetMovieTimeScale(movie);
    };
    OSErr error = noErr;
    const auto pass = [&](double length) {
      for (int i = 0; i < 10 * length && error == noErr; ++i) {
        clock.advance(0.1);
        error = static_cast<OSErr>(MCIdle(controller));
      }
    };
    if (each == goesOn) {  // a part that is there needs nothing else
      SetMovieActiveSegment(movie, 0, 2 * GetMovieTimeScale(movie));
      MCDoAction(controller, controllerPrerollAndPlay, 0x10000);
      pass(1);
      EXPECT_NEAR(time(), 1, 0.11);
      pass(2);
      EXPECT_EQ(time(), 2);
      EXPECT_EQ(wished(), 0);
      SetMovieActiveSegment(movie, -1, 0);
    }
    MCDoAction(controller, controllerPlay, 0x10000);
    pass(8);
    EXPECT_EQ(GetMovieRate(movie), 0) << each;
    EXPECT_GE(time(), 3) << each;
    EXPECT_LE(time(), 4.1) << each;
    if (each == isGone) {
      EXPECT_TRUE(comesTrue([&] {
        if (own.isLeftAlone()) pass(0.5);
        return error != noErr;
      }));
      EXPECT_EQ(error, transferFailed);
      EXPECT_EQ(wished(), 0);
    } else {
      EXPECT_EQ(error, noErr) << each;
      EXPECT_EQ(wished(), 0x10000) << each;
      if (each == isStopped) MCDoAction(controller, controllerPlay, 0);
      if (each == isHalted) StopMovie(movie);
      EXPECT_EQ(wished(), each == goesOn ? 0x10000 : 0) << each;
      const double before = time();
      const auto untilNextTask = [&] {
        pass(0.1);
        TimeValue wait = 0;
        EXPECT_EQ(KMGetTimeUntilNextTask(&wait, 1000), noErr);
        return wait;
      };
      EXPECT_LE(untilNextTask(), 100) << "others want to hear what has come";
      own.goOn();
      EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateComplete; }));
      pass(2);
      EXPECT_NEAR(time(), each == goesOn ? before + 1.9 : before, 0.11);
      pass(20);
      EXPECT_EQ(IsMovieDone(movie), each == goesOn);
      EXPECT_GT(untilNextTask(), 1000);
    }
    DisposeMovieController(controller);
    DisposeMovie(movie);
  }
}

// Who may not wait is told that the film is not all there.
TEST_F(LateFilms, InFragmentsAreCopiedAndSavedWhole) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", inFragments);
  int pauses = 0;
  for (const std::int64_t length : {trueLength, noLength}) {
    const std::string what = length == noLength ? "without-length" : "";
    server.answer("/film.mov",
                  {film, "video/x-kinemo", 200, "", {sendBytes(film.size() / 2), standStill()}, length});
    {
      std::thread later([&, before = pauses + 1] {
        server.hasPaused(before);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        server.goOn();
      });
      const Movie movie = open("/film.mov?" + what);
      later.join();
      ++pauses;
      ASSERT_NE(movie, nullptr);
      EXPECT_NEAR(secondsOf(movie), 2, 0.01) << what;
      DisposeMovie(movie);
    }
    // Another address, since the data of that one is there.
    const Movie movie = open("/film.mov?again" + what, newMovieActive | newMovieIdleImportOK);
    ASSERT_NE(movie, nullptr);
    ++pauses;
    const double first = secondsOf(movie);
    EXPECT_LT(first, 1.5) << what;
    EXPECT_LT(GetMovieLoadState(movie), loadStateComplete) << what;

    const auto copy = [&](double seconds) {
      SetMovieSelection(movie, 0, static_cast<TimeValue>(seconds * GetMovieTimeScale(movie)));
      const Movie part = CopyMovieSelection(movie);
      const OSErr error = GetMoviesError();
      if (part) {
        EXPECT_NEAR(secondsOf(part), seconds, 0.01) << what;
        DisposeMovie(part);
      }
      return error;
    };
    const auto flatten = [&] {
      const FSSpec file = specOf("saved.mov");
      const Movie saved =
          FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'KMPL', 0, createMovieFileDeleteCurFile);
      const OSErr error = GetMoviesError();
      if (saved) {
        EXPECT_NEAR(secondsOf(saved), 2, 0.01) << what;
        DisposeMovie(saved);
      }
      return error;
    };
    const auto put = [&] { return PutMovieIntoHandle(movie, OwnedHandle(NewHandle(0))); };
    const auto convert = [&] {
      return ConvertMovieToDataRef(movie, nullptr, refOf("saved.wav"), 'alis', 'WAVE', 0,
                                   conversionReplacesFile, nullptr);
    };
    EXPECT_EQ(copy(first / 2), noErr) << what;
    EXPECT_EQ(copy(first), dataStillArriving) << what;
    EXPECT_EQ(flatten(), dataStillArriving) << what;
    EXPECT_EQ(put(), dataStillArriving) << what;
    EXPECT_EQ(convert(), dataStillArriving) << what;
    server.goOn();
    OSErr error = noErr;
    EXPECT_TRUE(comesTrue([&] { return (error = flatten()) != dataStillArriving; })) << what;
    EXPECT_EQ(error, noErr) << what;
    EXPECT_EQ(GetMovieLoadState(movie), loadStateComplete) << what;
    EXPECT_EQ(copy(secondsOf(movie)), noErr) << what;
    EXPECT_EQ(put(), noErr) << what;
    EXPECT_EQ(convert(), noErr) << what;
    EXPECT_GT(read("saved.wav").size(), 32000u) << what;
    DisposeMovie(movie);
  }
}
