// Films whose data is still coming from a server hold nobody up.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "host/testing/sound.h"
#include "kinemo/kinemo.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "tests/editing/files.h"
#include "tests/support/codec_ahead.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/host_folder.h"
#include "tests/support/numbered_pictures.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"
#include "tests/support/wave_file.h"

namespace {

constexpr std::int16_t side = 32;
constexpr std::size_t frameSize = 4 * side * side;

// Ten pictures of one second each, the number of each in its pixels, and a tone.
std::string makeFilm() {
  const Movie made = NewMovie(0);
  addNumberedPictures(made, side, 600, 10, 10);
  addSoundTrack(made, 8000, 1, 80000, tone(440, 8000));
  return storedForServers(made, "film.mov");
}

class FilmsOnTheirWay : public testing::Test {
 protected:
  // Leaves each test with a film of which at least one second is loaded, while the server holds
  // back the rest until the test calls goOn.
  FilmsOnTheirWay() {
    EnterMovies();
    const std::string film = makeFilm();
    // The beginning, with the first two pictures and the sound beside them.
    const std::size_t start = film.find("mdat") + 3 * frameSize + 16000;
    server.answer("/film.mov", {film, "video/x-kinemo", 200, "", {sendBytes(start), standStill()}});
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, server.dataRef("/film.mov"), 'url '),
              noErr);
    const Rect bounds{0, 0, side, side};
    NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
    LockPixels(GetPortPixMap(world));
    SetMovieGWorld(movie, world, nullptr);
    EXPECT_TRUE(server.hasPaused());
    // What the server has sent may still be on its way.
    EXPECT_TRUE(taskUntil([this] {
      TimeValue loaded = 0;
      return GetMaxLoadedTimeInMovie(movie, &loaded) == noErr && loaded >= GetMovieTimeScale(movie);
    }));
  }
  ~FilmsOnTheirWay() override {
    // The film draws into the world, so it goes first. The server is a member and outlives this
    // body.
    DisposeMovie(movie);
    DisposeGWorld(world);
    ExitMovies();
  }

  // Reads the second byte of the first pixel as unsigned, because a char can be signed and a shade
  // above 127 would come out negative.
  int shadeShown() const { return static_cast<std::uint8_t>(GetPixBaseAddr(GetPortPixMap(world))[1]); }
  // A shade of 80 means picture 7. A shade of 0 gives -1, so an empty world cannot pass for
  // picture 0.
  int shown() const { return shadeShown() / 10 - 1; }
  template <typename Condition>
  bool taskUntil(Condition isMet) const {
    return comesTrue([&] {
      MoviesTask(movie, 0);
      return isMet();
    });
  }

  Server server;
  Movie movie = nullptr;
  GWorldPtr world = nullptr;
};

}  // namespace

