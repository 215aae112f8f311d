/*
 * Checks how failures are recorded: a current error for each thread, which reading clears, and a
 * sticky one that stays until it is cleared. The first failure is kept until it is read or a later
 * library call forgets it, and getAtomSize serves as such a call. A client's procedure can listen,
 * and a MoviesErrorScope separates the failures of a few steps from earlier ones.
 */
#include "foundation/movies_error.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "host/components.h"
#include "kinemo/atoms.h"
#include "kinemo/library.h"
#include "kinemo/threads.h"

namespace {
std::vector<OSErr> heard;
void hear(OSErr error, Word refCon) {
  EXPECT_EQ(refCon, Word(7));
  heard.push_back(error);
}
template <typename Function>
void onAnotherThread(Function function) {
  // Waits for the thread, so what it did is complete before the next line of the test.
  std::thread(function).join();
}
}  // namespace

TEST(MoviesError, TheFirstFailureOfACallStays) {
  EnterMovies();
  SetMoviesErrorProc(hear, 7);
  ZeroOutMoviesError();
  EXPECT_EQ(RSetMoviesError_priv(-50), -50);
  // The return value is the error that is kept, not the one passed in. The procedure still hears
  // -108, but not the 0 that follows.
  EXPECT_EQ(RSetMoviesError_priv(-108), -50);
  EXPECT_EQ(RSetMoviesError_priv(0), -50);
  EXPECT_EQ(heard, (std::vector<OSErr>{-50, -108}));
  EXPECT_EQ(GetMoviesError(), -50);
  EXPECT_EQ(GetMoviesError(), 0);
  EXPECT_EQ(GetMoviesStickyError(), -50);
  ClearMoviesStickyError();
  EXPECT_EQ(GetMoviesStickyError(), 0);

  // A later call forgets what an earlier one recorded.
  RSetInvalidMovie_priv();
  getAtomSize(nullptr, 0);
  EXPECT_EQ(GetMoviesError(), 0);
  ExitMovies();
  // After ExitMovies the answer is -2020, the code that leaving without having entered gives
  // below.
  EXPECT_EQ(GetMoviesStickyError(), -2020);
}

TEST(MoviesError, TheClientsProcedureMayCallTheLibrary) {
  EnterMovies();
  SetMoviesErrorProc(
      [](OSErr error, Word) {
        heard.push_back(error);
        getAtomSize(nullptr, 0);    // forgets the error
        RSetMoviesError_priv(-51);  // fails itself
      },
      0);
  // What the procedure does to the error is undone, and it is not called again for its own
  // failure.
  EXPECT_EQ(RSetMoviesError_priv(-50), -50);
  EXPECT_EQ(GetMoviesError(), -50);
  EXPECT_EQ(heard, std::vector<OSErr>{-50});
  ExitMovies();
}

TEST(MoviesError, AScopeTellsTheFailuresOfItsStepsOnly) {
  EnterMovies();
  RSetMoviesError_priv(-50);
  {
    const MoviesErrorScope steps;
    // The -50 from before is hidden inside the scope and comes back at its end, ahead of the -43.
    EXPECT_EQ(steps.error(), noErr);
    RSetMoviesError_priv(-43);
    EXPECT_EQ(steps.error(), -43);
  }
  EXPECT_EQ(GetMoviesError(), -50);

  ClearMoviesStickyError();
  {
    MoviesErrorScope steps;
    RSetMoviesError_priv(-43);
    // Also takes the failure out of the sticky error, but not one that another thread recorded
    // meanwhile.
    steps.forget();
    EXPECT_EQ(steps.error(), noErr);
  }
  EXPECT_EQ(GetMoviesStickyError(), noErr);
  {
    MoviesErrorScope steps;
    onAnotherThread([] { RSetMoviesError_priv(-45); });
    steps.forget();
  }
  EXPECT_EQ(GetMoviesStickyError(), -45) << "which another thread has recorded";
  {
    const MoviesErrorScope steps;
    RSetMoviesError_priv(-44);
  }
  // With no earlier error, the failure inside the scope is passed on at its end.
  EXPECT_EQ(GetMoviesError(), -44);
  ExitMovies();
}

TEST(MoviesError, EachThreadHasItsOwn) {
  RSetMoviesError_priv(-50);
  onAnotherThread([] {
    // A library call first, so that this thread is not one that merely asks and would be told the
    // -50.
    getAtomSize(nullptr, 0);
    EXPECT_EQ(GetMoviesError(), 0);
    RSetMoviesError_priv(-52);
    EXPECT_EQ(GetMoviesError(), -52);
  });
  EXPECT_EQ(GetMoviesError(), -50);

  // One that has called nothing yet, and only asks, is told what failed on the others, and nobody else then.
  RSetMoviesError_priv(-50);
  onAnotherThread([] {
    EXPECT_EQ(EnterMoviesOnThread(0), noErr);
    RSetMoviesError_priv(-53);
    // The first thread to ask takes the error over, so the second is told 0, and so is the main
    // thread afterwards.
    for (const OSErr told : {-50, 0}) onAnotherThread([=] { EXPECT_EQ(GetMoviesError(), told); });
    EXPECT_EQ(GetMoviesError(), -53) << "of a thread that has movies of its own";
  });
  EXPECT_EQ(GetMoviesError(), 0);
  RSetMoviesError_priv(-51);
  EXPECT_EQ(GetMoviesError(), -51);

  onAnotherThread([] {
    EXPECT_EQ(ExitMoviesOnThread(), -2020);
    // Entering counts: two entries need two exits, and a third gives -2020. The error lasts until
    // the last one. The first entry sets the thread mode, 0 after a flag of 1 and 1 after a flag
    // of 0.
    EXPECT_EQ(EnterMoviesOnThread(1), 0);
    EXPECT_EQ(QRGetComponentsThreadMode(), 0);
    EXPECT_EQ(EnterMoviesOnThread(0), 0);
    std::uint32_t info = 0;
    KMGetCurrentThreadInfo(kmThreadHasOwnMovies | kmThreadIsMain, &info);
    EXPECT_EQ(info, static_cast<std::uint32_t>(kmThreadHasOwnMovies));
    RSetMoviesError_priv(-51);
    EXPECT_EQ(ExitMoviesOnThread(), 0);
    EXPECT_EQ(RGetMoviesError_priv(), -51);
    EXPECT_EQ(ExitMoviesOnThread(), 0);
    EXPECT_EQ(RGetMoviesError_priv(), 0);
    EXPECT_EQ(ExitMoviesOnThread(), -2020);
    EXPECT_EQ(EnterMoviesOnThread(0), 0);
    EXPECT_EQ(QRGetComponentsThreadMode(), 1);
  });
  EXPECT_EQ(GetMoviesError(), 0);
}
