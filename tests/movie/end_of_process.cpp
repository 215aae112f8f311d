#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "kinemo/kinemo.h"

namespace {

// What a program has under way when its user ends it.
void work(std::atomic<int>* rounds) {
  EnterMoviesOnThread(0);
  for (;; ++*rounds) {
    Movie movie = NewMovie(newMovieActive);
    NewTrackMedia(NewMovieTrack(movie, 40 << 16, 30 << 16, 0), 'vide', 600, nullptr, 0);
    StartMovie(movie);
    MoviesTask(movie, 0);
    DisposeMovie(movie);
  }
}

[[noreturn]] void endWhileThreadsWork() {
  EnterMovies();
  static std::atomic<int> rounds[8];
  for (std::atomic<int>& each : rounds) std::thread(work, &each).detach();
  for (const std::atomic<int>& each : rounds) {
    while (each < 3) std::this_thread::yield();
  }
  std::exit(0);
}

}  // namespace

TEST(EndOfProcess, MayComeWhileThreadsWork) {
  for (int i = 0; i < 5; ++i) {
    const pid_t child = fork();
    if (child == 0) endWhileThreadsWork();
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_FALSE(WIFSIGNALED(status)) << WTERMSIG(status);
  }
}