// Jumps to second 7 while the server has sent only the beginning. The old picture must stay
// without an error, and the new one must come by mere tasks once the data goes on, without a
// second jump.
TEST_F(FilmsOnTheirWay, ShowAPictureFarAheadAsSoonAsItIsThere) {
  const TimeValue second = GetMovieTimeScale(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(shown(), 0);
  {
    // The block ends before goOn, so only calls made while the data stands still are judged.
    Patience patience(server);
    SetMovieTimeValue(movie, 7 * second);
    MoviesTask(movie, 0);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    EXPECT_TRUE(patience.isKept());
  }
  EXPECT_EQ(shown(), 0) << "the last picture stays";
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
  server.goOn();
  EXPECT_TRUE(taskUntil([&] { return shown() == 7; }));
}

// Its codec has the picture, and would give it back only after frames that are not there yet.
TEST_F(FilmsOnTheirWay, ShowTheirLatestPictureWhereACodecWorksAhead) {
  // Frames 0 to 14 are there in full, 75,000 bytes behind the four letters of the tag. Picture 11
  // has to come from them, while picture 20 is looked for after the rest was let go.
  constexpr std::size_t bytesInFrame = 5000, framesThere = 15;
  constexpr int latest = 11;
  CodecAhead::add();
  CodecAhead::manner = CodecAhead::late;
  const std::string film = storedForServers(CodecAhead::film(bytesInFrame), "ahead.mov");
  const std::size_t start = film.find("mdat") + 4 + framesThere * bytesInFrame;
  server.answer("/ahead.mov", {film, "video/x-kinemo", 200, "", {sendBytes(start), standStill()}});
  Movie large = nullptr;
  ASSERT_EQ(NewMovieFromDataRef(&large, newMovieActive, nullptr, server.dataRef("/ahead.mov"), 'url '),
            noErr);
  SetMovieGWorld(large, world, nullptr);
  // The film of the fixture is the first pause and this one the second, which is why goOn is
  // called twice below.
  EXPECT_TRUE(server.hasPaused(2));
  // Sets the time again on every turn, because a running film would leave the picture while the
  // loop waits. The added 1 puts the time inside the picture and not on its border.
  const auto shows = [&](int picture) {
    return comesTrue([&] {
      SetMovieTimeValue(large, picture * CodecAhead::duration + 1);
      TaskMovie(large, movieTaskGoesOnLater, nullptr);
      return shadeShown() == CodecAhead::shadeOf(picture);
    });
  };
  // 0x10000 is 1.0 in fixed point, the normal speed. Pictures 0 and 2 are looked for while the
  // film runs, the latest while it stands.
  SetMovieRate(large, 0x10000);
  EXPECT_TRUE(shows(0));
  EXPECT_TRUE(shows(2));
  SetMovieRate(large, 0);
  EXPECT_TRUE(shows(latest));
  server.goOn();  // with the other film
  server.goOn();
  EXPECT_TRUE(shows(20));
  DisposeMovie(large);
}

// A server that is asked for the picture itself sends that, and then begins anew.
TEST_F(FilmsOnTheirWay, AskForTheKeyFrameFirstWhenSomebodyJumps) {
  // Picture 38 lies about 1.9 million bytes into the data, far behind the three frames that are
  // sent. The first request far ahead must start at frame 30, the key frame that the picture
  // needs, and not at frame 38.
  constexpr std::size_t bytesInFrame = 50'000;
  CodecAhead::add();
  const std::string film = storedForServers(CodecAhead::film(bytesInFrame), "ahead.mov");
  const std::size_t data = film.find("mdat") + 4;
  // Once standing still and once at 1/256 of the normal speed, so that the film runs but hardly
  // moves while the test waits.
  for (const Fixed rate : {0, 0x100}) {
    Server other;
    other.answer("/ahead.mov", [&](const std::string& request) {
      Page page = partOf(film, request);
      // A request from the start gets three frames and then nothing more, so the film can reach
      // frame 30 only by asking anew.
      if (startOf(request) == 0) page.steps = {sendBytes(data + 3 * bytesInFrame), standStill()};
      return page;
    });
    // The first frame behind those that are there.
    const auto askedFor = [&]() -> std::size_t {
      // Requests up to the beginning of frame 4 do not count as a jump. A start at data +
      // 1,500,000 gives 1,500,000 / 50,000 = 30, as does any place inside that frame; 0 means that
      // no such request has come.
      for (const std::string& request : other.requests())
        if (startOf(request) > data + 4 * bytesInFrame) return (startOf(request) - data) / bytesInFrame;
      return 0;
    };
    Movie large = nullptr;
    ASSERT_EQ(NewMovieFromDataRef(&large, newMovieActive, nullptr, other.dataRef("/ahead.mov"), 'url '),
              noErr);
    SetMovieGWorld(large, world, nullptr);
    SetMovieRate(large, rate);
    const auto turnUntil = [&](auto isMet) {
      return comesTrue([&] {
        TaskMovie(large, movieTaskGoesOnLater, nullptr);
        return isMet();
      });
    };
    EXPECT_TRUE(turnUntil([&] { return shadeShown() == CodecAhead::shadeOf(0); }));
    SetMovieTimeValue(large, 38 * CodecAhead::duration + 1);
    EXPECT_TRUE(turnUntil([&] { return askedFor() > 0; }));
    EXPECT_EQ(askedFor(), 30u) << rate;
    DisposeMovie(large);
  }
}

// Asks twice for a callback when the film can start. Where the data is there, the callback comes
// during the call, which returns noErr. Where it is not, the call returns 1, and the callback
// comes after the server has gone on.
TEST_F(FilmsOnTheirWay, TellWhenTheyCanStart) {
  const TimeValue second = GetMovieTimeScale(movie);
  // Static because note is passed as a plain function and can capture nothing. The count is set
  // back in case the test runs more than once in a process.
  static int calls;
  static OSErr result;
  calls = 0;
  const auto note = [](Movie, OSErr error, Word) {
    ++calls;
    result = error;
  };
  EXPECT_EQ(PrePrerollMovie(movie, 0, 0x10000, note, 0), noErr) << "that is here";
  EXPECT_EQ(calls, 1);
  {
    Patience patience(server);
    EXPECT_EQ(PrePrerollMovie(movie, 8 * second, 0x10000, note, 0), 1);
    MoviesTask(movie, 0);
    // It must not wait for second 8, and that the data is not there yet is no error either.
    EXPECT_EQ(PrerollMovie(movie, 8 * second, 0x10000), noErr);
    SetMovieTimeValue(movie, 8 * second);
    StartMovie(movie);
    MoviesTask(movie, 0);
    EXPECT_TRUE(patience.isKept());
  }
  EXPECT_EQ(calls, 1);
  server.goOn();
  EXPECT_TRUE(taskUntil([] { return calls == 2; }));
  EXPECT_EQ(result, noErr);
}

namespace {

// Somebody who looks at films and listens, while the clock stands.
class Audience : public testing::Test {
 protected:
  // The simulated device exists already, as members are set up before this body. It becomes the
  // default output before EnterMovies, so that the sound of the films goes to it.
  Audience() {
    AudioHardwareSetProperty('dOut', sizeof device_, &device_);
    EnterMovies();
    const Rect bounds{0, 0, side, side};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    LockPixels(GetPortPixMap(world_));
  }
  // The device goes after ExitMovies, which must not find it gone.
  ~Audience() override {
    DisposeGWorld(world_);
    ExitMovies();
    RemoveSimulatedDevice(device_);
  }

  Movie open(Handle dataRef, OSType type) const {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive, nullptr, dataRef, type), noErr);
    // The failure has been noted above; the caller gets null and has to check for it.
    if (!movie) return nullptr;
    SetMovieGWorld(movie, world_, nullptr);
    const Rect box{0, 0, side, side};
    SetMovieBox(movie, &box);
    return movie;
  }

  // What is seen and heard from each of these seconds on.
  std::pair<std::string, std::vector<float>> follow(Movie movie) {
    std::string pictures;
    std::vector<float> sound;
    // Three stops give three pictures of 4 * 32 * 32 = 4096 bytes each. A test below relies on
    // this when it divides the bytes by 3.
    for (const TimeValue second : {0, 4, 8}) {
      SetMovieTimeValue(movie, second * GetMovieTimeScale(movie));
      MoviesTask(movie, 0);
      const PixMapHandle pixels = GetPortPixMap(world_);
      // Goes row by row, because a row in memory can be longer than its pixels, and the bytes
      // behind them could make equal pictures differ.
      for (std::int32_t row = 0; row < side; ++row)
        pictures.append(GetPixBaseAddr(pixels) + row * KMGetPixMapHandleRowBytes(pixels),
                        std::size_t{4} * side);
      StartMovie(movie);
      const std::vector<float> now = listen(movie);
      StopMovie(movie);
      sound.insert(sound.end(), now.begin(), now.end());
    }
    return {pictures, sound};
  }
  // What is heard in the next half second.
  std::vector<float> listen(Movie movie) {
    WaitForSound(device_);  // it may be writing just now
    const std::size_t before = heard().size();
    // Ten steps of 0.05 seconds make the half second. After each step the device first writes what
    // is due, and then the film gets its turn.
    for (int i = 0; i < 10; ++i) {
      clock.advance(0.05);
      WaitForSound(device_);
      MoviesTask(movie, 0);
    }
    // The file holds earlier sound too, so that is cut off. This needs a file that only grows.
    const std::vector<float> all = heard();
    return {all.begin() + static_cast<std::ptrdiff_t>(before), all.end()};
  }

  StoppedClock clock;
  Server server;

 private:
  // Nothing is written before the first sound.
  std::vector<float> heard() const {
    return std::filesystem::file_size(path_) > 0 ? readWave(path_).samples : std::vector<float>();
  }

  // Must stand before device_, which is set up with this path, since members are set up in the
  // order of their declaration.
  const std::string path_ = (scratchFolder() / "heard.wav").string();
  const AudioDeviceID device_ = AddSimulatedDevice({"test", "Test", 48000, {{1}}}, path_.c_str());
  GWorldPtr world_ = nullptr;
};

}  // namespace

