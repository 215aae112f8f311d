// Films that come more slowly than they play, as fast, and faster: from a server, whole or in fragments, and from
// a program that still records them.
#include <gtest/gtest.h>

#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <memory>
#include <utility>

#include "host/clock.h"
#include "host/testing/clock.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/controller_actions.h"
#include "kinemo/kinemo.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/movies/movie_states.h"
#include "tests/editing/files.h"
#include "tests/support/numbered_pictures.h"
#include "tests/support/patience.h"
#include "tests/support/remote_data.h"
#include "tests/support/server.h"

namespace {

// Plays films while their bytes still arrive, and checks that each picture is seen once and in
// order, that the promise to play through is kept, and that the film can be saved whole. A Source
// hands out the film up to a given size, and a Viewer plays it and compares what it sees with what
// the movie and its script object report. The first test moves the clock itself: in each tick data
// is brought, then the clock goes on, then the viewer looks. The second saves into a file that is
// still being written.
constexpr std::int16_t side = 16;
// A picture lasts two ticks, so a viewer that looks once a tick can miss none while the film plays
// at its normal rate.
constexpr int pictures = 100, picturesInSecond = 10, ticksInSecond = 20;

// Ten seconds of pictures that have their number, from 1, in their pixels.
std::string makeFilm(bool isInFragments) {
  const Movie made = NewMovie(0);
  // Each picture lasts 600 / 10 = 60 units. Numbers begin with 1 because the viewer takes 0 for
  // nothing drawn yet.
  addNumberedPictures(made, side, 600 / picturesInSecond, pictures, 1);
  if (!isInFragments) return storedForServers(made, "film.mov");
  // Asks for fragments and gives 300 / 600, half a second, for both durations. Everything else is
  // answered with flattenNotGiven. It captures nothing, so that it can be passed as a plain
  // function.
  const auto answer = [](OSType, OSType property, std::uint32_t, void* value, Word, Word) -> OSErr {
    if (property == 'mfrg') *static_cast<std::uint8_t*>(value) = 1;
    if (property == 'mfid' || property == 'mffd') *static_cast<TimeRecord*>(value) = {300, 600, nullptr};
    return property == 'mfrg' || property == 'mfid' || property == 'mffd' ? noErr : flattenNotGiven;
  };
  EXPECT_EQ(FlattenMovieDataWithProc(made, refOf("film.mov"), 'alis', answer, nullptr), noErr);
  DisposeMovie(made);
  return read("film.mov");
}

// Where a film's data comes from, bit by bit.
class Source {
 public:
  virtual ~Source() = default;
  virtual Movie open() = 0;
  // The size counts from the start of the film, not from the last call, and must not become
  // smaller.
  virtual void bring(std::size_t size) = 0;  // so much is there from now on
  virtual void end() {}
};

// The server stands still after each size, and each call of bring but the first lets it go on to
// the next. The reader is a second connection to the same data, by which bring finds out that the
// bytes have come.
class FromServer : public Source {
 public:
  FromServer(const std::string& film, const std::vector<std::size_t>& sizes) : size_(film.size()) {
    std::vector<Step> steps;
    std::size_t before = 0;
    for (const std::size_t size : sizes) {
      // Turns sizes from the start into the pieces between them: 100, 150 and 210 are sent as 100,
      // 50 and 60.
      steps.push_back(sendBytes(size - std::exchange(before, size)));
      steps.push_back(standStill());
    }
    server_.answer("/film.mov", {film, "video/x-kinemo", 200, "", steps});
  }
  Movie open() override {
    Movie movie = nullptr;
    EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive | newMovieIdleImportOK, nullptr,
                                  server_.dataRef("/film.mov"), 'url '),
              noErr);
    reader_ = openReader(server_, "/film.mov");
    return movie;
  }
  void bring(std::size_t size) override {
    // The first piece is sent without a halt before it. Going on already here would put the server
    // one step ahead of the sizes that the test asks for.
    if (std::exchange(hasBegun_, true)) server_.goOn();
    waitFor(size);
  }
  // After the last halt the rest of the film is still to come, since the sizes stop short of its
  // full length.
  void end() override { bring(size_); }

 private:
  void waitFor(std::size_t size) const {
    EXPECT_TRUE(comesTrue([&] {
      std::int64_t available = 0;
      return DataHGetAvailableFileSize64(reader_, &available) == noErr &&
             available >= static_cast<std::int64_t>(size);
    }));
  }

  const std::size_t size_;
  // Declared before the reader, so that the reader is closed while the server still exists.
  Server server_;
  OwnedInstance reader_;
  bool hasBegun_ = false;
};

