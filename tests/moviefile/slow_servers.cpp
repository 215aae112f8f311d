// Films from servers that stand still: no call holds the program that need not wait for the data.
#include <gtest/gtest.h>

#include <sys/resource.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <thread>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/failing_disk.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/patience.h"
#include "tests/support/remote_data.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"

namespace {

struct Film {
  std::string name, bytes;
  std::size_t description;  // how many bytes at the start describe it
};

class SlowServers : public testing::Test {
 protected:
  SlowServers() { EnterMovies(); }
  ~SlowServers() override { ExitMovies(); }

  // With newMovieAsyncOK the call may answer dataStillArriving and is then to be repeated; without
  // it the call waits. Tests pass newMovieActive alone to get the waiting kind.
  OSErr open(const std::string& path, Movie* movie,
             std::uint32_t flags = newMovieActive | newMovieAsyncOK) const {
    return NewMovieFromDataRef(movie, flags, nullptr, server.dataRef(path), 'url ');
  }

  // The description lies in front of the data here, so the place of "mdat" tells how many bytes
  // have to arrive before the film can open.
  static Film soundFilm() {
    const Movie made = NewMovie(0);
    addSoundTrack(made, 8000, 1, 80000, tone(440, 8000));
    const std::string bytes = storedForServers(made, "sound.mov");
    return {"sound.mov", bytes, bytes.find("mdat")};
  }
  static Film foreignFilm(const char* name, const std::string& options, const char* data) {
    EXPECT_TRUE(ffmpeg("-f lavfi -i " + options + " " + name));
    const std::string bytes = read(name);
    return {name, bytes, bytes.find(data)};
  }

  // Destroyed after the body of the destructor has run, so the server is still there while
  // ExitMovies ends the library.
  Server server;
};

}  // namespace

TEST_F(SlowServers, OpeningWithoutWaitingNeverWaits) {
  std::vector<Film> films{soundFilm()};
  if (hasFFmpeg()) {
    films.push_back(
        foreignFilm("a.mp4", "testsrc=size=320x240 -t 3 -c:v mjpeg -movflags +faststart", "mdat"));
    films.push_back(foreignFilm("a.wav", "sine=duration=5", "data"));
    films.push_back(foreignFilm("late.mp4", "testsrc=size=320x240 -t 3 -c:v mjpeg", "moov"));
    // Its description lies at the end, so nearly all of the file is needed. With 1000 taken off,
    // the case "far ahead", which sends 1000 more, sends exactly the whole file.
    films.back().description = films.back().bytes.size() - 1000;
  }
  // Counts the pauses asked of the server so far. It tells hasPaused which one to wait for, and it
  // makes each path new, so that nothing loaded for an earlier case can help.
  int pauses = 0;
  for (const Film& film : films) {
    const struct {
      const char* where;
      std::vector<Step> steps;
      OSErr first;
    } cases[] = {
        {"before the head", {standStill(), sendHead()}, dataStillArriving},
        {"before the first byte", {standStill()}, dataStillArriving},
        {"in the description", {sendBytes(film.description / 2), standStill()}, dataStillArriving},
        {"far ahead", {sendBytes(film.description + 1000), standStill()}, noErr},
    };
    for (const auto& each : cases) {
      for (const std::int64_t length : {trueLength, noLength}) {
        const std::string what = film.name + " " + each.where + (length == noLength ? ", no length" : "");
        const std::string path = "/" + std::to_string(++pauses) + "/" + film.name;
        server.answer(path, {film.bytes, "application/octet-stream", 200, "", each.steps, length});
        const std::size_t asked = server.requests().size();
        Movie movie = nullptr;
        // Watches a single attempt to open, which has to return while the server still stands
        // still.
        const auto openNow = [&] {
          Patience patience(server);
          const OSErr error = open(path, &movie);
          EXPECT_TRUE(patience.isKept()) << what;
          return error;
        };
        OSErr error = openNow();
        ASSERT_TRUE(server.hasPaused(pauses)) << what;
        // What was sent is there soon, though perhaps not yet.
        if (each.first == noErr)
          comesTrue([&] { return error != dataStillArriving || (error = openNow()) == noErr; });
        EXPECT_EQ(error, each.first) << what;
        // The earlier checks had to come before this, while the rest of the film was held back.
        // From here on repeated attempts have to succeed.
        server.goOn();
        while (error == dataStillArriving && !HasFailure()) error = openNow();
        EXPECT_EQ(error, noErr) << what;
        // However often the film was tried, the attempts shared one request.
        EXPECT_EQ(server.requests().size() - asked, 1u) << what;
        if (movie) DisposeMovie(movie);
      }
    }
  }
}

