// Films from servers that stand still: no call holds the program that need not wait for the data.
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <thread>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"
#include "tests/support/server.h"
#include "tests/support/sound_movie.h"

namespace {

constexpr OSErr stillArriving = -2149;

// Lets the server go on when a call takes longer than a call may that does not wait.
class Patience {
 public:
  explicit Patience(Server& server)
      : thread_([this, &server] {
          std::unique_lock hold(lock_);
          if (!changed_.wait_for(hold, std::chrono::seconds(2), [this] { return isOver_; })) {
            hasEnded_ = true;
            server.goOn();
          }
        }) {}
  ~Patience() {
    if (thread_.joinable()) isKept();
  }
  // Whether the call came back in time.
  bool isKept() {
    {
      const std::lock_guard hold(lock_);
      isOver_ = true;
    }
    changed_.notify_all();
    thread_.join();
    return !hasEnded_;
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  bool isOver_ = false, hasEnded_ = false;
  std::thread thread_;
};

struct Film {
  std::string name, bytes;
  std::size_t description;  // how many bytes at the start describe it
};

class SlowServers : public testing::Test {
 protected:
  SlowServers() { EnterMovies(); }
  ~SlowServers() override { ExitMovies(); }

  OSErr open(const std::string& path, Movie* movie) const {
    const std::string url = server.url(path);
    OwnedHandle reference;
    EXPECT_EQ(PtrToHand(url.c_str(), reference.out(), static_cast<Size>(url.size()) + 1), noErr);
    return NewMovieFromDataRef(movie, newMovieActive | newMovieAsyncOK, nullptr, reference, 'url ');
  }

  static Film soundFilm() {
    const Movie made = NewMovie(0);
    addSoundTrack(made, 8000, 1, 80000, tone(440, 8000));
    const FSSpec file = specOf("sound.mov");
    const Movie flat = FlattenMovieData(
        made, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData, &file, 'TVOD', 0, 0);
    EXPECT_NE(flat, nullptr) << GetMoviesError();
    DisposeMovie(flat);
    DisposeMovie(made);
    const std::string bytes = read("sound.mov");
    return {"sound.mov", bytes, bytes.find("mdat")};
  }
  static Film foreignFilm(const char* name, const std::string& options, const char* data) {
    EXPECT_TRUE(ffmpeg("-f lavfi -i " + options + " " + name));
    const std::string bytes = read(name);
    return {name, bytes, bytes.find(data)};
  }

  Server server;
};

}  // namespace

TEST_F(SlowServers, OpeningWithoutWaitingNeverWaits) {
  std::vector<Film> films{soundFilm()};
  if (hasFFmpeg()) {
    films.push_back(
        foreignFilm("a.mp4", "testsrc=size=320x240 -t 3 -c:v mjpeg -movflags +faststart", "mdat"));
    films.push_back(foreignFilm("a.wav", "sine=duration=5", "data"));
  }
  int pauses = 0;
  for (const Film& film : films) {
    const struct {
      const char* where;
      std::vector<Step> steps;
      OSErr first;
    } cases[] = {
        {"before the head", {standStill(), sendHead()}, stillArriving},
        {"before the first byte", {standStill()}, stillArriving},
        {"in the description", {sendBytes(film.description / 2), standStill()}, stillArriving},
        {"far ahead", {sendBytes(film.description + 1000), standStill()}, noErr},
    };
    for (const auto& each : cases) {
      for (const std::int64_t length : {trueLength, noLength}) {
        const std::string what = film.name + " " + each.where + (length == noLength ? ", no length" : "");
        const std::string path = "/" + std::to_string(++pauses) + "/" + film.name;
        server.answer(path, {film.bytes, "application/octet-stream", 200, "", each.steps, length});
        const std::size_t asked = server.requests().size();
        Movie movie = nullptr;
        const auto openNow = [&] {
          Patience patience(server);
          const OSErr error = open(path, &movie);
          EXPECT_TRUE(patience.isKept()) << what;
          return error;
        };
        OSErr error = openNow();
        ASSERT_TRUE(server.hasPaused(pauses)) << what;
        // What was sent is there soon, though perhaps not yet.
        for (int i = 0; i < 1000 && error == stillArriving && each.first == noErr; ++i) error = openNow();
        EXPECT_EQ(error, each.first) << what;
        server.goOn();
        while (error == stillArriving && !HasFailure()) error = openNow();
        EXPECT_EQ(error, noErr) << what;
        EXPECT_EQ(server.requests().size() - asked, 1u) << what;
        if (movie) DisposeMovie(movie);
      }
    }
  }
}

TEST_F(SlowServers, AtomsWithoutEndAreNoFilm) {
  std::string atoms;
  while (atoms.size() < 65536)
    atoms += std::string(
        "\0\0\0\x8"
        "free",
        8);
  server.answer("/endless.mov", {atoms, "video/mp4", 200, "", {sendForever()}, noLength});
  Movie movie = nullptr;
  OSErr error = stillArriving;
  while (error == stillArriving) error = open("/endless.mov", &movie);
  EXPECT_EQ(error, noMovieFound);
}
