// What the user sees of a long operation.
#include <gtest/gtest.h>

#include "editing/progress.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/windows.h"
#include "kinemo/kinemo.h"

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

  InputScript user;
  InitProgressProc_priv(movie, progressFlatten, 100);
  EXPECT_EQ(work(), noErr);
  const WindowRef window = FrontWindow();
  ASSERT_NE(window, before);
  EXPECT_EQ(work(), noErr);
  EXPECT_EQ(FrontWindow(), window);
  user.moveMouse({216, 466}).pressButton().releaseButton();
  EXPECT_EQ(work(), stoppedByProgress);
  CloseProgressProc_priv(movie);
  EXPECT_EQ(FrontWindow(), before);

  InitProgressProc_priv(movie, progressCopy, 100);
  user.type(keyEscape, '\x1B');
  EXPECT_EQ(work(), stoppedByProgress);
  CloseProgressProc_priv(movie);
  DisposeMovie(movie);
  ExitMovies();
}