TEST_F(SlowServers, ProjectsAreSavedWhileTheirSoundIsOnItsWay) {
  const Film film = soundFilm();
  server.answer("/sound.mov",
                {film.bytes, "video/mp4", 200, "", {sendBytes(film.description + 1000), standStill()}});
  Movie clip = nullptr;
  ASSERT_TRUE(comesTrue([&] { return open("/sound.mov", &clip) == noErr; }));
  const Movie project = NewMovie(0);
  // Takes the second half of the sound, which lies beyond the 1000 bytes sent after the
  // description, so saving cannot rely on data that is already there.
  const TimeValue half = GetMovieDuration(clip) / 2;
  EXPECT_EQ(InsertMovieSegment(clip, project, half, half, 0), noErr);
  Patience patience(server);
  EXPECT_NE(written(project), "");
  EXPECT_TRUE(patience.isKept());
  server.goOn();
  DisposeMovie(project);
  DisposeMovie(clip);
}

TEST_F(SlowServers, DataSourcesGoOnWithoutWaiting) {
  for (const std::uint32_t flags : {0u, dataSourceAvoidsReadAsync + 0u}) {
    const std::string path = "/" + std::to_string(flags);
    // Stands still twice, once before the head and once between the head and the text, so both
    // kinds of waiting are tried.
    server.answer(path, {"all of it", "text/plain", 200, "", {standStill(), sendHead(), standStill()}});
    const OwnedHandle dataRef = server.dataRef(path);
    KMDataSource source = nullptr;
    std::string all;
    const auto take = [](Word text, Word, std::uint32_t size, const void* bytes) {
      text.to<std::string*>()->append(static_cast<const char*>(bytes), size);
    };
    ASSERT_EQ(KMDataSourceNewWithFlags(&source, 0, 0, 'url ', dataRef, &all, take, nullptr, flags), noErr);
    bool isFinished = false;
    // One round for each pause. Five calls in a row must return at once without finishing, and
    // only then is the server let go on to its next pause.
    for (int pause = 0; pause < 2; ++pause) {
      Patience patience(server);
      for (int i = 0; i < 5; ++i) EXPECT_EQ(KMDataSourceTask(source, &isFinished), noErr);
      EXPECT_TRUE(patience.isKept()) << flags;
      EXPECT_FALSE(isFinished) << flags;
      server.goOn();
    }
    comesTrue([&] { return KMDataSourceTask(source, &isFinished) != noErr || isFinished; });
    EXPECT_EQ(all, "all of it") << flags;
    KMDataSourceDispose(source);
  }
}

TEST_F(SlowServers, AtomsWithoutEndAreNoFilm) {
  std::string atoms;
  // An atom of 8 bytes is only its header, so this makes 8192 empty atoms that are valid one by
  // one and never lead to a description.
  while (atoms.size() < 65536)
    atoms += std::string(
        "\0\0\0\x8"
        "free",
        8);
  for (const char* path : {"/endless.mov", "/endless.mp4", "/endless"}) {
    server.answer(path, {atoms, "video/mp4", 200, "", {sendForever()}, noLength});
    Movie movie = nullptr;
    // This call may wait for data, but the data never ends, so it has to give up by itself.
    EXPECT_EQ(open(path, &movie, newMovieActive), noMovieFound) << path;
    OSErr error = dataStillArriving;
    comesTrue([&] { return (error = open(path, &movie)) != dataStillArriving; });
    EXPECT_EQ(error, noMovieFound) << path << " without waiting";
  }
}

