// Films that come from a server piece by piece: a program that does with them what it does with a file gets
// what it gets from the file.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controller_actions.h"
#include "kinemo/error_numbers.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"

namespace {

// Serves films that halt, break off or come in parts, and checks that a program gets from them
// what the complete file gives, or is told why it cannot. Each test has its own server, whose
// steps hold the data back until goOn() is called. Films are played through serve(), which moves a
// stopped clock by tenths of a second, while the arrival of data is awaited with comesTrue().
// Results are compared as strings, made by the same functions from the served film and from the
// file.
class LateFilms : public testing::Test {
 protected:
  LateFilms() { EnterMovies(); }
  ~LateFilms() override { ExitMovies(); }

  // A film of two seconds.
  static std::string make(const char* name, const std::string& options) {
    // Twenty pictures of 32 by 24 with a tone. The options follow the inputs, so they hold for the
    // file that is written.
    EXPECT_TRUE(ffmpeg("-f lavfi -i testsrc=size=32x24:rate=10 -f lavfi -i sine=sample_rate=8000 -t 2 " +
                       options + " " + name));
    return read(name);
  }
  // Durations of fragments are given in microseconds, so one lasts about a fifth of a second and
  // the film has some ten of them. The description at the front lists no samples.
  static constexpr const char* inFragments =
      "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16be -movflags empty_moov -frag_duration 200000";

