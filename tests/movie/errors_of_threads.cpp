// What goes wrong on one thread is no matter of another one, whether or not they have movies of their own.
#include <functional>
#include <thread>

#include "tests/movie/video.h"
#include "tests/support/around_component.h"
#include "tests/support/sound_movie.h"

namespace {

// Calls that fail, on a film of whatever thread.
struct Mistake {
  const char* name;
  OSErr error;
  void (*make)(Movie film);
};
constexpr Mistake mistakes[] = {
    {"no such track", noTrackAtIndex, [](Movie film) { GetMovieIndTrack(film, 9); }},
    {"no track at all", invalidTrack, [](Movie) { SetTrackEnabled(nullptr, true); }},
    {"no film in there", badMovieAtom,
     [](Movie) {
       Movie none = nullptr;
       const OwnedHandle wrong(NewHandleClear(64));
       NewMovieFromHandle(&none, wrong, newMovieActive, nullptr);
     }},
    {"no place to export to", paramErr,
     [](Movie film) { ConvertMovieToDataRef(film, nullptr, nullptr, 'hndl', 'MooV', 0, 0, nullptr); }},
};

// Calls that succeed, each with a film that it has opened. They answer the film that comes of it.
struct Work {
  const char* name;
  int tracks;
  Movie (*finish)(Movie film);
};
constexpr Work works[] = {
    {"opening", 2, [](Movie film) { return film; }},
    {"a new film", 0, [](Movie) { return NewMovie(newMovieActive); }},
    {"copying", 2, CopyMovieSelection},
    {"cutting", 2, CutMovieSelection},
    {"saving", 2,
     [](Movie film) {
       const OwnedHandle saved(NewHandle(0));
       OwnedHandle place;
       const Handle data = saved;
       PtrToHand(&data, place.out(), sizeof data);
       return FlattenMovieDataToDataRef(film, flattenAddMovieToDataFork, place, 'hndl', 'TVOD', 0, 0);
     }},
};

void expectSuccess(const Work& work, Handle stored) {
  Movie film = nullptr;
  EXPECT_EQ(NewMovieFromHandle(&film, stored, newMovieActive, nullptr), noErr) << work.name;
  EXPECT_EQ(GetMoviesError(), noErr) << work.name;
  SetMovieSelection(film, 0, 300);
  const Movie result = work.finish(film);
  EXPECT_EQ(GetMoviesError(), noErr) << work.name;
  EXPECT_EQ(result ? GetMovieTrackCount(result) : -1, work.tracks) << work.name;
  if (result != film) DisposeMovie(result);
  DisposeMovie(film);
}

void onAnotherThread(bool hasOwnMovies, const std::function<void()>& act) {
  std::thread([&] {
    if (hasOwnMovies) EnterMoviesOnThread(1);
    act();
    if (hasOwnMovies) ExitMoviesOnThread();
  }).join();
}

// What another thread does while this one is in the middle of a call, at some of the moments when it asks a plug-in.
constinit thread_local const std::function<void()>* meanwhile = nullptr;
void others() {
  static constinit thread_local int calls = 0;
  if (meanwhile && ++calls % 7 == 0) (*meanwhile)();
}

}  // namespace

TEST(ErrorsOfThreads, NoAnswerDependsOnAnotherThread) {
  ASSERT_EQ(EnterMovies(), noErr);
  const AroundComponent<'mhlr'> media('vide', others);
  const AroundComponent<'clok'> clocks('micr', others);
  const Movie film = NewMovie(newMovieActive);
  const MemoryTrack pictures(film, 'vide', {0, 0, 20, 40});
  pictures.add({blue}, 600);
  addSoundTrack(film, 8000, 1, 8000, tone(440, 8000));
  const OwnedHandle stored(NewHandle(0));
  ASSERT_EQ(PutMovieIntoHandle(film, stored), noErr);

  for (const bool hasOwnMovies : {false, true}) {
    for (const Mistake& mistake : mistakes) {
      SCOPED_TRACE(testing::Message() << mistake.name << (hasOwnMovies ? ", with movies of its own" : ""));
      const std::function<void()> failElsewhere = [&] {
        onAnotherThread(hasOwnMovies, [&] { mistake.make(film); });
      };
      for (const Work& work : works) {
        meanwhile = &failElsewhere;
        expectSuccess(work, stored);
        meanwhile = nullptr;

        mistake.make(film);
        onAnotherThread(hasOwnMovies, [&] { expectSuccess(work, stored); });
        EXPECT_EQ(GetMoviesError(), mistake.error) << "after " << work.name;
      }
    }
  }
  DisposeMovie(film);
  ExitMovies();
}