// As after any other error.
TEST_F(SlowServers, WhatHasComeOpensWhenTheDiskIsFull) {
  std::vector<Film> films{soundFilm()};
  if (hasFFmpeg())
    films.push_back(foreignFilm(
        "a.mp4", "sine=sample_rate=48000 -t 9 -c:a pcm_s16be -f mov -brand mp42 -movflags +faststart",
        "mdat"));
  for (const Film& film : films) {
    // Half the film fits, which covers the description in front but not all of the sound.
    limitRoom(static_cast<std::int64_t>(film.bytes.size()) / 2);
    server.answer("/" + film.name, {film.bytes, "application/octet-stream"});
    // Asks for everything first, so that the disk has already refused by the time the same address
    // is opened as a film.
    const OwnedInstance reader = openReader(server, "/" + film.name);
    std::string all(film.bytes.size(), 0);
    EXPECT_EQ(readBytes(reader, 0, &all), dskFulErr) << film.name;
    for (const std::uint32_t flags : {newMovieActive + 0u, newMovieActive | newMovieAsyncOK}) {
      Movie movie = nullptr;
      // Opening needs only the description, which has come. The full disk shows afterwards, in the
      // load state and the status of the movie.
      EXPECT_EQ(open("/" + film.name, &movie, flags), noErr) << film.name << flags;
      EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateError; })) << film.name;
      EXPECT_EQ(GetMovieStatus(movie, nullptr), dskFulErr) << film.name;
      if (movie) DisposeMovie(movie);
    }
  }
}

// Each would take a connection, a thread and an open file, and the first of them comes last.
TEST_F(SlowServers, ManyClipsInOneFilmComeAFewAtATime) {
  constexpr int clips = 200, frames = 800;
  std::atomic<bool> stands = true;
  const Movie movie = NewMovie(newMovieActive);
  const OwnedHandle description = describePlainSound(8000, 1);
  const auto sound = reinterpret_cast<SoundDescriptionHandle>(Handle{description});
  const Track track = NewMovieTrack(movie, 0, 0, 0x100);
  const Media media = NewTrackMedia(track, 'soun', 8000, server.dataRef("/0"), 'url ');
  for (int i = 0; i < clips; ++i) {
    const std::string path = "/" + std::to_string(i);
    // Made anew for each request, so a change of stands also counts for clips that nobody has
    // asked for yet.
    server.answer(path, [&stands, i](const std::string&) {
      // Two bytes for each frame, both with the value i % 100, so a clip is one constant level by
      // which it can be recognised in the sound.
      Page page{std::string(2 * frames, static_cast<char>(i % 100)), "audio/basic"};
      if (stands) page.steps = {standStill(), sendHead()};
      return page;
    });
    // Receives the number of the new data reference. It goes into the sound description before the
    // sample is added, which ties the sample to its own address.
    std::int16_t index = 1;
    EXPECT_EQ(AddMediaDataRef(media, &index, server.dataRef(path), 'url '), noErr);
    (*sound)->dataRefIndex = index;
    EXPECT_EQ(AddMediaSampleReference(media, 0, 2 * frames, 1,
                                      reinterpret_cast<SampleDescriptionHandle>(sound), frames, 0, nullptr),
              noErr);
  }
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, clips * frames, 0x10000), noErr);
  // With 64 open files in all, a connection for each of the 200 clips could not be had.
  const rlimit few{64, 64};
  setrlimit(RLIMIT_NOFILE, &few);
  const auto ask = [&] {
    MoviesTask(movie, 0);
    EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
    return GetMovieLoadState(movie);
  };
  {
    const StoppedClock clock;  // or a slow machine comes to clips that lie further ahead
    StartMovie(movie);
    for (int i = 0; i < 20; ++i) EXPECT_LT(ask(), loadStateComplete);
    StopMovie(movie);
  }
  const std::vector<std::string> first = server.requests();
  EXPECT_LE(first.size(), 5u) << "a few ahead, and what plays now";
  // " HTTP" at position 6 means a path of one digit, so only clips 0 to 9 were asked for, those
  // that are played first.
  for (const std::string& each : first) EXPECT_EQ(each.find(" HTTP"), std::strlen("GET /0")) << each;
  const std::filesystem::directory_iterator threads("/proc/self/task");
  EXPECT_LT(std::distance(begin(threads), end(threads)), 20);
  // Cleared before the server goes on: requests already standing are let go, and later ones are
  // answered without a pause. Otherwise each new clip would stand still again.
  stands = false;
  for (int i = 0; i < 10; ++i) server.goOn();
  EXPECT_TRUE(comesTrue([&] { return ask() == loadStateComplete; }));
  const std::vector<float> heard = extractSound(movie, 0, clips * frames);
  // Looks at the middle of each clip, away from its borders. Clip 5 is heard at frame 5 * 800 +
  // 400 = 4400; its bytes 05 05 make the sample 0x0505 = 1285, and 1285 / 32768 is about 0.039.
  // Neighbouring levels differ by 0.008, well above the tolerance of 0.001.
  for (int i = 0; i < clips; ++i)
    EXPECT_NEAR(heard[static_cast<std::size_t>(i * frames + frames / 2)], i % 100 * 0x101 / 32768.0, 0.001)
        << i;
  DisposeMovie(movie);
}