// Follows each film from a local file first, then opens it from a server that stops midway. Each
// call in the table must come back without waiting for the server, and a film that has played
// where nothing was must afterwards look and sound exactly like the local one.
TEST_F(Audience, IsNeverHeldUpByAServer) {
  const Movie sound = NewMovie(0);
  addSoundTrack(sound, 8000, 1, 80000, tone(440, 8000));
  std::vector<std::pair<const char*, std::string>> films{{"pictures.mov", makeFilm()},
                                                         {"sound.mov", storedForServers(sound, "sound.mov")}};
  if (hasFFmpeg()) {
    // Its pictures are of a kind that everybody can decompress.
    EXPECT_TRUE(
        ffmpeg("-f lavfi -i testsrc=size=32x32:rate=10 -t 10 -c:v rawvideo -pix_fmt rgb24 -f mov -brand mp42 "
               "-movflags "
               "+faststart a.mp4"));
    films.emplace_back("a.mp4", read("a.mp4"));
  }
  // The order counts: SetMovieTimeValue moves the film to second 8, where the next two entries
  // work without data, and DisposeMovie ends the film, so nothing may follow it.
  const struct {
    const char* name;
    void (*make)(Movie movie, TimeValue farAhead);
  } calls[] = {
      {"StartMovie", [](Movie movie, TimeValue) { StartMovie(movie); }},
      {"MoviesTask", [](Movie movie, TimeValue) { MoviesTask(movie, 0); }},
      {"UpdateMovie", [](Movie movie, TimeValue) { UpdateMovie(movie); }},
      {"PrerollMovie", [](Movie movie, TimeValue farAhead) { PrerollMovie(movie, farAhead, 0x10000); }},
      {"SetMovieTimeValue", [](Movie movie, TimeValue farAhead) { SetMovieTimeValue(movie, farAhead); }},
      {"a task far ahead", [](Movie movie, TimeValue) { MoviesTask(movie, 0); }},
      {"a drawing far ahead", [](Movie movie, TimeValue) { UpdateMovie(movie); }},
      {"DisposeMovie", [](Movie movie, TimeValue) { DisposeMovie(movie); }},
  };
  // Counted on over all films and parts, because hasPaused takes the number of pauses since the
  // server began.
  int pauses = 0;
  for (const auto& [name, bytes] : films) {
    write(name, bytes);
    const Movie local = open(refOf(name), 'alis');
    const auto expected = follow(local);
    const auto has = [&](OSType type) { return GetMovieIndTrackType(local, 1, type, matchesMediaType); };
    // Silence would equal silence, so the comparison further down means something only if the
    // local film can be heard.
    if (has('soun')) {
      ASSERT_FALSE(expected.second.empty());
      EXPECT_GT(*std::max_element(expected.second.begin(), expected.second.end()), 0.4) << name;
    }
    if (has('vide')) {
      // Compares the pictures of seconds 0 and 4. If they were alike, a wrong picture could go
      // unnoticed later.
      const std::size_t picture = expected.first.size() / 3;
      EXPECT_NE(expected.first.substr(0, picture), expected.first.substr(picture, picture)) << name;
    }
    DisposeMovie(local);
    const std::size_t data = bytes.find("mdat");
    for (const std::size_t part : {30, 2}) {  // in the first second, and in the middle
      const std::string path = "/" + std::to_string(part) + "/" + name;
      // Of ten seconds, a thirtieth of the data is about a third of a second and a half is about
      // five seconds, so second 8 lies behind what is sent in both rounds.
      server.answer(path, {bytes,
                           "application/octet-stream",
                           200,
                           "",
                           {sendBytes(data + (bytes.size() - data) / part), standStill()}});
      // The second film goes through all the calls and is disposed by the last of them; the first
      // is kept for the comparison.
      const Movie movie = open(server.dataRef(path), 'url '), other = open(server.dataRef(path), 'url ');
      ASSERT_TRUE(movie && other) << path;
      ASSERT_TRUE(server.hasPaused(++pauses));
      for (const auto& call : calls) {
        Patience patience(server);
        call.make(other, 8 * GetMovieTimeScale(other));
        EXPECT_TRUE(patience.isKept()) << path << ": " << call.name;
        clock.advance(0.05);
      }
      // It has played where nothing was yet.
      SetMovieTimeValue(movie, 8 * GetMovieTimeScale(movie));
      StartMovie(movie);
      clock.advance(0.05);
      MoviesTask(movie, 0);
      StopMovie(movie);
      server.goOn();
      EXPECT_TRUE(comesTrue([&] {
        TimeValue loaded = 0;
        // The clock stands unless somebody moves it, so each look moves it a little for work that
        // waits for time to pass.
        clock.advance(0.001);
        return GetMaxLoadedTimeInMovie(movie, &loaded) == noErr && loaded >= GetMovieDuration(movie);
      })) << path;
      const auto got = follow(movie);
      // EXPECT_TRUE keeps thousands of bytes out of the message when the two differ.
      EXPECT_TRUE(got.first == expected.first) << path << ": other pictures";
      EXPECT_TRUE(got.second == expected.second) << path << ": other sound";
      DisposeMovie(movie);
    }
  }
}