  // With newMovieActive alone, opening a film in fragments waits for all of it. Tests that want it
  // early add newMovieIdleImportOK.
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

// Serves a film ten times a second, until its controller tells an error. Nothing is seen or heard twice.
OSErr serve(ComponentInstance controller, StoppedClock& clock, double length) {
  const Movie movie = Word(MCGetIndMovie(controller, 0)).to<Movie>();
  OSErr error = noErr;
  for (int i = 0; i < 10 * length && error == noErr; ++i) {
    // One pass is a tenth of a second: a length of 0.5 gives five passes, and 0.1 gives one.
    clock.advance(0.1);
    const TimeValue time = GetMovieTime(movie, nullptr);
    // The time was taken before this call, so that a film that jumps back while it is served is
    // noticed. The first error ends the loop and is returned.
    error = static_cast<OSErr>(MCIdle(controller));
    EXPECT_GE(GetMovieTime(movie, nullptr), time);
  }
  return error;
}

bool has(Movie movie, OSType characteristic) {
  return GetMovieIndTrackType(movie, 1, characteristic, matchesMediaCharacteristic);
}

// What lies in a copy in one piece.
std::string copied(Movie movie) {
  const FSSpec file = specOf("saved.mov");
  const Movie saved =
      FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'KNPL', 0, createMovieFileDeleteCurFile);
  EXPECT_EQ(GetMoviesError(), noErr);
  if (saved) DisposeMovie(saved);
  const std::string copy = read("saved.mov");
  // Only the duration and what follows the first mdat are compared, not what lies before it. A
  // copy without any mdat makes substr throw.
  return std::to_string(secondsOf(movie)) + copy.substr(copy.find("mdat"));
}

// The sound as a file of its own. Some sound has no decoder here.
std::string exported(Movie movie) {
  if (!has(movie, 'ears')) return "";
  const OSErr error = ConvertMovieToDataRef(movie, nullptr, refOf("saved.wav"), 'alis', 'WAVE', 0,
                                            conversionReplacesFile, nullptr);
  // The error is part of the result, so where the file cannot be exported the served film has to
  // fail in the same way.
  return std::to_string(error) + (error == noErr ? read("saved.wav") : "");
}

std::string heard(Movie movie) {
  if (!has(movie, 'ears')) return "";
  const std::vector<float> sound = extractSound(movie, GetMovieTimeScale(movie), 4000);
  // The samples are returned as raw bytes, so the comparison is exact and allows no rounding.
  return {reinterpret_cast<const char*>(sound.data()), sound.size() * sizeof(float)};
}

// Drawing does not wait for data, so who wants every picture does.
std::string drawn(Movie movie) {
  EXPECT_TRUE(comesTrue([=] { return GetMovieLoadState(movie) == loadStateComplete; }));
  constexpr std::int16_t side = 32;
  const Rect bounds{0, 0, side, side};
  GWorldPtr world = nullptr;
  NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
  const PixMapHandle pixels = GetPortPixMap(world);
  LockPixels(pixels);
  // The pictures are only 24 rows high, and a film without pictures draws nothing. Without
  // clearing, leftover memory would be compared in the rest.
  std::memset(GetPixBaseAddr(pixels), 0,
              std::size_t{side} * static_cast<std::size_t>(KMGetPixMapHandleRowBytes(pixels)));
  SetMovieGWorld(movie, world, nullptr);
  SetMovieActive(movie, true);
  std::string all;
  // Takes seven moments, from 0 to 1.8 seconds. With a time scale of 600 the second one is 3 * 600
  // / 10 = 180.
  for (int tenth = 0; tenth < 20; tenth += 3) {
    SetMovieTimeValue(movie, tenth * GetMovieTimeScale(movie) / 10);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    // Copies 128 bytes of each row and leaves out any padding at its end, whose content means
    // nothing.
    for (int row = 0; row < side; ++row)
      all.append(GetPixBaseAddr(pixels) + row * KMGetPixMapHandleRowBytes(pixels), std::size_t{4} * side);
  }
  // The movie must let go of the world before the world is disposed of.
  SetMovieGWorld(movie, nullptr, nullptr);
  DisposeGWorld(world);
  return all;
}

// The order matters: the results have the same indices, and the test below takes index 3 for what
// was drawn.
constexpr std::pair<const char*, std::string (*)(Movie)> uses[] = {
    {"copied", copied}, {"exported", exported}, {"heard", heard}, {"drawn", drawn}};

std::vector<std::string> resultsOf(Movie movie) {
  std::vector<std::string> results;
  for (const auto& [name, use] : uses) results.push_back(use(movie));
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
  // The only one of the films that ffmpeg has not written as a file. Its index has to follow the
  // table above.
  write("notes.txt", films[5].second);
  int pauses = 0;
  for (const auto& [name, film] : films) {
    const MovieIn file(name);
    ASSERT_NE(file.movie, nullptr) << name;
    const std::vector<std::string> expected = resultsOf(file.movie);
    if (has(file.movie, 'eyes') && GetMovieStatus(file.movie, nullptr) == noErr) {
      // Two empty drawings would be equal too, so at least one byte must differ from the first.
      EXPECT_NE(expected[3].find_first_not_of(expected[3][0]), std::string::npos)
          << name << ": nothing is seen";
    }
    for (std::size_t i = 0; i < std::size(uses); ++i) {
      // Each use has an address of its own, such as /heard/late.mov, so that it begins without
      // data that an earlier use has fetched.
      const std::string path = "/" + std::string(uses[i].first) + "/" + name;
      server.answer(path,
                    {film,
                     "application/octet-stream",
                     200,
                     "",
                     {sendBytes(film.size() / 3), standStill(), sendBytes(film.size() / 3), standStill()}});
      // Opening and using the film may block this thread until the data comes, so another one lets
      // the server go on. Pauses are numbered over the server's whole life: the first use waits
      // for 1 and 2, the next for 3 and 4. The first number is copied here because pauses is
      // raised right after.
      std::thread later([&, first = pauses + 1] {
        for (int pause = first; pause < first + 2; ++pause) {
          server.hasPaused(pause);
          std::this_thread::sleep_for(std::chrono::milliseconds(20));
          server.goOn();
        }
      });
      pauses += 2;
      const Movie movie = open(path);
      if (movie) {
        EXPECT_TRUE(uses[i].second(movie) == expected[i]) << path;
        DisposeMovie(movie);
      }
      // Joined also when the film did not open, since a thread that is still joinable may not be
      // destroyed.
      later.join();
      // Each use adds two pauses and may ask only once: after the third use there are six pauses
      // and three requests.
      EXPECT_EQ(server.requests().size(), static_cast<std::size_t>(pauses / 2)) << path;
    }
  }
}

// Some servers say that they send parts, and refuse them, as where an address holds for one question only.
// The first answer goes on then. Where it does not, all is asked for again, and data that has changed by then
// is not mixed in.
TEST_F(LateFilms, ComeWholeWhereTheirPartsAreRefused) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", "-s 160x120 -c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16be");
  const MovieIn file("film.mov");
  const std::vector<std::string> expected = resultsOf(file.movie);
  // The status is the answer to a request for a part, and questions is how many requests opening
  // may take in all.
  const struct {
    const char* path;
    int status;
    bool breaksOff, changes;
    std::size_t questions;
  } cases[] = {{"/once.mov", 403, false, false, 2},
               {"/whole.mov", 416, false, false, 2},
               {"/broken.mov", 416, true, false, 4},
               {"/changing.mov", 416, true, true, 4}};
  for (const auto& each : cases) {
    bool isFirst = true, stands = true;
    server.answer(each.path, [&](const std::string& request) -> Page {
      if (startOf(request) > 0) {
        // The first answer is held at a quarter of the film. Only when a part has been refused
        // does it go on, or break off, and it is let go just once.
        if (std::exchange(stands, false)) server.goOn();
        return {"", "text/plain", each.status};
      }
      // The tag names the version of the data. From the second full answer on it is another one
      // where the data changes, and opening must then fail.
      Page page = partOf(film, request, each.changes && !isFirst ? "\"2\"" : "\"1\"");
      if (std::exchange(isFirst, false)) {
        page.steps = {sendBytes(film.size() / 4), standStill()};
        if (each.breaksOff) page.steps.push_back(cutConnection());
      }
      return page;
    });
    // The server is shared by the cases, so only the requests made since this point are counted.
    const std::size_t asked = server.requests().size();
    Movie movie = nullptr;
    const OSErr error =
        NewMovieFromDataRef(&movie, newMovieActive, nullptr, server.dataRef(each.path), 'url ');
    EXPECT_EQ(error, each.changes ? ioErr : noErr) << each.path;
    EXPECT_EQ(server.requests().size() - asked, each.questions) << each.path;
    if (!movie) continue;
    EXPECT_TRUE(resultsOf(movie) == expected) << each.path;
    DisposeMovie(movie);
  }
}

