// The example program with a movie in a window, as somebody uses it.
#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/events.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/views.h"
#include "tests/movie/video.h"
#include "tests/support/host_folder.h"

// Runs the movie window program inside the test process, through its entry function, on a small
// film that the tests make first. That call returns only when the program has ended, so the tests
// act as its user from event loop timers that they install beforehand. What the timers find goes
// into static variables and is compared after the return.
int runMovieWindow(int count, char** arguments);

namespace {

// A second of red and one of green, 100 by 40 pixels.
std::string makeFilm() {
  const std::string path = (scratchFolder() / "film.mov").string();
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack track(movie, 'vide', {0, 0, 40, 100});
  for (const RGBColor& color : {red, green})
    track.add(std::vector<RGBColor>(100, color), GetMovieTimeScale(movie));
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  // The flattened copy comes back as a movie of its own and is disposed of at once, because only
  // the file is needed.
  DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, 0));
  DisposeMovie(movie);
  ExitMovies();
  return path;
}

}  // namespace

TEST(MovieWindow, PlaysUntilItIsClosed) {
  const std::string path = makeFilm();
  const StoppedClock clock;
  // The timers take plain functions, so their lambdas cannot capture anything and reach these only
  // because they are static.
  static std::string seen;
  static InputScript user;
  const auto look = [](EventLoopTimerRef, void*) {
    const WindowRef window = FrontWindow();
    seen += screen(GetWindowPort(window), 1, 1);
    // Each look adds a letter and a line end. The second one, at 0.3 + 1.5 seconds, makes four
    // characters and goes on to close the window.
    if (seen.size() < 4) return;
    Rect box{};
    GetWindowBounds(window, closeBoxRegion, &box);
    const Point inBox{static_cast<std::int16_t>(box.top + 2), static_cast<std::int16_t>(box.left + 2)};
    user.moveMouse(inBox).pressButton().at(0.1).releaseButton();
  };
  EventLoopTimerRef timer = nullptr;
  InstallEventLoopTimer(GetMainEventLoop(), 0.3, 1.5, look, nullptr, &timer);
  std::string name = "movie_window", file = path;
  char* arguments[] = {name.data(), file.data(), nullptr};
  EXPECT_EQ(runMovieWindow(2, arguments), 0);
  RemoveEventLoopTimer(timer);
  EXPECT_EQ(seen, "r\ng\n");
  // Appending may move the characters elsewhere, so the pointer to them is taken again below.
  file += "missing";
  arguments[1] = file.data();
  EXPECT_EQ(runMovieWindow(2, arguments), 1);
}

TEST(MovieWindow, HasTheFilmsNameAndKeepsItsProportions) {
  const StoppedClock clock;
  const InputScript user;  // without anybody there is no window
  static std::string title, row;
  row.clear();
  const auto change = [](EventLoopTimerRef, void*) {
    const WindowRef window = FrontWindow();
    Str255 text;
    GetWTitle(window, text);
    title.assign(reinterpret_cast<const char*>(text + 1), text[0]);
    SizeWindow(window, 400, 96, true);  // twice as high as the film, four times as wide
    AdvanceKeyboardFocus(window);       // as a click on the film does
    const auto look = [](EventLoopTimerRef, void*) {
      const auto colorAt = [](std::int16_t h, std::int16_t v = 0) {
        RGBColor color;
        GetPixel(*GetPortPixMap(GetWindowPort(FrontWindow())), h, v, &color);
        return color;
      };
      // Above a bar of 16 pixels the film has 80, which makes it 80 * 100 / 40 = 200 wide and puts
      // it from 100 to 300 in the middle of 400. The columns lie on both sides of these edges.
      for (const std::int16_t h : {50, 98, 100, 299, 301, 350})
        row += colorAt(h) == colorAt(0) ? '-' : colorAt(h) == red ? 'r' : '?';
      for (const std::int16_t h : {4, 396}) row += colorAt(h, 93) == colorAt(0) ? '-' : 'b';
      QuitApplicationEventLoop();
    };
    InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0, look, nullptr, nullptr);
  };
  InstallEventLoopTimer(GetMainEventLoop(), 0.3, 0, change, nullptr, nullptr);
  std::string name = "movie_window", file = makeFilm();
  char* arguments[] = {name.data(), file.data(), nullptr};
  EXPECT_EQ(runMovieWindow(2, arguments), 0);
  EXPECT_EQ(title, "film.mov");
  EXPECT_EQ(row, "--rr--bb") << "the controller's bar is as wide as the window";
}