// One film for 3,000 bytes a second and one for 40,000.
TEST_F(SlowServers, GetTheFilmThatSuitsTheConnection) {
  const Film film = soundFilm();
  // The connection counts as slow when 2500 bytes of the large film arrive and then nothing more;
  // when all of it arrives, the large film has to be chosen.
  const struct {
    const char* name;
    std::vector<Step> steps;  // of the large film
    std::uint32_t flags;
  } cases[] = {
      {"small", {sendBytes(2500), standStill()}, newMovieActive},
      {"small", {sendBytes(2500), standStill()}, newMovieActive | newMovieAsyncOK},
      {"large", {}, newMovieActive},
  };
  for (const auto& each : cases) {
    const std::string end = "/" + std::to_string(&each - cases);
    const auto choice = [&](const std::string& name, std::uint32_t rate) {
      const std::string url = server.url("/" + name + end) + std::string(1, '\0');
      const std::string reference = "url " + number(static_cast<std::uint32_t>(url.size())) + url;
      return atom('rmda', atom('rdrf', number(0) + reference) + atom('rmdr', number(0) + number(rate)));
    };
    const std::string choices = atom('rmra', choice("small", 3000) + choice("large", 40000));
    server.answer("/list" + end, {atom('moov', choices), "video/x-kinemo"});
    std::vector<Step> start;  // as much as opening needs
    // The small film stands still as well, but only after enough has come to open it, so being
    // chosen does not depend on the rest.
    if (!each.steps.empty()) start = {sendBytes(film.description + 1000), standStill()};
    server.answer("/small" + end, {film.bytes, "video/x-kinemo", 200, "", start});
    server.answer("/large" + end, {film.bytes, "video/x-kinemo", 200, "", each.steps});
    // Forgets what earlier cases have shown about the speed, which would otherwise settle this
    // choice.
    KMSBandwidthCacheReset();
    // Time moves only where the test advances it, so the speed measured does not depend on the
    // machine.
    StoppedClock clock;
    // Somebody else has begun with all of them, so that what is sent is there before the clock moves.
    std::vector<OwnedInstance> readers;
    // How much to wait for at each address. It must not be more than the server sends before it
    // stands still, or the read would not end.
    const std::pair<const char*, std::size_t> sent[] = {
        {"/list", choices.size()},
        {"/small", film.description + 1000},
        {"/large", each.steps.empty() ? film.bytes.size() : 2500}};
    for (const auto& [path, size] : sent) {
      readers.push_back(openReader(server, path + end));
      std::string bytes(size, 0);
      ASSERT_EQ(readBytes(readers.back(), 0, &bytes), noErr) << path << end;
    }
    Movie movie = nullptr;
    OSErr error = open("/list" + end, &movie, each.flags);
    while (error == dataStillArriving) {
      clock.advance(0.1);
      error = open("/list" + end, &movie, each.flags);
    }
    ASSERT_EQ(error, noErr) << end;
    OwnedHandle dataRef;
    OSType type = 0;
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, 1));
    ASSERT_EQ(GetMediaDataRef(media, 1, dataRef.out(), &type, nullptr), noErr);
    // The choice shows only in the address that the media refers to. It ends with a zero byte, so
    // it can be read as a C string.
    EXPECT_EQ(std::string(*Handle{dataRef}), server.url("/" + std::string(each.name) + end)) << end;
    DisposeMovie(movie);
  }
}