// With a controller a film waits for its data: it plays all of it, only later.
TEST_F(LateFilms, StandStillWhereTheirDataEnds) {
  const Movie made = NewMovie(0);
  constexpr std::uint32_t rate = 8000, seconds = 20;
  addSoundTrack(made, rate, 1, seconds * rate, tone(440, rate));
  const std::string film = storedForServers(made, "sound.mov");
  // The sound lies at the end of the film with two bytes for each sample: the last 2 * 20 * 8000 =
  // 320'000 bytes.
  const std::size_t start = film.size() - 2 * seconds * rate;
  const enum {
    goesOn,
    getsAnother,
    isStopped,
    isHalted,
    isGone
  } cases[] = {goesOn, getsAnother, isStopped, isHalted, isGone};
  for (const auto each : cases) {
    // A server for each case, so that a halt or a refused connection does not reach the next one.
    Server own;
    // Four seconds of sound, 64'000 bytes, come before the halt.
    std::vector<Step> steps{sendBytes(start + 2 * 4 * rate), standStill()};
    // Further connections are refused before this one is cut, so that no new attempt can bring the
    // rest.
    if (each == isGone) steps = {steps[0], refuseNext(1000), cutConnection()};
    own.answer("/film.mov", {film, "video/x-kinemo", 200, "ETag: \"1\"\r\n", steps});
    StoppedClock clock;
    Movie movie = nullptr;
    ASSERT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, own.dataRef("/film.mov"), 'url '), noErr);
    const Rect place{0, 0, 16, 200};
    ComponentInstance controller = NewMovieController(movie, &place, 0);
    // The rate the controller wants. It stays at 0x10000 while the film waits, when GetMovieRate
    // gives 0, and the checks below rely on that difference.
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
    // After an error nothing more is served, so the first error is kept.
    const auto pass = [&](double length) {
      if (error == noErr) error = serve(controller, clock, length);
    };
    if (each == goesOn) {  // a part that is there needs nothing else
      // The segment of two seconds lies within the four that have come, so it must play to its end
      // and stop there as a finished film does, with no wish to go on.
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
    // Longer than the data lasts, so the film has to run out of it and stand near the fourth
    // second.
    pass(8);
    EXPECT_EQ(GetMovieRate(movie), 0) << each;
    EXPECT_GE(time(), 3) << each;
    EXPECT_LE(time(), 4.1) << each;
    if (each == isGone) {
      EXPECT_TRUE(comesTrue([&] {
        // The clock moves only while the server has nothing to do, so that time does not run out
        // for a request that is still being answered.
        if (own.isLeftAlone()) pass(0.5);
        return error != noErr;
      }));
      EXPECT_EQ(error, transferFailed);
      EXPECT_EQ(wished(), 0);
    } else {
      EXPECT_EQ(error, noErr) << each;
      EXPECT_EQ(wished(), 0x10000) << each;
      const bool plays = each == goesOn || each == getsAnother;
      if (each == getsAnother) {  // as when it moves to another window
        // The wish to play has to outlast the controller: the new one is expected to want it
        // without being told.
        DisposeMovieController(controller);
        controller = NewMovieController(movie, &place, 0);
      }
      if (each == isStopped) MCDoAction(controller, controllerPlay, 0);
      // Stopping the movie directly must end the wish just as stopping it through the controller
      // does, or it would start by itself when the data comes.
      if (each == isHalted) StopMovie(movie);
      EXPECT_EQ(wished(), plays ? 0x10000 : 0) << each;
      const double before = time();
      // Asks in thousandths of a second. While data still arrives the answer must be at most 100,
      // also for a film that was stopped, and once all is done it must be above 1000.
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
      // Of the two seconds about one tenth goes by before the film moves again. The tolerance is a
      // little more than one pass.
      EXPECT_NEAR(time(), plays ? before + 1.9 : before, 0.11);
      // More than what is left of the twenty seconds, so a film that plays must reach its end, and
      // a stopped one must not.
      pass(20);
      EXPECT_EQ(IsMovieDone(movie), plays);
      EXPECT_GT(untilNextTask(), 1000);
    }
    DisposeMovieController(controller);
    DisposeMovie(movie);
  }
}

