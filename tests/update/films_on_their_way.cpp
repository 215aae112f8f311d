// Films whose data is still coming from a server hold nobody up.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "host/clock.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"

namespace {

constexpr std::int16_t side = 32;
// One 32-bit picture takes 4 * 32 * 32 = 4096 bytes.
constexpr std::size_t frameSize = 4 * side * side;

// Ten pictures of one second each, the number of each in its pixels, and a tone.
std::string makeFilm() {
  const Movie made = NewMovie(0);
  OwnedHandle reference, description;
  const Handle data = NewHandle(0);
  // The data reference holds the handle itself, not the bytes it leads to, hence the address and
  // size of the variable.
  PtrToHand(&data, reference.out(), sizeof data);
  const Track track = NewMovieTrack(made, side << 16, side << 16, 0);
  const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = 'raw ';
  image.width = image.height = side;
  image.depth = 32;
  PtrToHand(&image, description.out(), sizeof image);
  BeginMediaEdits(media);
  for (int i = 0; i < 10; ++i) {
    // Picture i is filled with the byte 10 * i + 10, from 10 for the first to 100 for the last.
    // None consists of zeros, and shown() can turn the byte back into the number.
    const std::string pixels(frameSize, static_cast<char>(10 * i + 10));
    EXPECT_EQ(AddMediaSample2(media, pixels.data(), static_cast<Size>(frameSize), 600, 0,
                              reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr),
              noErr);
  }
  EndMediaEdits(media);
  // Ten samples of 600 units, at 600 units a second, make the 6000 units inserted here.
  InsertMediaIntoTrack(track, 0, 0, 6000, 0x10000);
  addSoundTrack(made, 8000, 1, 80000, tone(440, 8000));
  const std::filesystem::path path = scratchFolder() / "film.mov";
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  // The movie's description has to come before its pictures and sound. The server stops in the
  // middle of the data, so a description at the end would not have arrived and the movie could not
  // be opened.
  const Movie flat = FlattenMovieData(
      made, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData, &file, 'TVOD', 0, 0);
  EXPECT_NE(flat, nullptr) << GetMoviesError();
  DisposeMovie(flat);
  DisposeMovie(made);
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

class FilmsOnTheirWay : public testing::Test {
 protected:
  FilmsOnTheirWay() {
    EnterMovies();
    const std::string film = makeFilm();
    // The beginning, with the first two pictures and the sound beside them.
    const std::size_t start = film.find("mdat") + 3 * frameSize + 16000;
    // The pause comes 3 * 4096 + 16000 = 28288 bytes after the start of "mdat". The first eight
    // pictures alone take 32768 bytes, so picture 7 cannot be complete before goOn().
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
  // The movie goes before the world it draws into. The server is a member and therefore outlives
  // this body, so the movie can still be connected to it here.
  ~FilmsOnTheirWay() override {
    DisposeMovie(movie);
    DisposeGWorld(world);
    ExitMovies();
  }

  // Reads the second byte of the first pixel and reverses the formula of makeFilm(): 80 / 10 - 1 =
  // 7. A zero byte gives -1, which is no picture.
  int shown() const { return GetPixBaseAddr(GetPortPixMap(world))[1] / 10 - 1; }
  template <typename Condition>
  bool taskUntil(Condition isMet) const {
    // Every check follows a call of MoviesTask(), because the movie needs that time to take in
    // what has arrived and to draw it.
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

TEST_F(FilmsOnTheirWay, ShowAPictureFarAheadAsSoonAsItIsThere) {
  const TimeValue second = GetMovieTimeScale(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(shown(), 0);
  {
    Patience patience(server);
    // Picture 7 lies behind the pause. Neither the jump nor the redraw that UpdateMovie() asks for
    // may wait for it.
    SetMovieTimeValue(movie, 7 * second);
    MoviesTask(movie, 0);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    EXPECT_TRUE(patience.isKept());
  }
  EXPECT_EQ(shown(), 0) << "the last picture stays";
  // Data that is merely late does not count as an error of the movie.
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
  server.goOn();
  EXPECT_TRUE(taskUntil([&] { return shown() == 7; }));
}

TEST_F(FilmsOnTheirWay, TellWhenTheyCanStart) {
  const TimeValue second = GetMovieTimeScale(movie);
  // The callback is a lambda without captures, so what it notes has to be static. The count is set
  // back by hand because statics outlive a run of the test.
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
    // The result 1 goes with a callback that is still owed: the count stays at 1 until the server
    // goes on, and then reaches 2.
    EXPECT_EQ(PrePrerollMovie(movie, 8 * second, 0x10000, note, 0), 1);
    MoviesTask(movie, 0);
    // Prerolling and starting at a place without data also return at once, and do not set off the
    // callback a second time.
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
