// Nothing ends a program because memory is short, or is left behind: each request for it is refused once.
#include <gtest/gtest.h>

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"

namespace {

Movie makeMovie() {
  Movie movie = NewMovie(newMovieActive);
  Track track = NewMovieTrack(movie, 40 << 16, 30 << 16, 0);
  NewTrackMedia(track, 'vide', 600, nullptr, 0);
  return movie;
}

struct Operation {
  const char* name;
  void (*run)();
};
const Operation operations[] = {
    {"a movie that is made", [] { DisposeMovie(makeMovie()); }},
    {"a movie that is drawn",
     [] {
       Movie movie = makeMovie();
       UpdateMovie(movie);
       MoviesTask(movie, 0);
       KillPicture(GetMoviePosterPict(movie));
       DisposeMovie(movie);
     }},
    {"a movie that is stored and opened",
     [] {
       Movie movie = makeMovie(), opened = nullptr;
       Handle stored = NewHandle(0);
       PutMovieIntoHandle(movie, stored);
       NewMovieFromHandle(&opened, stored, newMovieActive, nullptr);
       DisposeHandle(stored);
       DisposeMovie(opened);
       DisposeMovie(movie);
     }},
    {"a movie that is edited",
     [] {
       Movie movie = makeMovie();
       MovieEditState before = NewMovieEditState(movie);
       InsertEmptyMovieSegment(movie, 0, 600);
       UseMovieEditState(movie, before);
       DisposeMovie(movie);  // which takes the tracks back from its states
       DisposeMovieEditState(before);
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
     }},
    {"an object",
     [] {
       Movie movie = makeMovie();
       KMObjectToken token{};
       KMGetMovieObjectToken(&token, movie);
       DisposeMovie(movie);
     }},
};

}  // namespace

TEST(ShortMemory, EndsNoProgramAndLeavesNothingBehind) {
  ASSERT_EQ(EnterMovies(), noErr);
  for (const Operation& operation : operations) {
    SCOPED_TRACE(operation.name);
    operation.run();
    std::ptrdiff_t handles = HandlesInUse();
    operation.run();
    const std::ptrdiff_t usual = HandlesInUse() - handles;
    constexpr int most = 20000;
    int n = 1;
    for (bool happened = true; happened && n < most; ++n) {
      const MemoryFailure failure(n);
      handles = HandlesInUse();
      operation.run();
      happened = failure.happened();
      EXPECT_LE(HandlesInUse() - handles, usual) << "request " << n;
    }
    EXPECT_LT(n, most);
    EXPECT_GT(n, 2);
  }
}
