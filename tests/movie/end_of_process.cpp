/*
 * Ends a process by `std::exit` while eight detached threads make, play, store and dispose of
 * movies. This happens in a forked child, so a crash during the exit reaches the parent as a
 * signal, the one thing it checks in each of the five runs.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "tests/movie/video.h"
#include "tests/support/sound_movie.h"

namespace {

// What a program has under way when its user ends it.
void work(std::atomic<int>* rounds) {
  constexpr Rect place{0, 0, 10, 20};
  EnterMoviesOnThread(0);
  GWorldPtr world = nullptr;
  KMNewGWorld(&world, 32, &place, nullptr, nullptr, 0);
  SetGWorld(world, nullptr);
  for (;; ++*rounds) {
    Movie movie = NewMovie(newMovieActive);
    const MemoryTrack video(movie, 'vide', place);
    video.add({red, blue}, 300);
    addSoundTrack(movie, 8000, 1, 4000, tone(440, 8000));
    StartMovie(movie);
    for (int i = 0; i < 5; ++i) MoviesTask(movie, 0);
    const Handle stored = NewHandle(0);
    PutMovieIntoHandle(movie, stored);
    DisposeHandle(stored);
    DisposeMovie(movie);
  }
}

[[noreturn]] void endWhileThreadsWork() {
  EnterMovies();
  // Static, so that the counters stay in place for threads that still write to them during the
  // exit.
  static std::atomic<int> rounds[8];
  for (std::atomic<int>& each : rounds) std::thread(work, &each).detach();
  // After three rounds a thread has its first set-up behind it.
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
