// Two programs of this library and one by others copy and paste on one display.
#include "kinemo/clipboard.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "host/grevel.h"
#include "host/scrap.h"
#include "host/text_edit.h"
#include "tests/editing/files.h"
#include "tests/movie/video.h"
#include "tests/support/saving.h"
#include "tests/support/virtual_display.h"

namespace {

using namespace std::string_literals;

constexpr TimeValue frameTime = 100;

// A letter for each frame.
std::string playsOf(Movie movie) {
  const Rect box{0, 0, 1, 1};
  GWorldPtr world = nullptr;
  if (NewGWorld(&world, 32, &box, nullptr, nullptr, 0) != noErr) return "no world";
  LockPixels(GetPortPixMap(world));
  SetMovieGWorld(movie, world, nullptr);
  std::string all;
  for (TimeValue time = 0; time < GetMovieDuration(movie); time += frameTime) {
    SetMovieTimeValue(movie, time);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    const std::string color(GetPixBaseAddr(GetPortPixMap(world)) + 1, 3);
    all += color == "\xFF\0\0"s ? 'r' : color == "\0\xFF\0"s ? 'g' : color == "\0\0\xFF"s ? 'b' : '?';
  }
  SetMovieGWorld(movie, nullptr, nullptr);
  DisposeGWorld(world);
  return all;
}

// What this program would paste.
std::string onClipboard() {
  if (const Movie movie = NewMovieFromScrap(newMovieActive)) {
    const std::string plays = "film " + playsOf(movie);
    DisposeMovie(movie);
    return plays;
  }
  const OwnedHandle text(QRMemNewHandle(0));
  if (GetScrapFlavorData('TEXT', text) != noErr) return "nothing";
  return "text " + std::string(*Handle{text}, static_cast<std::size_t>(QRMemGetHandleSize(text)));
}

// Another program, which tells what it would paste whenever it is asked.
class OtherProgram {
 public:
  OtherProgram() : process_((makePipes(), [this] { return answer(); })) {
    close(questions_[0]);
    close(answers_[1]);
  }
  ~OtherProgram() {
    close(questions_[1]);
    process_.end();
    close(answers_[0]);
  }

  std::string onClipboard() const {
    EXPECT_EQ(write(questions_[1], "?", 1), 1);
    std::string all;
    for (char each; ::read(answers_[0], &each, 1) == 1 && each != '\0';) all += each;
    return all;
  }

 private:
  void makePipes() {
    if (pipe(questions_) != 0 || pipe(answers_) != 0) std::abort();
  }
  std::string answer() const {
    close(questions_[1]);
    EnterMovies();
    for (char question; ::read(questions_[0], &question, 1) == 1;) {
      const std::string found = ::onClipboard();
      if (write(answers_[1], found.c_str(), found.size() + 1) < 0) break;
    }
    ExitMovies();
    return {};
  }

  int questions_[2], answers_[2];
  OtherProcess process_;
};

// A busy display may tell of a text late, and then a program has for a moment what was there before.
template <typename Find>
testing::AssertionResult finds(const std::string& expected, Find find) {
  std::string found;
  if (becomes([&] { return (found = find()) == expected; })) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "found: " << found;
}

void makeFilm(const char* name, const std::vector<RGBColor>& frames) {
  const Movie movie = NewMovie(newMovieActive);
  {
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
    for (const RGBColor& color : frames) track.add(std::vector{color}, frameTime);
    const FSSpec file = specOf(name);
    DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, 0));
  }
  DisposeMovie(movie);
}

}  // namespace

TEST(DesktopClipboard, IsSharedByPrograms) {
  const VirtualDisplay display("640x480", false);
  if (!display.isThere() || outputOf("command -v xclip").empty()) GTEST_SKIP();
  const std::string folder = scratchFolder() / "running";
  mkdir(folder.c_str(), 0700);
  setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
  const OtherProgram other;
  EnterMovies();

  makeFilm("film.mov", {red, green, blue});
  {
    const MovieIn film("film.mov");
    PutMovieOnScrap(film.movie, 0);
    EXPECT_EQ(GetMoviesError(), noErr);
  }
  const auto inOther = [&] { return other.onClipboard(); };
  const auto inForeign = [] { return outputOf("xclip -selection clipboard -o"); };
  EXPECT_TRUE(finds("film rgb", inOther));

  // It returns before the display has heard of it, which may still be busy with the film.
  EXPECT_TRUE(finds("Gr\303\274n\nBlau", [&] {
    outputOf("printf 'Gr\303\274n\\nBlau' | xclip -selection clipboard >/dev/null");
    return inForeign();
  }));
  EXPECT_TRUE(finds("text Gr\374n\rBlau", inOther));
  EXPECT_TRUE(finds("text Gr\374n\rBlau", onClipboard));

  const Rect box{0, 0, 20, 200};
  const TEHandle field = TENew(&box, &box);
  TESetText("caf\351\rbar", 8, field);
  TESetSelect(0, 8, field);
  TECopy(field);
  TESetSelect(8, 8, field);
  TECopy(field);  // nothing, and the clipboard stays
  TECut(field);
  TEDispose(field);
  EXPECT_TRUE(finds("caf\303\251\nbar", inForeign));
  EXPECT_TRUE(finds("text caf\351\rbar", inOther));

  // Its data is an address, which leads nowhere in another program.
  const Movie inMemory = NewMovie(newMovieActive);
  {
    const MemoryTrack track(inMemory, 'vide', {0, 0, 1, 1});
    track.add(std::vector{blue}, frameTime);
    PutMovieOnScrap(inMemory, 0);
    EXPECT_EQ(onClipboard(), "film b");
    EXPECT_TRUE(finds("nothing", inOther));
  }
  DisposeMovie(inMemory);
  ExitMovies();
}

// Whoever looks at the clipboard takes nothing away from a program that is too busy to answer.
TEST(DesktopClipboard, StaysWithABusyProgram) {
  const VirtualDisplay display("640x480", false);
  if (!display.isThere() || outputOf("command -v xclip").empty()) GTEST_SKIP();
  const std::string copy = "printf Blau | xclip -quiet -selection clipboard >/dev/null 2>&1 & echo $!";
  const pid_t program = std::atoi(outputOf(copy).c_str());
  ASSERT_GT(program, 0);
  EXPECT_TRUE(finds("text Blau", onClipboard));
  kill(program, SIGSTOP);
  onClipboard();
  kill(program, SIGCONT);
  EXPECT_TRUE(finds("Blau", [] { return outputOf("xclip -selection clipboard -o"); }));
}