TEST_F(SlowServers, NameWhatIsAtAddressesWithoutExtension) {
  // The length is given because the text contains zero bytes, which would end it early. It
  // describes one channel of 8 bits at 8000 frames a second, and the 8000 bytes added below are
  // one second of silence.
  const std::string head(
      "RIFF\x44\x1F\0\0WAVEfmt \x10\0\0\0\1\0\1\0@\x1F\0\0@\x1F\0\0\1\0\x08\0data@\x1F\0\0", 44);
  // The address has no extension, so the type and the bytes have to decide. A type of text is not
  // enough: a hundred control characters under that name are no film.
  const struct {
    const char* type;
    std::string data;
    OSErr error;
  } cases[] = {{"audio/x-wav", head + std::string(8000, '\x80'), noErr},
               {"text/plain; charset=utf-8", "One\nTwo", noErr},
               {"text/plain", std::string(100, '\1'), noMovieFound}};
  for (const auto& each : cases) {
    const std::string path = "/data" + std::to_string(&each - cases);
    server.answer(path, {each.data, each.type});
    for (const std::uint32_t flags : {newMovieActive + 0u, newMovieActive | newMovieAsyncOK}) {
      Movie movie = nullptr;
      OSErr error = dataStillArriving;
      while (error == dataStillArriving) error = open(path, &movie, flags);
      EXPECT_EQ(error, each.error) << each.type << " " << flags;
      if (movie) DisposeMovie(movie);
    }
  }
}

// It lies behind the data in most films. Nothing is sent twice.
TEST_F(SlowServers, TheDescriptionIsAskedForAtOnceWhereverItLies) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const Film films[] = {foreignFilm("late.mov", "sine=sample_rate=48000 -t 10 -c:a pcm_s16be", "moov"),
                        foreignFilm("late.mp4", "sine=sample_rate=48000 -t 60 -c:a aac", "moov")};
  int pauses = 0;
  for (const Film& film : films) {
    // An atom starts with its length, four bytes before the type. The first connection gives 20000
    // bytes and then stands still, far before this place.
    const std::size_t description = film.bytes.rfind("moov") - 4, first = 20000;
    ASSERT_GT(description, film.bytes.size() / 2) << film.name;
    for (const std::uint32_t flags : {newMovieActive + 0u, newMovieActive | newMovieAsyncOK}) {
      const std::string path = "/" + std::to_string(++pauses) + "/" + film.name;
      // Only the request from byte 0 stands still; requests for later parts are answered in full.
      server.answer(path, [&](const std::string& request) {
        Page page = partOf(film.bytes, request);
        if (startOf(request) == 0) page.steps = {sendBytes(first), standStill()};
        return page;
      });
      const std::size_t asked = server.requests().size();
      Movie movie = nullptr;
      OSErr error = dataStillArriving;
      while (error == dataStillArriving) error = open(path, &movie, flags);
      ASSERT_EQ(error, noErr) << path;
      std::string all(film.bytes.size(), 0);
      EXPECT_EQ(readBytes(openReader(server, path), 0, &all), noErr) << path;
      EXPECT_TRUE(all == film.bytes) << path;
      const std::vector<std::string> requests = server.requests();
      // One request starts at the beginning, one jumps to the description, and one fetches what
      // lies between. The last may start a little before byte 20000, but not at 0, and it ends
      // where the description starts, since that part is already there.
      ASSERT_EQ(requests.size() - asked, 3u) << path;
      EXPECT_EQ(startOf(requests[asked + 1]), description) << path;
      // What was still in the first connection when that was given up comes once more.
      EXPECT_GT(startOf(requests[asked + 2]), 0u) << path;
      EXPECT_LE(startOf(requests[asked + 2]), first) << path;
      EXPECT_EQ(endOf(requests[asked + 2], film.bytes.size()), description) << path;
      server.goOn();
      DisposeMovie(movie);
    }
  }
}