// Another program has the file open until it ends.
class FromRecorder : public Source {
 public:
  FromRecorder(const std::string& film, const std::vector<std::size_t>& sizes) : film_(film) {
    write("record.mov", film.substr(0, there_ = sizes[0]));
    const std::string path = pathOf("record.mov");
    // Both processes go on from here. The parent returns, and also does so with -1 when there is
    // no new process, which end() takes into account.
    recorder_ = fork();
    if (recorder_ != 0) return;
    // Opened for appending, so that what the parent wrote stays. Nothing is written through it;
    // the parent adds the data in bring().
    const std::ofstream file(path, std::ios::binary | std::ios::app);
    // The child must never leave this loop, or it would run the rest of the tests as a second copy
    // of the parent.
    for (;;) pause();
  }
  ~FromRecorder() override { end(); }
  Movie open() override {
    Movie movie = nullptr;
    // The new process may not have opened the file yet, and the film then counts as complete. It
    // is opened again until it does not, and the last one is kept.
    EXPECT_TRUE(comesTrue([&] {
      if (movie) DisposeMovie(movie);  // until the other one has the file
      EXPECT_EQ(NewMovieFromDataRef(&movie, newMovieActive | newMovieIdleImportOK, nullptr,
                                    refOf("record.mov"), 'alis'),
                noErr);
      return GetMovieLoadState(movie) < loadStateComplete;
    }));
    return movie;
  }
  void bring(std::size_t size) override {
    // The stream is a temporary, so it is closed at the end of the statement and its data is in
    // the file before this returns.
    std::ofstream(pathOf("record.mov"), std::ios::binary | std::ios::app)
        << film_.substr(there_, size - there_);
    there_ = size;
  }
  void end() override {
    // Nothing is left to end after the first call. A value of 0 or -1 must not reach kill either,
    // where it would mean a whole group of processes or all that may be signalled.
    if (recorder_ <= 0) return;
    kill(recorder_, SIGKILL);
    // Waiting makes sure that the process is gone, and its open file with it, before the test goes
    // on.
    waitpid(std::exchange(recorder_, 0), nullptr, 0);
  }

 private:
  const std::string film_;
  std::size_t there_ = 0;
  pid_t recorder_ = 0;
};

// Somebody who plays the film and notes what is seen and promised.
class Viewer {
 public:
  explicit Viewer(Movie movie) : movie_(movie) {
    const Rect bounds{0, 0, side, side};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    const PixMapHandle pixels = GetPortPixMap(world_);
    // The pixels stay locked so that their address holds. Two bytes are cleared next, since look()
    // reads the second one as the number of the picture.
    LockPixels(pixels);
    *GetPixBaseAddr(pixels) = GetPixBaseAddr(pixels)[1] = 0;
    SetMovieGWorld(movie, world_, nullptr);
    const auto hear = [](Word heardMovie, OSType, OSType, Word viewer) {
      viewer.to<Viewer*>()->heard.push_back(KMGetMoviePlayabilityState(heardMovie.to<Movie>()));
    };
    EXPECT_EQ(KMAddMoviePropertyListener(movie, 'moov', 'ply?', hear, this), noErr);
    KMOKinemoObject* root = nullptr;
    EXPECT_EQ(GetKinemoObject(&root), noErr);
    EXPECT_EQ(root->GetMovieObject(movie, &object_), noErr);
    // The states are built on the object, so the destructor lets go of them first.
    states_ = std::make_unique<MovieStates>(*object_);
    states_->setAnnounced(true);
    MCSetMovie(controller_, movie, nullptr, Point{});
    // The rate is a fixed-point number with 16 bits after the point, so 0x10000 is the normal
    // speed.
    MCDoAction(controller_, controllerPrerollAndPlay, 0x10000);
  }
  ~Viewer() {
    // What uses the movie goes before the movie, and the world it draws into goes last.
    controller_.reset();
    states_.reset();
    object_.reset();
    DisposeMovie(movie_);
    DisposeGWorld(world_);
  }
  // The listener was given the address of this viewer, which a copy would not have.
  Viewer(const Viewer&) = delete;
  Viewer& operator=(const Viewer&) = delete;