// Servers that send parts send first what somebody has jumped to.
TEST_F(LateFilms, PlayWhereTheUserJumpsTo) {
  const Movie made = NewMovie(0);
  constexpr std::uint32_t rate = 48000, seconds = 40;
  addSoundTrack(made, rate, 1, seconds * rate, tone(440, rate));
  const std::string film = storedForServers(made, "sound.mov");
  const std::size_t start = film.size() - 2 * seconds * rate;
  const std::size_t sent = start + 2 * 4 * rate;  // four seconds
  // The first request stops after four seconds of sound, and one that starts within those gets
  // nothing. Only a request from beyond them is served freely, so the film can play on only if the
  // jump leads to such a request.
  server.answer("/film.mov", [film, sent](const std::string& request) {
    Page page = partOf(film, request);
    if (startOf(request) == 0) page.steps = {sendBytes(sent), standStill()};
    // Some of that may still have been in the first connection when it was given up.
    if (startOf(request) > 0 && startOf(request) <= sent) page.steps = {standStill()};
    return page;
  });
  StoppedClock clock;
  const Movie movie = open("/film.mov");
  ASSERT_NE(movie, nullptr);
  const TimeScale scale = GetMovieTimeScale(movie);
  const Rect place{0, 0, 16, 200};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  MCDoAction(controller, controllerPlay, 0x10000);
  EXPECT_EQ(serve(controller, clock, 1), noErr);
  TimeRecord there{};
  // Twenty seconds are 1'920'000 bytes into the sound, far beyond the 384'000 that are sent at
  // first.
  there.value = 20 * scale;
  there.scale = scale;
  MCDoAction(controller, controllerGoToTime, &there);
  // While the film waits its clock stands, or a busy server would count as dead.
  const auto playsOn = [&] {
    // An error ends the wait for the place as well as passing time does, so the callers below
    // check what was reached.
    return (GetMovieRate(movie) != 0 ? serve(controller, clock, 0.1) : MCIdle(controller)) == noErr;
  };
  EXPECT_TRUE(comesTrue([&] { return playsOn() && GetMovieTime(movie, nullptr) > 21 * scale; }));
  TimeValue loaded = 0;
  GetMaxLoadedTimeInMovie(movie, &loaded);
  // The loaded time counts from the start without gaps, so data after the jump does not raise it.
  EXPECT_LT(loaded, 10 * scale) << "what lies between is not there";
  // Also ends when serving fails; the next line tells the two apart.
  EXPECT_TRUE(comesTrue([&] { return !playsOn() || IsMovieDone(movie); }));
  EXPECT_TRUE(IsMovieDone(movie));
  DisposeMovieController(controller);
  DisposeMovie(movie);
}