// Their films lie beside them, wherever that is. The first one that is there counts.
TEST_F(SlowServers, ReferenceMoviesAreRedirectedWithTheirFilms) {
  const Film film = soundFilm();
  const auto choice = [](const std::string& name) {
    const std::string url = name + '\0';
    const auto size = static_cast<std::uint32_t>(url.size());
    return atom('rmda', atom('rdrf', number(0) + "url " + number(size) + url));
  };
  // The missing film stands on both sides, so a search has to step over it whichever end of the
  // list it starts from.
  const std::string gone = choice("gone.mov"), choices = gone + choice("film.mov") + gone;
  // The names in the list are relative. They have to be taken from /new/place, where the list was
  // found, and not from the address first asked for.
  server.answer("/list.mov", {"", "text/plain", 302, "Location: /new/place/list.mov\r\n"});
  server.answer("/new/place/list.mov", {atom('moov', atom('rmra', choices)), "video/x-kinemo"});
  server.answer("/new/place/gone.mov", {"not here", "text/plain", 404});
  server.answer("/new/place/film.mov", {film.bytes, "video/x-kinemo"});
  for (const std::uint32_t flags : {newMovieActive + 0u, newMovieActive | newMovieAsyncOK}) {
    Movie movie = nullptr;
    OSErr error = dataStillArriving;
    while (error == dataStillArriving) error = open("/list.mov", &movie, flags);
    ASSERT_EQ(error, noErr) << flags;
    EXPECT_EQ(GetMovieTrackCount(movie), 1) << flags;
    DisposeMovie(movie);
  }
}