TEST_F(Audience, HearsWhatComesJustInTime) {
  const Movie made = NewMovie(0);
  // A constant 0.5 has no zeros of its own, so a gap in the sound shows as a smaller value.
  addSoundTrack(made, 48000, 1, 48000, [](std::uint32_t, std::uint32_t) { return 0.5; });
  const std::string film = storedForServers(made, "film.mov");
  // 48,000 samples a second of two bytes each are 96,000 bytes, and a tenth of that is sent before
  // the pause.
  constexpr std::size_t tenth = 9600;
  server.answer("/film.mov",
                {film, "video/x-kinemo", 200, "", {sendBytes(film.find("mdat") + tenth), standStill()}});
  const Movie movie = open(server.dataRef("/film.mov"), 'url ');
  ASSERT_TRUE(server.hasPaused());
  StartMovie(movie);
  MoviesTask(movie, 0);
  server.goOn();
  // The clock does not move here, so the rest arrives before the first tenth of a second has been
  // played.
  EXPECT_TRUE(comesTrue([&] { return GetMovieLoadState(movie) == loadStateComplete; }));
  clock.advance(0.02);
  MoviesTask(movie, 0);
  const std::vector<float> sound = listen(movie);
  constexpr std::ptrdiff_t moment = 2400;  // the beginning may have been late
  // Looks at the smallest sample, since a single stretch of silence would pull it down to 0.
  EXPECT_NEAR(*std::min_element(sound.begin() + moment, sound.end()), 0.5, 0.01);
  DisposeMovie(movie);
}