// The end of what has come is not the end of the film.
TEST_F(LateFilms, InFragmentsWaitForTheNext) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", inFragments);
  // The length of a box stands in the four bytes before its name, so the cut is just in front of
  // the next fragment.
  const std::size_t whole = film.find("moof", film.size() / 2) - 4;  // up to the end of a fragment
  server.answer("/film.mov", {film, "video/x-kinemo", 200, "", {sendBytes(whole), standStill()}});
  StoppedClock clock;
  const Movie movie = open("/film.mov", newMovieActive | newMovieIdleImportOK);
  ASSERT_NE(movie, nullptr);
  const Rect place{0, 0, 16, 200};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  // Says whether the controller still wants to play after that time, not whether the film moves.
  const auto playsAfter = [&](double length) {
    EXPECT_EQ(serve(controller, clock, length), noErr);
    Fixed rate = 0;
    MCDoAction(controller, controllerGetRate, &rate);
    return rate != 0;
  };
  MCDoAction(controller, controllerPlay, 0x10000);
  EXPECT_TRUE(playsAfter(5));
  EXPECT_EQ(GetMovieRate(movie), 0) << "not before some seconds have come";
  EXPECT_LT(secondsOf(movie), 1.5);
  TimeValue loaded = 0;
  EXPECT_EQ(GetMaxLoadedTimeInMovie(movie, &loaded), noErr);
  const TimeValue seen = GetTrackDuration(GetMovieIndTrackType(movie, 1, 'vide', matchesMediaType));
  // The duration may reach as far as the longer track, but only what both tracks have may count as
  // loaded.
  EXPECT_EQ(loaded, std::min(seen, GetMovieDuration(movie))) << "sound for which the pictures are missing";
  EXPECT_LT(GetMovieTime(movie, nullptr), loaded);
  server.goOn();
  // The wish ends by itself at the true end of the film, and only there.
  EXPECT_TRUE(comesTrue([&] { return !playsAfter(0.1); }));
  EXPECT_NEAR(secondsOf(movie), 2, 0.01);
  EXPECT_TRUE(IsMovieDone(movie));
  DisposeMovieController(controller);
  DisposeMovie(movie);
}