  // False when the film has ended.
  bool look() {
    EXPECT_EQ(MCIdle(controller_), noErr);
    const int now = static_cast<unsigned char>(GetPixBaseAddr(GetPortPixMap(world_))[1]);
    if (now > 0 && (seen.empty() || seen.back() != now)) seen.push_back(now);
    Fixed rate = 0;
    MCDoAction(controller_, controllerGetRate, &rate);
    // The controller still wants to play while the movie itself stands: that is how waiting for
    // data shows.
    const bool waits = rate != 0 && GetMovieRate(movie_) == 0;
    const std::int32_t state = GetMovieLoadState(movie_);
    // Scripts hear that it can play when its controller goes on, and not before.
    if (waits) states_->ProcessStateChangeEvent('wait');
    constexpr int ticksBetweenChecks = 7;  // as the object does by itself
    if (ticks_++ % ticksBetweenChecks == 0) states_->CheckMovieLoadState(state);
    // Counts ticks played without a break. More than seven in a row include a check of the load
    // state, so by then the object must say that it can play.
    ticksPlayed_ = waits || rate == 0 ? 0 : ticksPlayed_ + 1;
    const bool isToldToPlay = states_->readyState() >= MovieStates::canPlay;
    EXPECT_FALSE(waits && isToldToPlay);
    EXPECT_TRUE(ticksPlayed_ <= ticksBetweenChecks || isToldToPlay) << "at tick " << ticks_;
    // Starts with a value that is not 100, so a call that sets nothing is not taken for a full
    // percentage.
    std::int32_t percent = -1;
    KMGetMovieProperty(movie_, 'moov', '%pth', sizeof percent, &percent, nullptr);
    EXPECT_EQ(percent == 100, state >= loadStatePlaythroughOK) << percent << " percent, state " << state;
    // Once playing through was promised, the film may neither wait nor fall back to a lower state.
    // The highest state is remembered, so each later look at a lower one counts again.
    if (waits && promised_ >= loadStatePlaythroughOK) ++brokenPromises;
    if (state < promised_ && promised_ >= loadStatePlaythroughOK) ++brokenPromises;
    promised_ = std::max(promised_, state);
    return rate != 0;
  }

  std::vector<int> seen;
  std::vector<std::int32_t> heard;
  int brokenPromises = 0;

 private:
  const Movie movie_;
  OwnedInstance controller_{OpenDefaultComponent('play', 0)};
  std::shared_ptr<KMOMovieObject> object_;
  std::unique_ptr<MovieStates> states_;
  GWorldPtr world_ = nullptr;
  std::int32_t promised_ = 0;
  int ticks_ = 0, ticksPlayed_ = 0;
};

}  // namespace

