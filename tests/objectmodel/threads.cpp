// Threads that have movies of their own read them as objects of one tree.
#include <thread>

#include "kinemo/library.h"
#include "kinemo/object_navigation.h"
#include "kinemo/threads.h"
#include "kinemo/tracks.h"
#include "tests/objectmodel/movie_object.h"

TEST(ObjectThreads, EachReadsItsOwnMovies) {
  EnterMovies();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      ASSERT_EQ(EnterMoviesOnThread(0), noErr);
      for (int round = 0; round < 40; ++round) {
        const Movie movie = NewMovie(0);
        NewMovieTrack(movie, 0, 0, 0);
        KMObjectToken token{}, track{}, settings{};
        EXPECT_EQ(KMGetMovieObjectToken(&token, movie), noErr);
        int heard = 0;
        const auto hear = [](ComponentMessage, OSType, OSType, std::uint32_t, Word count) {
          ++*count.to<int*>();
          return std::int32_t{noErr};
        };
        KMMessageHandlerRef handler = nullptr, general = nullptr;
        const KMMessageHandlerSpec own{token, 'prop', 0, handlesBubbling};
        const KMMessageHandlerSpec ofAll{rootObject, 'noti', 0, handlesBubbling};
        EXPECT_EQ(KMInstallMessageHandler(&handler, &own, hear, &heard, 0), noErr);
        EXPECT_EQ(KMInstallMessageHandler(&general, &ofAll, hear, &heard, 0), noErr);
        OSType kind = 0;
        EXPECT_EQ(KMGetObjectProperty(token, 'objt', 'clas', 'code', &kind, sizeof kind, nullptr, nullptr, 0),
                  noErr);
        EXPECT_EQ(kind, OSType{'moov'});
        EXPECT_EQ(KMGetObjectChild(&track, token, 'trak', 0, 'indx', 1), noErr);
        EXPECT_EQ(KMGetObjectChild(&settings, rootObject, 'pref', 0, 'indx', 1), noErr);
        EXPECT_EQ(heard, 1);
        EXPECT_EQ(KMRemoveMessageHandler(general), noErr);
        DisposeMovie(movie);
      }
      ExitMoviesOnThread();
    });
  }
  for (std::thread& thread : threads) thread.join();
  ExitMovies();
}
