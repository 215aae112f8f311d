// Films whose port is gone, since the thread that opened them has ended.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "tests/movie/video.h"

TEST(ClosedPorts, AFilmOutlivesThem) {
  constexpr std::pair<const char*, void (*)(Movie movie)> uses[] = {
      {"a picture", [](Movie movie) { KillPicture(GetMoviePict(movie, 100)); }},
      {"a poster picture", [](Movie movie) { KillPicture(GetMoviePosterPict(movie)); }},
      {"a picture of a track",
       [](Movie movie) { KillPicture(GetTrackPict(GetMovieIndTrack(movie, 1), 100)); }},
      {"a preflight",
       [](Movie movie) {
         std::uint32_t flags = 0;
         PreflightMovie(movie, nullptr, 0, &flags);
       }},
      {"an update", [](Movie movie) { UpdateMovie(movie); }},
      {"its end", [](Movie) {}},
  };
  GetMainDevice();  // its pixels take long to make
  for (const auto& [name, use] : uses) {
    const pid_t child = fork();
    if (child == 0) {
      mallopt(M_PERTURB, 0x5A);  // what is gone is not taken for what was there
      EnterMovies();
      Movie movie = nullptr;
      std::thread([&] {
        EnterMoviesOnThread(0);
        movie = NewMovie(newMovieActive);
        (new MemoryTrack(movie, 'vide', {0, 0, 20, 40}))->add({red, blue}, 300);  // its data outlive it too
        MoviesTask(movie, 0);
      }).join();
      const OSErr error = AttachMovieToCurrentThread(movie);
      use(movie);
      MoviesTask(movie, 0);
      DisposeMovie(movie);
      _exit(error == noErr && !*movie ? 0 : 1);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0) << name;
  }
}