TEST(GrowingFilms, ArePlayedWholeAndPromiseNothingThatDoesNotHold) {
  EnterMovies();
  std::vector<int> all;
  for (int i = 1; i <= pictures; ++i) all.push_back(i);
  for (const char* kind : {"plain", "in fragments", "recorded"}) {
    const bool isRecorded = std::string_view(kind) == "recorded";
    const std::string film = makeFilm(std::string_view(kind) != "plain");
    for (const double speed : {0.5, 1.0, 2.0}) {
      SCOPED_TRACE(std::string(kind) + ", speed " + std::to_string(speed));
      StoppedClock clock;
      const std::size_t start = film.find("mdat") + 100;
      std::vector<std::size_t> sizes;
      // A tick brings size * speed / 200. At speed 1 the film takes 200 ticks, its own ten
      // seconds, and at 0.5 twice as long.
      const double perTick =
          static_cast<double>(film.size()) * speed * picturesInSecond / pictures / ticksInSecond;
      for (double size = static_cast<double>(start); size < static_cast<double>(film.size()); size += perTick)
        sizes.push_back(static_cast<std::size_t>(size));
      std::unique_ptr<Source> source;
      if (isRecorded) {
        source = std::make_unique<FromRecorder>(film, sizes);
      } else {
        source = std::make_unique<FromServer>(film, sizes);
      }
      const Movie movie = source->open();
      ASSERT_NE(movie, nullptr);
      Viewer viewer(movie);
      std::size_t next = 0;
      bool isPlaying = true;
      int ticksBehind = ticksInSecond;
      // Looks on for twenty ticks after the film stops, to catch what changes late. The bound of
      // 2000 ticks, a hundred seconds, ends a film that never stops.
      for (int tick = 0; ticksBehind > 0 && tick < 100 * ticksInSecond; ++tick) {
        if (next < sizes.size()) {
          source->bring(sizes[next++]);
        } else if (next++ == sizes.size()) {
          if (isRecorded) source->bring(film.size());
          source->end();
        }
        clock.advance(1.0 / ticksInSecond);
        isPlaying = viewer.look();
        if (!isPlaying) --ticksBehind;
      }
      EXPECT_FALSE(isPlaying) << "it does not end";
      EXPECT_EQ(viewer.seen, all);
      EXPECT_EQ(viewer.brokenPromises, 0);
      // Looks for a state that is not above the one before it, so a repeated state fails as well
      // as a falling one.
      EXPECT_TRUE(std::ranges::adjacent_find(viewer.heard, std::greater_equal<>()) == viewer.heard.end())
          << "each step once: " << testing::PrintToString(viewer.heard);
      EXPECT_EQ(viewer.heard.empty() ? 0 : viewer.heard.back(), loadStateComplete);
      const FSSpec copy = specOf("copy.mov");
      const Movie saved =
          FlattenMovieData(movie, flattenAddMovieToDataFork, &copy, 'KNPL', 0, createMovieFileDeleteCurFile);
      ASSERT_NE(saved, nullptr) << GetMoviesError();
      EXPECT_EQ(GetMovieDuration(saved), 600 * pictures / picturesInSecond);
      DisposeMovie(saved);
      if (!isRecorded) continue;
      const OwnedHandle file = refOf("record.mov");
      ComponentInstance storage = nullptr;
      SetMovieSelection(movie, 100, 100);
      ASSERT_EQ(OpenMovieStorage(file, 'alis', dataRefCanRead | dataRefCanWrite, &storage), noErr);
      EXPECT_EQ(UpdateMovieInStorage(movie, storage), noErr);
      EXPECT_EQ(CloseMovieStorage(storage), noErr);
      const MovieIn again("record.mov");
      EXPECT_EQ(GetMovieDuration(again.movie), 600 * pictures / picturesInSecond);
    }
  }
  ExitMovies();
}

// The next part would go over what is saved, and the film without an end would be lost.
TEST(GrowingFilms, ThatTheProgramItselfDownloadsAreSavedWhenAllHasCome) {
  EnterMovies();
  const std::string film = makeFilm(false);
  std::ofstream download(pathOf("film.mov"), std::ios::binary);
  download << film.substr(0, film.size() / 2) << std::flush;
  // The storage is closed also when saving fails, and the error of the saving is what the caller
  // gets.
  const auto save = [](Movie movie) {
    ComponentInstance storage = nullptr;
    EXPECT_EQ(OpenMovieStorage(refOf("film.mov"), 'alis', dataRefCanRead | dataRefCanWrite, &storage), noErr);
    const OSErr error = UpdateMovieInStorage(movie, storage);
    EXPECT_EQ(CloseMovieStorage(storage), noErr);
    return error;
  };
  {
    const MovieIn opened("film.mov");
    const std::string title(5000, 't');
    SetUserDataItem(GetMovieUserData(opened.movie), title.data(), 5000, 'name', 1);
    EXPECT_EQ(save(opened.movie), permErr);
    download << film.substr(film.size() / 2) << std::flush;
    // The refused save must not have written anything: both halves together are byte for byte the
    // film.
    EXPECT_EQ(read("film.mov"), film);
    download.close();
    EXPECT_EQ(save(opened.movie), noErr);
  }
  const MovieIn again("film.mov");
  EXPECT_EQ(GetMovieDuration(again.movie), 600 * pictures / picturesInSecond);
  EXPECT_EQ(GetMovieStatus(again.movie, nullptr), noErr);
  ExitMovies();
}