// Of the next fragment the description has come, and its data has not.
TEST_F(LateFilms, InFragmentsGoOnWhenTheUserHasGoneToTheirEnd) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", inFragments);
  // A hundred bytes past the name of the data box: the fragment is described in full, but nearly
  // all of its samples are missing.
  const std::size_t next = film.find("mdat", film.size() / 2) + 100;
  server.answer("/film.mov", {film, "video/x-kinemo", 200, "", {sendBytes(next), standStill()}});
  StoppedClock clock;
  const Movie movie = open("/film.mov", newMovieActive | newMovieIdleImportOK);
  ASSERT_NE(movie, nullptr);
  const Rect place{0, 0, 16, 200};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  Fixed rate = 0;
  MCDoAction(controller, controllerPlay, 0x10000);
  // Goes on until more than a second of the film is known, so that the jump starts from fragments
  // that were already read.
  EXPECT_TRUE(comesTrue([&] { return serve(controller, clock, 0.1) != noErr || secondsOf(movie) > 1; }));
  TimeRecord there{};
  // Two seconds is the end of the whole film, which lies beyond what has been described so far.
  there.value = 2 * GetMovieTimeScale(movie);
  there.scale = GetMovieTimeScale(movie);
  MCDoAction(controller, controllerGoToTime, &there);
  // Three seconds at the end of what is known must neither finish the film nor give an error.
  EXPECT_EQ(serve(controller, clock, 3), noErr);
  MCDoAction(controller, controllerGetRate, &rate);
  EXPECT_EQ(rate, 0x10000) << "it waits";
  server.goOn();
  EXPECT_TRUE(comesTrue([&] {
    EXPECT_EQ(serve(controller, clock, 0.1), noErr);
    MCDoAction(controller, controllerGetRate, &rate);
    return rate == 0;
  }));
  EXPECT_NEAR(secondsOf(movie), 2, 0.01);
  EXPECT_TRUE(IsMovieDone(movie));
  DisposeMovieController(controller);
  DisposeMovie(movie);
}

// What has come plays, and then its viewer hears why there is no more.
TEST_F(LateFilms, InFragmentsSayWhyTheyBreakOff) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", inFragments);
  const std::size_t whole = film.find("moof", film.size() / 2) - 4;
  server.answer(
      "/film.mov",
      {film, "video/x-kinemo", 200, "", {sendBytes(whole), standStill(), refuseNext(1000), cutConnection()}});
  StoppedClock clock;
  const Movie movie = open("/film.mov", newMovieActive | newMovieIdleImportOK);
  ASSERT_NE(movie, nullptr);
  const Rect place{0, 0, 16, 200};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  MCDoAction(controller, controllerPlay, 0x10000);
  server.goOn();
  OSErr error = noErr;
  EXPECT_TRUE(comesTrue([&] {
    // As above, time passes only while the server is idle, and the loop ends with the first error
    // the controller tells.
    if (server.isLeftAlone()) error = serve(controller, clock, 0.5);
    return error != noErr;
  }));
  // The movie itself must give the same error as its controller, and keep the part that had come.
  EXPECT_EQ(GetMovieStatus(movie, nullptr), error);
  EXPECT_GT(secondsOf(movie), 0.9);
  DisposeMovieController(controller);
  DisposeMovie(movie);
}

// Also when the server has gone before there is a viewer.
TEST_F(LateFilms, SayWhyThereIsNoMoreToWhoeverComesLater) {
  const Movie made = NewMovie(0);
  addSoundTrack(made, 8000, 1, 16000, tone(440, 8000));
  const std::string film = storedForServers(made, "film.mov");
  server.answer("/film.mov", [&](const std::string& request) {
    // A request for the rest finds nothing, so after the cut at half the film it can never become
    // complete.
    if (startOf(request) > 0) return Page{"", "", 404};
    return Page{film, "video/x-kinemo", 200, "", {sendBytes(film.size() / 2), cutConnection()}};
  });
  const Movie movie = open("/film.mov");
  ASSERT_NE(movie, nullptr);
  // The failure has to be known before the controller exists, so that the controller cannot have
  // heard of it when it happened.
  EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateError; }));
  const Rect place{0, 0, 16, 200};
  const ComponentInstance controller = NewMovieController(movie, &place, 0);
  int errors = 0;
  // Counts only the changes of load state that carry a negative state. The counter comes in
  // through the pointer that is given with the filter.
  const MCActionFilterWithRefConUPP note = [](Word, Word action, Word state, Word count) {
    if (action == Word(controllerLoadStateChanged) && state.to<std::int32_t>() < 0) ++*count.to<int*>();
    return ComponentResult{0};
  };
  MCSetActionFilterWithRefCon(controller, note, &errors);
  // Served more than once to see that the error is told a single time and not with each call.
  for (int i = 0; i < 3; ++i) MCIdle(controller);
  EXPECT_EQ(errors, 1);
  DisposeMovieController(controller);
  DisposeMovie(movie);
}

