// Nothing ends a program because memory is short, is left behind, or fails for ever: each request for memory
// is refused once.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "host/aliases.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"
#include "tests/support/slowness.h"

namespace {

// Sizes are 16.16 fixed, so the track is 40 by 30. No result is checked here: with a request
// refused, the later calls must cope with whatever the earlier ones answered.
Movie makeMovie() {
  Movie movie = NewMovie(newMovieActive);
  Track track = NewMovieTrack(movie, 40 << 16, 30 << 16, 0);
  NewTrackMedia(track, 'vide', 600, nullptr, 0);
  return movie;
}

// Answers whether all went well.
struct Operation {
  const char* name;
  // The answer counts where no request is refused; under a failure it is ignored, as such a run
  // may well fall short.
  bool (*run)();
};
const Operation operations[] = {
    {"a movie that is made",
     [] {
       Movie movie = makeMovie();
       const bool isWhole = GetMovieTrackCount(movie) == 1 && GetTrackMedia(GetMovieIndTrack(movie, 1));
       DisposeMovie(movie);
       return isWhole;
     }},
    {"a movie that is drawn",
     [] {
       Movie movie = makeMovie();
       UpdateMovie(movie);
       MoviesTask(movie, 0);
       const PicHandle poster = GetMoviePosterPict(movie);
       KillPicture(poster);
       DisposeMovie(movie);
       return poster != nullptr;
     }},
    {"a movie that is stored and opened",
     [] {
       Movie movie = makeMovie(), opened = nullptr;
       // A second track that names the first as its alternate, so that a reference between tracks
       // is stored too.
       SetTrackAlternate(NewMovieTrack(movie, 0, 0, 0), GetMovieIndTrack(movie, 1));
       Handle stored = NewHandle(0);
       PutMovieIntoHandle(movie, stored);
       const OSErr error = NewMovieFromHandle(&opened, stored, newMovieActive, nullptr);
       DisposeHandle(stored);
       DisposeMovie(opened);
       DisposeMovie(movie);
       return error == noErr;
     }},
    {"a movie that is edited",
     [] {
       Movie movie = makeMovie();
       MovieEditState before = NewMovieEditState(movie);
       InsertEmptyMovieSegment(movie, 0, 600);
       const bool isWhole = UseMovieEditState(movie, before) == noErr;
       DisposeMovie(movie);  // which takes the tracks back from its states
       DisposeMovieEditState(before);
       return isWhole;
     }},
    {"a movie with a controller",
     [] {
       Movie movie = makeMovie();
       const Rect place{0, 0, 30, 40};
       ComponentInstance controller = NewMovieController(movie, &place, 0);
       bool isLooping = true;
       if (controller) MCDoAction(controller, controllerSetLooping, isLooping);
       DisposeMovieController(controller);
       DisposeMovie(movie);
       return controller != nullptr;
     }},
    {"an object",
     [] {
       Movie movie = makeMovie();
       KMObjectToken token{};
       const OSErr error = KMGetMovieObjectToken(&token, movie);
       DisposeMovie(movie);
       return error == noErr;
     }},
};

}  // namespace

TEST(ShortMemory, EndsNoProgramAndLeavesNothingBehind) {
  ASSERT_EQ(EnterMovies(), noErr);
  for (const Operation& operation : operations) {
    SCOPED_TRACE(operation.name);
    EXPECT_TRUE(operation.run());
    std::ptrdiff_t handles = HandlesInUse();
    operation.run();
    // How many handles a second, undisturbed run leaves. What the first run makes once and keeps
    // is not counted, and a run with a refused request may leave no more than this.
    const std::ptrdiff_t usual = HandlesInUse() - handles;
    constexpr int most = 20000;
    int n = 1;
    for (bool happened = true; happened && n < most; ++n) {
      // Made anew in each round, so that round n refuses request n. The loop ends with the first n
      // that a run does not reach.
      const MemoryFailure failure(n);
      handles = HandlesInUse();
      operation.run();
      happened = failure.happened();
      EXPECT_LE(HandlesInUse() - handles, usual) << "request " << n;
    }
    EXPECT_LT(n, most);
    // If nothing was refused in round 1, n would stop at 2; at 3 or more, one request at least was
    // refused.
    EXPECT_GT(n, 2);
  }
}

// What the library makes only once is made by a later call then.
TEST(ShortMemory, MayComeWithTheFirstCall) {
  enum { finished, refused, failed };
  const ComponentDescription any{};
  CountComponents(&any);                     // plug-ins are the host's
  GetMainDevice();                           // and so are screens
  constexpr int step = 7 * slownessOfTests;  // each request would take too long
  int first = 0;
  for (const Operation& operation : operations) {
    int result = refused;
    // Each operation begins one request later than the one before it: with a step of 7, the first
    // tries 1, 8, 15 and the second 2, 9, 16, so together they reach more of the requests.
    for (int n = ++first; result == refused; n += step) {
      const pid_t child = fork();
      if (child == 0) {
        bool happened;
        {
          const MemoryFailure failure(n);
          if (EnterMovies() == noErr) operation.run();
          // Asked within the block, whose end lifts the failure before everything is tried once
          // more.
          happened = failure.happened();
        }
        const bool isWhole = EnterMovies() == noErr && operation.run();
        _exit(!isWhole ? failed : happened ? refused : finished);
      }
      int status = 0;
      ASSERT_EQ(waitpid(child, &status, 0), child);
      // A child that a signal ended has no exit code; -1 matches none of the results and ends the
      // loop.
      result = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
      EXPECT_TRUE(result == refused || result == finished)
          << operation.name << ", request " << n << ": " << status;
      if (n > 4000) break;
    }
  }
}