// It might come back, for as long as the client wishes to wait. When it does so later, the film goes on.
TEST_F(SlowServers, AFilmWhoseServerStaysAwayHasFailed) {
  std::vector<Film> films{soundFilm()};
  if (hasFFmpeg()) {
    EXPECT_TRUE(
        ffmpeg("-f lavfi -i sine=sample_rate=8000 -t 5 -c:a pcm_s16be -movflags empty_moov "
               "-frag_duration 200000 fragments.mov"));
    films.push_back({"fragments.mov", read("fragments.mov"), 0});
  }
  const struct {
    // 0 stands for no wish: the last of the three properties is then not passed, and the library's
    // own limit of about half a minute applies.
    std::uint32_t wished;
    double least, most;  // seconds
  } cases[] = {{0, 29, 40}, {5, 4, 12}};
  for (const Film& film : films) {
    for (const auto& each : cases) {
      Server away;
      std::atomic<bool> stands = true;
      away.answer("/film.mov", [&](const std::string& request) {
        Page page = partOf(film.bytes, request);
        // Refusal is switched on before the connection is cut, so that no new connection can slip
        // in between. The cut comes at half the film, so it can open but not finish.
        if (startOf(request) == 0) {
          page.steps = {sendBytes(film.bytes.size() / 2), refuseNext(SIZE_MAX), cutConnection()};
        } else if (stands) {
          page.steps = {standStill(), sendHead()};
        }
        return page;
      });
      StoppedClock clock;
      const OwnedHandle dataRef = away.dataRef("/film.mov");
      NewMovieDataRef place{'url ', dataRef};
      std::uint32_t wished = each.wished;
      bool goesOn = true;
      KMNewMovieProperty wishes[] = {{'dloc', 'dref', sizeof place, &place, 0},
                                     {'mins', 'imok', sizeof goesOn, &goesOn, 0},
                                     {'mins', 'srto', sizeof wished, &wished, 0}};
      Movie movie = nullptr;
      ASSERT_EQ(NewMovieFromProperties(wished > 0 ? 3 : 2, wishes, 0, nullptr, &movie), noErr) << wished;
      SetMovieActive(movie, true);
      const std::uint64_t begin = HostNanoseconds();
      const auto waited = [&] { return static_cast<double>(HostNanoseconds() - begin) / 1e9; };
      EXPECT_GT(GetMovieLoadState(movie), 0) << wished;
      while (GetMovieLoadState(movie) > 0 && waited() < 100) {
        // Time moves only while the server reports that it is left alone, so an answer on its way
        // does not use up the seconds being measured.
        if (away.isLeftAlone()) clock.advance(0.5);
        MoviesTask(movie, 0);
      }
      EXPECT_EQ(GetMovieLoadState(movie), -1) << wished;
      EXPECT_GE(waited(), each.least) << wished;
      EXPECT_LE(waited(), each.most) << wished;
      EXPECT_EQ(GetMovieStatus(movie, nullptr), transferFailed) << film.name;
      // New connections are accepted again, but their answers still stand still before the head.
      away.refuse(0);
      {
        Patience patience(away);
        // Three quarters lie beyond the half that was sent, so playing needs missing data. The
        // calls have to return even though the film has failed and the server says nothing.
        SetMovieTimeValue(movie, GetMovieDuration(movie) * 3 / 4);
        clock.advance(1.5);
        StartMovie(movie);
        MoviesTask(movie, 0);
        EXPECT_TRUE(patience.isKept()) << film.name;
        StopMovie(movie);
      }
      // Cleared before the server goes on, so that later requests are not held up in turn.
      stands = false;
      away.goOn();
      EXPECT_TRUE(comesTrue([&] {
        if (away.isLeftAlone()) clock.advance(0.5);
        MoviesTask(movie, 0);
        return GetMovieLoadState(movie) == loadStateComplete;
      })) << film.name;
      EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr) << film.name;
      DisposeMovie(movie);
    }
  }
}

// A program that quits waits for its threads, and one of them for a server that says nothing more.
TEST(SlowServersThreads, HoldUpNoProgramThatQuits) {
  // Done without the fixture, because the library has to be left here, in the middle of the test,
  // while another thread is still using it.
  EnterMovies();
  Server server;
  const Page page{std::string(1 << 20, 0), "video/mp4", 200, "", {sendBytes(1000), standStill()}};
  server.answer("/film.mp4", page);
  StoppedClock clock;
  std::atomic<bool> hasEnded = false;
  // Not atomic, unlike the flag above: the thread writes it, and it is read only after join.
  OSErr error = noErr;
  std::thread opens([&] {
    EnterMoviesOnThread(0);
    Movie movie = nullptr;
    error = NewMovieFromDataRef(&movie, newMovieActive, nullptr, server.dataRef("/film.mp4"), 'url ');
    ExitMoviesOnThread();
    hasEnded = true;
  });
  // Makes sure that the other thread has got as far as the silent server; leaving the library
  // earlier would not test the wait.
  EXPECT_TRUE(server.hasPaused());
  const std::uint64_t begin = HostNanoseconds();
  ExitMovies();
  EXPECT_TRUE(comesTrue([&] {
    // Moves the clock a little for each look. The thread has to end while the server still stands
    // still, so the call must have given up by itself and not because data came.
    clock.advance(0.002);
    return hasEnded.load();
  }));
  server.goOn();
  opens.join();
  EXPECT_NE(error, noErr);
  EXPECT_LT(HostNanoseconds() - begin, 10'000'000'000);
}