// Who may not wait is told that the film is not all there.
TEST_F(LateFilms, InFragmentsAreCopiedAndSavedWhole) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = make("film.mov", inFragments);
  int pauses = 0;
  for (const std::int64_t length : {trueLength, noLength}) {
    const std::string what = length == noLength ? "without-length" : "";
    // Registered without a query, while each film is opened with one of its own.
    server.answer("/film.mov",
                  {film, "video/x-kinemo", 200, "", {sendBytes(film.size() / 2), standStill()}, length});
    {
      // Without newMovieIdleImportOK opening does not return before the whole film is there, so
      // another thread has to let the server go on.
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
    // The second opening halts once too. Counting it makes the thread of the next round wait for
    // pause 3, not for one that is long over.
    ++pauses;
    const double first = secondsOf(movie);
    EXPECT_LT(first, 1.5) << what;
    EXPECT_LT(GetMovieLoadState(movie), loadStateComplete) << what;

    const auto copy = [&](double seconds) {
      // Selects from the start. The part must then be as long as was asked, to a hundredth of a
      // second.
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
          FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'KNPL', 0, createMovieFileDeleteCurFile);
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
    const auto load = [&] { return LoadMovieIntoRam(movie, 0, GetMovieDuration(movie), 0); };
    EXPECT_EQ(copy(first / 2), noErr) << what;
    // Half of what is known can be copied at once, but a copy up to its present end cannot,
    // because more of the film may follow there.
    EXPECT_EQ(copy(first), dataStillArriving) << what;
    EXPECT_EQ(load(), dataStillArriving) << what;
    EXPECT_EQ(flatten(), dataStillArriving) << what;
    EXPECT_EQ(put(), dataStillArriving) << what;
    EXPECT_EQ(convert(), dataStillArriving) << what;
    server.goOn();
    OSErr error = noErr;
    // Repeated until the answer is another one, since the rest takes a while to come and to be
    // read. What that answer is gets checked after the loop.
    EXPECT_TRUE(comesTrue([&] { return (error = flatten()) != dataStillArriving; })) << what;
    EXPECT_EQ(error, noErr) << what;
    EXPECT_EQ(GetMovieLoadState(movie), loadStateComplete) << what;
    EXPECT_EQ(copy(secondsOf(movie)), noErr) << what;
    EXPECT_EQ(load(), noErr) << what;
    EXPECT_EQ(put(), noErr) << what;
    EXPECT_EQ(convert(), noErr) << what;
    // Two seconds of 8000 samples with two bytes each are 32'000 bytes, and the header comes on
    // top.
    EXPECT_GT(read("saved.wav").size(), 32000u) << what;
    DisposeMovie(movie);
  }
}

// A track that asks to be loaded in advance must not hold up the opening. Half of the film is held
// back, and the server goes on only after the movie has been returned.
TEST_F(LateFilms, OpenBeforeTheTracksHaveComeThatAreLoadedInAdvance) {
  const Movie made = NewMovie(0);
  addSoundTrack(made, 8000, 1, 16000, tone(440, 8000));
  SetTrackLoadSettings(GetMovieIndTrack(made, 1), -1, 0, preloadAlways, 0);
  const std::string film = storedForServers(made, "film.mov");
  server.answer("/film.mov", {film, "video/x-kinemo", 200, "", {sendBytes(film.size() / 2), standStill()}});
  Patience patience(server);
  const Movie movie = open("/film.mov");
  // Checked before goOn(), because it is the opening alone that may not wait for the missing half.
  EXPECT_TRUE(patience.isKept());
  ASSERT_NE(movie, nullptr);
  server.goOn();
  EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateComplete; }));
  DisposeMovie(movie);
}
