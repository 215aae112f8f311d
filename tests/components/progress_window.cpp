// What the user sees of a long operation.
#include <gtest/gtest.h>

#include "editing/progress.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/windows.h"
#include "kinemo/kinemo.h"

// Reports progress by hand to the default procedure and watches the window it opens. An operation
// has to be opened with InitProgressProc_priv before its reports and closed afterwards, which
// takes the window away. The clock moves only by the two seconds put before each report, so the
// window's delay does not depend on the machine. A click on the button or Escape comes back as the
// result of the next report, and a second test checks the window's place and prompt.
TEST(ProgressWindow, ShowsHowFarItIsAndStops) {
  EnterMovies();
  StoppedClock clock;
  const Movie movie = NewMovie(0);
  SetMovieProgressProc(movie, defaultMovieProgress, nullptr);
  const auto work = [&] {
    clock.advance(2);
    return CallKMProgressProc(movie, 10);
  };
  ASSERT_EQ(InitProgressProc_priv(movie, progressFlatten, 100), noErr);
  const WindowRef before = FrontWindow();
  EXPECT_EQ(work(), noErr);
  EXPECT_EQ(FrontWindow(), before) << "nobody would see it";
  CloseProgressProc_priv(movie);

  // The same report showed no window in the first round, which had no input script; with one in
  // place it does.
  InputScript user;
  EXPECT_EQ(InitProgressProc_priv(movie, progressFlatten, 100), noErr);
  EXPECT_EQ(work(), noErr);
  const WindowRef window = FrontWindow();
  ASSERT_NE(window, before);
  EXPECT_EQ(work(), noErr);
  EXPECT_EQ(FrontWindow(), window);
  Rect place;
  GetWindowBounds(window, contentRegion, &place);
  // The bounds are in screen coordinates, as the mouse is, so the button's offset is added to the
  // window's corner.
  const Point stopButton{static_cast<std::int16_t>(place.top + 76),
                         static_cast<std::int16_t>(place.left + 346)};
  user.moveMouse(stopButton).pressButton().releaseButton();
  EXPECT_EQ(work(), stoppedByProgress);
  CloseProgressProc_priv(movie);
  EXPECT_EQ(FrontWindow(), before);

  EXPECT_EQ(InitProgressProc_priv(movie, progressCopy, 100), noErr);
  user.type(keyEscape, '\x1B');
  EXPECT_EQ(work(), stoppedByProgress);
  CloseProgressProc_priv(movie);
  DisposeMovie(movie);
  ExitMovies();
}

// Nobody looks for it on the other side of a large screen.
TEST(ProgressWindow, LiesOverTheFilmAndSaysWhatIsDone) {
  EnterMovies();
  StoppedClock clock;
  const InputScript user;
  const Rect corner{560, 700, 740, 1000};
  const WindowRef film = NewWindow(&corner);
  const Movie movie = NewMovie(0);
  SetMovieProgressProc(movie, defaultMovieProgress, nullptr);
  constexpr auto exporting = static_cast<ProgressOperation>(11);
  EXPECT_EQ(InitProgressProc_priv(movie, exporting, 100), noErr);
  clock.advance(2);
  CallKMProgressProc(movie, 10);
  const WindowRef window = FrontWindow();
  Rect place, common;
  GetWindowBounds(window, contentRegion, &place);
  EXPECT_TRUE(SectRect(&place, &corner, &common));
  ControlHandle text = nullptr;
  Str255 prompt;
  GetDialogItem(GetDialogFromWindow(window), 2, nullptr, &text, nullptr);
  GetDialogItemText(text, prompt);
  // A Str255 keeps its length in its first byte, so the text starts at prompt + 1.
  EXPECT_EQ(std::string(prompt + 1, prompt + 1 + prompt[0]), "Exporting the movie");
  CloseProgressProc_priv(movie);
  DisposeMovie(movie);
  DisposeWindow(film);
  ExitMovies();
}
