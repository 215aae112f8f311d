// Movies in the lists of their threads, the timer that serves them, and movies that change threads.
#include "kinemo/movie_threads.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>
#include <thread>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/activation.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_regions.h"
#include "kinemo/movie_time.h"
#include "kinemo/threads.h"
#include "movie/valid.h"
#include "tests/movie/test_handler.h"
#include "tests/movie/video.h"
#include "tests/support/sound_movie.h"

namespace {

std::string modes;  // that the handler was told, one digit each
// The handler's answer to a mode it is told. The digit is recorded before this is returned, so a
// refused mode shows up in modes too.
OSErr modeError = noErr;
int tasks = 0;

OSErr initialise(Word, Media, Handle, OSType) { return noErr; }
OSErr getMovieComplete(Word, Word) { return noErr; }
// Any other property is answered with -2195 and leaves no digit, so modes holds nothing but what
// was set as 'thrd' and 'mode'.
OSErr setProperty(Word, OSType propertyClass, OSType property, std::uint32_t, const std::int32_t* value) {
  if (propertyClass != 'thrd' || property != 'mode') return -2195;
  modes += std::to_string(*value);
  return modeError;
}
OSErr task(Word, Word, Word, Word, Word) {
  ++tasks;
  return noErr;
}

// Empties the record while reading it, so a later call returns just the digits that came in
// between. Calling it without using the result drops what earlier steps left.
std::string takeModes() { return std::exchange(modes, {}); }

// Registers a handler for media of type 'test' and unregisters it at the end of the scope. Tests
// declare it before the movie, so that the movie, destroyed first, can still call it.
struct Handler {
  // With flags of 0 the component does not claim to be thread safe, and a movie with such media
  // refuses to be detached.
  explicit Handler(std::uint32_t flags = componentIsThreadSafe) {
    // Static, so the table outlives the constructor.
    static constexpr ComponentOperation operations[] = {
        {MediaHandlerInitSelector, receiveCall<initialise>},
        {MediaGetMovieCompleteSelector, receiveCall<getMovieComplete>},
        {KMSetComponentPropertySelector, receiveCall<setProperty>},
        {MediaMoviesTaskSelector, receiveCall<task>},
    };
    component = RegisterComponent({{'mhlr', 'test', 'test', flags, 0}, 1, "Handler", operations});
  }
  ~Handler() { UnregisterComponent(component); }
  Component component;
};

// The new thread gets a movie list of its own between EnterMoviesOnThread and ExitMoviesOnThread.
// The join comes before the return, so the function may capture locals by reference, and plain
// variables such as tasks need no lock. A failing ASSERT inside leaves just the function, not the
// test.
template <typename Function>
void onAnotherThread(Function function) {
  std::thread([function] {
    EnterMoviesOnThread(0);
    function();
    ExitMoviesOnThread();
  }).join();
}

// First whether the movie is attached to the calling thread, then whether it is attached to any.
// On its own thread that is {true, true}, seen from another one {false, true}, and once detached
// {false, false}.
std::pair<bool, bool> stateOf(Movie movie) {
  bool here = false, anywhere = false;
  EXPECT_EQ(GetMovieThreadAttachState(movie, &here, &anywhere), noErr);
  return {here, anywhere};
}
using State = std::pair<bool, bool>;

}  // namespace

TEST(MovieThreads, AMovieGoesToAnotherThread) {
  const Handler handler;
  TestMovie movie;
  movie.addMedia();
  // Adding the media may already have told the handler something; that must not mix with the
  // digits compared below.
  takeModes();
  testing::internal::CaptureStderr();
  // Attaching a movie that is already here is an error too, but a silent one, unlike the two calls
  // on the other thread below.
  EXPECT_EQ(AttachMovieToCurrentThread(movie), paramErr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");

  testing::internal::CaptureStderr();
  onAnotherThread([&] {
    EXPECT_EQ(stateOf(movie), State(false, true));
    EXPECT_EQ(AttachMovieToCurrentThread(movie), paramErr);
    EXPECT_EQ(DetachMovieFromCurrentThread(movie), paramErr);
  });
  const std::string complaints = testing::internal::GetCapturedStderr();
  EXPECT_NE(complaints.find("FAILURE: Already attached to thread"), complaints.npos);
  EXPECT_NE(complaints.find("FAILURE: Attached to another thread"), complaints.npos);

  EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
  // Detaching tells the handler two modes, 1 and then 2, and attaching tells it 3 and then 0. A
  // movie at home is thus left at 0 and a detached one at 2.
  EXPECT_EQ(takeModes(), "12");
  EXPECT_EQ(stateOf(movie), State(false, false));
  onAnotherThread([&] {
    EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
    EXPECT_EQ(takeModes(), "30");
    EXPECT_EQ(stateOf(movie), State(true, true));
    EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
  });
  takeModes();
  // The movie comes home before the end of the test, where its destructor runs on this thread.
  EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
  EXPECT_EQ(AttachMovieToCurrentThread(nullptr), invalidMovie);
  EXPECT_EQ(GetMovieThreadAttachState(movie, nullptr, nullptr), noErr);
}

// The controller says when both want a turn. Another one, or none, may come on the way.
TEST(MovieThreads, AMovieWithAControllerIsServedWhereItGoes) {
  ASSERT_EQ(EnterMovies(), noErr);
  const Rect place{0, 0, 60, 80};
  // The wait starts at -1, so a call that succeeds without storing anything does not pass for a
  // movie that is due.
  const auto isDue = [] {
    TimeValue wait = -1;
    return KMGetTimeUntilNextTask(&wait, 1000) == noErr && wait == 0;
  };
  // Runs through all four cases: the movie leaves with its controller, with two, with none, or
  // with just the one it got after it was detached.
  for (const bool losesIt : {false, true}) {
    for (const bool getsAnother : {false, true}) {
      SCOPED_TRACE(testing::Message() << "loses it: " << losesIt << ", gets another one: " << getsAnother);
      const Movie movie = NewMovie(newMovieActive);
      ComponentInstance controller = NewMovieController(movie, &place, 0), another = nullptr;
      ASSERT_NE(controller, nullptr);
      EXPECT_TRUE(isDue());
      EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
      if (getsAnother) another = NewMovieController(movie, &place, 0);
      // The exchange leaves a null pointer, which the loop on the other thread skips, so that no
      // controller is disposed of twice.
      if (losesIt) DisposeMovieController(std::exchange(controller, nullptr));
      // The movie asks for a turn while it belongs to no thread. The old thread must not report it
      // as due, and the request must still be there when the new thread attaches the movie.
      KMIdleManagerSetNextIdleTimeNow(GetMovieIdleManager(movie));
      EXPECT_FALSE(isDue());
      onAnotherThread([&] {
        EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
        EXPECT_TRUE(isDue());
        // The controllers go before the movie they were made for.
        for (const ComponentInstance each : {controller, another}) {
          if (each) DisposeMovieController(each);
        }
        DisposeMovie(movie);
      });
    }
  }
  ExitMovies();
}

TEST(MovieThreads, AMovieThatCannotGoStays) {
  TestMovie movie;
  {
    const Handler handler;
    movie.addMedia();
    takeModes();
    modeError = -50;
    EXPECT_EQ(DetachMovieFromCurrentThread(movie), paramErr);
    // The handler is told 1, refuses, and is told 0 again, so a failed detach ends in the mode of
    // an attached movie.
    EXPECT_EQ(takeModes(), "10");
    modeError = noSuchProperty;  // a handler that does not care
    EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
    modeError = noErr;
    takeModes();

    // Without memory for the new thread's list.
    onAnotherThread([&] {
      // The nth request for memory fails, with n growing until an attach gets through. If an
      // attach fails though no request was refused, the ASSERT ends the loop, which would
      // otherwise go on forever.
      for (int n = 1;; ++n) {
        MemoryFailure failure(n);
        if (AttachMovieToCurrentThread(movie) == noErr) break;
        ASSERT_TRUE(failure.happened());
        EXPECT_EQ(stateOf(movie), State(false, false));
        // A failed attach must take back what it told the handler: the last digit is 2 again, as
        // after a detach, and the next attempt starts from the same state.
        EXPECT_EQ(takeModes().back(), '2');
      }
      EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
    });
    // Back to this thread while the handler is still registered.
    EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
  }
  // A single media whose handler is not thread safe keeps the whole movie here, although its first
  // media went to another thread and back above.
  const Handler unsafe(0);
  movie.addMedia();
  EXPECT_EQ(DetachMovieFromCurrentThread(movie), componentNotThreadSafeErr);
  EXPECT_EQ(stateOf(movie), State(true, true));
}

// They would call each other on two threads.
TEST(MovieThreads, MoviesThatAreTiedToTheirThreadStay) {
  TestMovie movie, other;
  const TimeBase base = GetMovieTimeBase(movie);
  // A callback bound to its thread blocks the detach just by existing. It need not be due, and
  // once it is disposed of it no longer counts.
  const KMCallBack bound = NewCallBack(base, callBackAtTime | callBackStaysOnThread);
  EXPECT_EQ(DetachMovieFromCurrentThread(movie), componentNotThreadSafeErr);
  DisposeCallBack(bound);
  SetMovieMasterTimeBase(movie, GetMovieTimeBase(other), nullptr);
  // The tie holds both ends: neither the movie that follows nor the one whose time base it follows
  // may go.
  for (const Movie one : {Movie(movie), Movie(other)}) {
    EXPECT_EQ(DetachMovieFromCurrentThread(one), paramErr);
    EXPECT_EQ(stateOf(one), State(true, true));
  }
  // Without a master clock or time base of another movie, the movie is free to leave.
  SetMovieMasterClock(movie, nullptr, nullptr);
  EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
  EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
}

// In C++ an object that holds a film goes after the part of the library that its thread has left.
TEST(MovieThreads, AMovieThatBelongsToNoThreadGoesAtOnce) {
  EnterMovies();
  // A plain thread instead of onAnotherThread, because the movie has to outlive ExitMoviesOnThread
  // on the thread that made it.
  std::thread([] {
    EnterMoviesOnThread(0);
    const Movie movie = NewMovie(newMovieActive);
    addSoundTrack(movie, 8000, 1, 8000, tone(440, 8000));
    StartMovie(movie);
    ExitMoviesOnThread();
    // Leaving detaches the movie, though it is playing, instead of disposing of it, so the
    // reference is still good for DisposeMovie.
    EXPECT_EQ(stateOf(movie), State(false, false));
    DisposeMovie(movie);
    EXPECT_FALSE(isMovie(movie));
  }).join();
  ExitMovies();
}

TEST(MovieThreads, EachServesAllOfItsMoviesWhateverTheOthersHave) {
  const Handler handler;
  std::vector<std::unique_ptr<TestMovie>> movies;
  const auto newFilm = [] {
    auto movie = std::make_unique<TestMovie>(newMovieActive);
    movie->addMedia();
    return movie;
  };
  for (int i = 0; i < 3; ++i) movies.push_back(newFilm());
  for (int turn = 0; turn < 3; ++turn) {
    onAnotherThread([&] {
      const auto one = newFilm();
      MoviesTask(nullptr, 0);
    });
    // Reset after the other thread has served its own film, so that just the calls of this
    // thread's MoviesTask are counted: one for each of the three films here.
    tasks = 0;
    MoviesTask(nullptr, 0);
    EXPECT_EQ(tasks, 3) << turn;
  }
}

// A callback that runs at once may run on the clock's thread.
TEST(MovieThreads, WhatTheClocksThreadDisposesOfGoesWithItsMoviesNextTurn) {
  const Handler handler;
  EnterMovies();
  // These helpers are static because the functions in the table below become plain function
  // pointers, which cannot capture anything.
  static const auto newFilm = [] {
    const Movie movie = NewMovie(newMovieActive);
    NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0);
    return movie;
  };
  static const auto mediaOf = [](Movie movie) { return GetTrackMedia(GetMovieIndTrack(movie, 1)); };
  // Serves for all three kinds: the movie is no longer valid, or it has lost its track or its
  // media, and then no media is found. isMovie comes first, so that a reference that is gone is
  // not looked into.
  static const auto isWhole = [](Movie movie) { return isMovie(movie) && mediaOf(movie); };
  struct Thing {
    const char* name;
    void (*dispose)(Movie movie);
    const void* (*reference)(Movie movie);
  };
  const Thing things[] = {
      {"movie", DisposeMovie, [](Movie movie) -> const void* { return movie; }},
      {"track", [](Movie movie) { DisposeMovieTrack(GetMovieIndTrack(movie, 1)); },
       [](Movie movie) -> const void* { return GetMovieIndTrack(movie, 1); }},
      {"media", [](Movie movie) { DisposeTrackMedia(mediaOf(movie)); },
       [](Movie movie) -> const void* { return mediaOf(movie); }},
  };
  for (const Thing& thing : things) {
    // The role makes the calling thread count as the clock's for the length of this call, so no
    // second thread is needed. It ends before the MoviesTask that follows.
    const auto disposeOnClocksThread = [&](Movie movie) {
      const ServiceThreadRole clock;
      thing.dispose(movie);
    };
    Movie movie = newFilm();
    disposeOnClocksThread(movie);
    // On the clock's thread the disposal is merely noted. The thing stays whole until its thread
    // serves its movies.
    EXPECT_TRUE(isWhole(movie)) << thing.name;
    MoviesTask(nullptr, 0);
    EXPECT_FALSE(isWhole(movie)) << thing.name;
    DisposeMovie(movie);

    // Its turn may come on another thread.
    movie = newFilm();
    disposeOnClocksThread(movie);
    EXPECT_EQ(DetachMovieFromCurrentThread(movie), noErr);
    // The movie is in no list now, so this turn must leave it alone. The noted disposal travels
    // with it to the thread that attaches it.
    MoviesTask(nullptr, 0);
    EXPECT_TRUE(isWhole(movie)) << thing.name;
    onAnotherThread([&] {
      EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
      MoviesTask(nullptr, 0);
      EXPECT_FALSE(isWhole(movie)) << thing.name;
      DisposeMovie(movie);
    });

    // Or not at all. A later film may get the same reference.
    movie = newFilm();
    const void* const before = thing.reference(movie);
    disposeOnClocksThread(movie);
    // Makes and disposes of films until the new one has a track, media or movie at the old
    // address. A note that had outlived its film would then hit the wrong object in the next turn.
    do {
      DisposeMovie(movie);
      movie = newFilm();
    } while (thing.reference(movie) != before);
    MoviesTask(nullptr, 0);
    EXPECT_TRUE(isWhole(movie)) << thing.name;
    DisposeMovie(movie);
  }
  ExitMovies();
}

// Nobody else would end it: its program has.
TEST(MovieThreads, WhatTheClocksThreadDisposesOfGoesAtTheLatestWithItsThread) {
  EnterMovies();
  std::vector<Movie> films(3);
  onAnotherThread([&] {
    for (Movie& film : films) film = NewMovie(newMovieActive);
    // No MoviesTask follows, so ExitMoviesOnThread has to carry out both noted disposals. The film
    // between them is just detached and is disposed of by this thread at the end.
    const ServiceThreadRole clock;
    DisposeMovie(films[0]);
    DisposeMovie(films[2]);
  });
  EXPECT_FALSE(isMovie(films[0]));
  EXPECT_TRUE(isMovie(films[1]));
  EXPECT_FALSE(isMovie(films[2]));
  DisposeMovie(films[1]);
  ExitMovies();
}

TEST(MovieThreads, FilmsGoWhileTheClocksThreadDisposesOfMore) {
  EnterMovies();
  std::vector<Movie> films(100);
  for (Movie& film : films) film = NewMovie(newMovieActive);
  std::atomic<bool> isOver = false;
  std::thread clock([&] {
    const ServiceThreadRole role;
    for (const Movie film : films) DisposeMovie(film);
    isOver = true;
  });
  while (!isOver) MoviesTask(nullptr, 0);
  clock.join();
  // The loop above may end before it has seen the last disposals, as isOver can become true after
  // its final pass. This turn, after the join, takes what is left.
  MoviesTask(nullptr, 0);
  EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  ExitMovies();
}

TEST(FrequentTimer, ComesWithTheFirstMovieAndGoesWithTheLast) {
  EnterMovies();
  // A reference, so each comparison sees the timer as it is at that moment, while the copies made
  // below keep an earlier one.
  const EventLoopTimerRef& timer = GetAppGlobals_priv()->frequentTimer;
  // A thread with a list of its own does not bring up the timer; the movies made outside of it do.
  onAnotherThread([&] {
    const Movie movie = NewMovie(0);
    EXPECT_EQ(timer, nullptr);
    DisposeMovie(movie);
  });
  const Movie first = NewMovie(0);
  const EventLoopTimerRef installed = timer;
  EXPECT_NE(installed, nullptr);
  const Movie second = NewMovie(0);
  EXPECT_EQ(timer, installed);
  DisposeMovie(first);
  EXPECT_EQ(timer, installed);
  DisposeMovie(second);
  EXPECT_EQ(timer, nullptr);

  EXPECT_EQ(KMInstallFrequentTimer(), noErr);
  const EventLoopTimerRef replaced = timer;
  // Installing again replaces the timer instead of adding a second one. Removing the old reference
  // therefore fails.
  EXPECT_EQ(KMInstallFrequentTimer(), noErr);
  EXPECT_EQ(RemoveEventLoopTimer(replaced), paramErr) << "the first one is gone";
  EXPECT_EQ(KMRemoveFrequentTimer(), noErr);
  // The list fills, empties and fills again, which brought the timer above. After an explicit
  // removal it must not come back by itself.
  DisposeMovie(NewMovie(0));
  const Movie third = NewMovie(0);
  EXPECT_EQ(timer, nullptr) << "removed for good";
  DisposeMovie(third);
  ExitMovies();
  EXPECT_EQ(KMInstallFrequentTimer(), paramErr);
}

TEST(FrequentTimer, ServesMoviesThatPlay) {
  const StoppedClock clock;
  const Handler handler;
  TestMovie movie;
  movie.addMedia();
  const auto tasksInASecond = [] {
    tasks = 0;
    RunEventLoop(1);
    return tasks;
  };
  SetMovieActive(movie, true);
  // Being active is not enough: with a rate of 0 the handler is not called at all.
  EXPECT_EQ(tasksInASecond(), 0);
  SetMovieRate(movie, 0x10000);
  EXPECT_GT(tasksInASecond(), 0);
  SetMovieActive(movie, false);
  EXPECT_EQ(tasksInASecond(), 0);
  SetMovieActive(movie, true);
  SetMovieRate(movie, 0);
  // The count is dropped. This second lets the timer find that nothing plays before the time base
  // is started without SetMovieRate.
  tasksInASecond();
  SetTimeBaseRate(GetMovieTimeBase(movie), 0x10000);
  EXPECT_GT(tasksInASecond(), 10) << "whoever starts several at once starts their time bases";
}

TEST(FrequentTimer, RestsWhileNothingPlays) {
  const StoppedClock clock;
  const Handler handler;
  EnterMovies();
  // Static, because the procedure below is a plain function pointer and cannot capture it.
  static int calls = 0;
  // Set before the first movie is made, since the timer comes with that movie. It counts and then
  // hands on to frequentlyTaskMovies, which does the usual work.
  GetAppGlobals_priv()->frequentTaskProc = [](EventLoopTimerRef timer, void* data) {
    ++calls;
    frequentlyTaskMovies(timer, data);
  };
  const auto callsInTenSeconds = [] {
    calls = 0;
    RunEventLoop(10);
    return calls;
  };
  {
    TestMovie movie;
    movie.addMedia();
    SetMovieActive(movie, true);
    // At rest the timer comes about once a second, which makes at most 11 calls in ten seconds.
    // While the movie plays there must be more than 100.
    EXPECT_LE(callsInTenSeconds(), 11);
    SetMovieRate(movie, 0x10000);
    EXPECT_GT(callsInTenSeconds(), 100);
    SetMovieRate(movie, 0);
    EXPECT_LE(callsInTenSeconds(), 11);
  }
  ExitMovies();
}

TEST(FrequentTimer, ServesAPlayingMovieThatComesFromAnotherThread) {
  const StoppedClock clock;
  const Handler handler;
  EnterMovies();
  // Keeps the timer installed on this thread. Otherwise attaching the other movie would bring a
  // new timer, and nothing would show that a resting one is woken.
  const Movie standing = NewMovie(newMovieActive);
  RunEventLoop(3);  // nothing plays, and the timer rests
  Movie movie = nullptr;
  onAnotherThread([&] {
    movie = NewMovie(newMovieActive);
    NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0);
    SetMovieRate(movie, 0x10000);
    DetachMovieFromCurrentThread(movie);
  });
  EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
  tasks = 0;
  // A tenth of a second is far less than the pause of a resting timer, so more than one call means
  // that attaching the movie has woken it.
  RunEventLoop(0.1);
  EXPECT_GT(tasks, 1);
  DisposeMovie(movie);
  DisposeMovie(standing);
  ExitMovies();
}

// Threads that have not entered on their own share one list, one top idle manager and one list of time bases.
TEST(SharedMoviesThreads, SeveralThreadsMakeMoviesAtOnce) {
  EnterMovies();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // None of these threads calls EnterMoviesOnThread, so a movie made on one of them counts as
    // attached to it through the shared list.
    threads.emplace_back([] {
      for (int round = 0; round < 50; ++round) {
        const Movie movie = NewMovie(0);
        // Ends just the function of this thread. The others go on, and all are still joined.
        ASSERT_NE(movie, nullptr);
        EXPECT_TRUE(stateOf(movie).first);
        DisposeMovie(movie);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  EXPECT_EQ(GetAppGlobals_priv()->frequentTimer, nullptr);
  ExitMovies();
}

// They also share the root of all sound, whose clock the movies follow.
TEST(SharedMoviesThreads, SeveralThreadsPlaySoundAtOnce) {
  EnterMovies();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 10; ++round) {
        const Movie movie = NewMovie(newMovieActive);
        if (!movie) continue;  // an error of another thread
        addSoundTrack(movie, 8000, 1, 800, tone(440, 8000));
        StartMovie(movie);
        MoviesTask(movie, 0);
        DisposeMovie(movie);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  ExitMovies();
}

// MoviesTask serves all of them, also one that another thread just disposes of.
TEST(SharedMoviesThreads, AMovieGoesWhileAnotherThreadServesAll) {
  EnterMovies();
  std::atomic<bool> isOver{false};
  std::thread server([&] {
    while (!isOver) MoviesTask(nullptr, 0);
  });
  for (int i = 0; i < 200; ++i) {
    struct Client {
      // Set right after DisposeMovie returns. The client lives on the stack of one round, so a
      // procedure called later would read an object that is gone.
      bool hasEnded = false;
    };
    Client client;
    const Movie movie = NewMovie(newMovieActive);
    if (!movie) continue;  // an error of the other thread
    const auto isStillThere = [](Movie, Word refCon) {
      EXPECT_FALSE(refCon.to<Client*>()->hasEnded);
      return OSErr{noErr};
    };
    SetMovieDrawingCompleteProc(movie, callDrawingCompleteAlways, isStillThere, &client);
    // Gives the server a chance to be in the middle of the movie when it is disposed of.
    std::this_thread::yield();
    DisposeMovie(movie);
    client.hasEnded = true;
  }
  isOver = true;
  server.join();
  EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  ExitMovies();
}

// ... or serves it by its reference until it is gone. DisposeMovie waits for the procedure that just runs there.
TEST(SharedMoviesThreads, AMovieGoesWhileAnotherThreadServesIt) {
  EnterMovies();
  struct Client {
    std::atomic<bool> isInside{false}, hasEnded{false};
    std::atomic<int> callsAfterwards{0};
    // Looks before and after a pause. The second look catches a DisposeMovie that returned while
    // the procedure was still running; the first catches a call that began too late. A bool adds 0
    // or 1.
    void beCalled() {
      isInside = true;
      callsAfterwards += hasEnded;
      KMMLYieldCPUTime(1);
      callsAfterwards += hasEnded;
    }
  };
  // Keeps its value after the movie is gone, so the server goes on calling with a reference that
  // has become invalid until the next round replaces it.
  std::atomic<Movie> served{nullptr};
  std::atomic<bool> isOver{false};
  std::thread server([&] {
    while (!isOver) {
      MoviesTask(served, 0);
      SetMovieTimeValue(served, 0);
    }
  });
  for (int i = 0; i < 100; ++i) {
    Client client;
    const Movie movie = NewMovie(newMovieActive);
    if (!movie) continue;  // an error of the other thread
    const auto complete = [](Movie, Word refCon) {
      refCon.to<Client*>()->beCalled();
      return OSErr{noErr};
    };
    SetMovieDrawingCompleteProc(movie, callDrawingCompleteAlways, complete, &client);
    // Published after the procedure is set, so the server finds it there and the wait for isInside
    // below comes to an end.
    served = movie;
    while (!client.isInside) std::this_thread::yield();
    DisposeMovie(movie);
    client.hasEnded = true;
    // Waits 0, 1 or 2, depending on the round, so that a late call can still show itself while the
    // client exists.
    KMMLYieldCPUTime(i % 3);
    EXPECT_EQ(client.callsAfterwards, 0);
  }
  isOver = true;
  server.join();
  EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  ExitMovies();
}

// As soon as ExitMovies returns the program frees what its procedures use, also inside of one of them.
TEST(SharedMoviesThreads, TheLibraryIsLeftWhileAnotherThreadServesAll) {
  for (int round = 0; round < 6; ++round) {
    // Even rounds leave from the outside, odd ones from within a procedure that MoviesTask is
    // running.
    const bool inProcedure = round % 2 != 0;
    EnterMovies();
    struct Client {
      std::thread::id leaver;
      std::atomic<int> calls{0}, callsAfterwards{0};
      std::atomic<bool> hasLeft{false};
    } client;
    const auto count = [](Movie, Word refCon) {
      auto& own = *refCon.to<Client*>();
      // One counter for calls before the library was left, another for those after, which must
      // stay at 0.
      ++(own.hasLeft ? own.callsAfterwards : own.calls);
      std::this_thread::yield();
      return OSErr{noErr};
    };
    for (int i = 0; i < 20; ++i)
      SetMovieDrawingCompleteProc(NewMovie(newMovieActive), callDrawingCompleteAlways, count, &client);
    const auto leave = [](Movie, Word refCon) {
      auto& own = *refCon.to<Client*>();
      // The server runs this procedure as well and must not leave. Until leaver is set it holds
      // the id of no thread, so nobody leaves before that.
      if (std::this_thread::get_id() != own.leaver) return OSErr{noErr};
      ExitMovies();
      own.hasLeft = true;
      return OSErr{noErr};
    };
    const Movie last = NewMovie(newMovieActive);
    SetMovieDrawingCompleteProc(last, callDrawingCompleteAlways, leave, &client);
    std::atomic<int> passes{0};
    std::atomic<bool> isOver{false};
    std::thread server([&] {
      for (; !isOver; ++passes) MoviesTask(nullptr, 0);
    });
    while (client.calls < 30) std::this_thread::yield();
    client.leaver = std::this_thread::get_id();
    if (inProcedure) {
      while (!client.hasLeft) MoviesTask(last, 0);
    } else {
      ExitMovies();
      client.hasLeft = true;
    }
    // The pass under way may have begun before the library was left. Waiting for three more to
    // finish makes sure that at least two began afterwards.
    for (const int before = passes; passes < before + 3;) std::this_thread::yield();
    isOver = true;
    server.join();
    EXPECT_EQ(client.callsAfterwards, 0) << inProcedure;
    // The test has not disposed of its films. ExitMovies has taken them out of the list.
    EXPECT_EQ(GetNumMoviesInGlobals_priv(), 0);
  }
}

TEST(MovieThreads, AMovieLeavesThePortOfItsThreadBehind) {
  EnterMovies();
  constexpr Rect bounds{0, 0, 20, 40};
  GWorldPtr window = nullptr, chosen = nullptr;
  ASSERT_EQ(KMNewGWorld(&window, 32, &bounds, nullptr, nullptr, 0), noErr);
  ASSERT_EQ(KMNewGWorld(&chosen, 32, &bounds, nullptr, nullptr, 0), noErr);
  Movie plain = nullptr, placed = nullptr, madeThere = nullptr;
  onAnotherThread([&] {
    plain = NewMovie(newMovieActive);
    placed = NewMovie(newMovieActive);
    SetMovieGWorld(placed, chosen, nullptr);
    // From here on the thread's own port is the chosen one, so the next movie gets it by being
    // made there and not by SetMovieGWorld.
    SetGWorld(chosen, nullptr);
    madeThere = NewMovie(newMovieActive);
    for (const Movie each : {plain, placed, madeThere}) EXPECT_EQ(DetachMovieFromCurrentThread(each), noErr);
  });
  // The port of this thread has to be set before the movies are attached, because a movie without
  // a port of its own takes the one it finds here.
  SetGWorld(window, nullptr);
  const auto portOf = [](Movie movie) {
    EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
    CGrafPtr port = nullptr;
    GetMovieGWorld(movie, &port, nullptr);
    return port;
  };
  // The plain movie has given up the port of its old thread. The other two keep the chosen one,
  // whichever way they got it.
  EXPECT_EQ(portOf(plain), window);
  EXPECT_EQ(portOf(placed), chosen);
  EXPECT_EQ(portOf(madeThere), chosen);
  for (const Movie each : {plain, placed, madeThere}) DisposeMovie(each);
  ExitMovies();
}

TEST(MovieThreads, AMovieIsDrawnWhileTheThreadThatOpenedItEnds) {
  EnterMovies();
  for (int i = 0; i < 20; ++i) {
    std::promise<Movie> opened;
    std::optional<MemoryTrack> video;  // its data are needed to the end
    std::thread opener([&] {
      // There is no ExitMoviesOnThread to match, so the library has to clean up at the very end of
      // the thread, while this one already draws the movie.
      EnterMoviesOnThread(0);
      const Movie movie = NewMovie(newMovieActive);
      video.emplace(movie, 'vide', Rect{0, 0, 20, 40}).add({red, blue}, 300);
      DetachMovieFromCurrentThread(movie);
      // Handed over after the detach, so that the attach on the other thread cannot come too
      // early.
      opened.set_value(movie);
    });
    const Movie movie = opened.get_future().get();
    EXPECT_EQ(AttachMovieToCurrentThread(movie), noErr);
    for (int turn = 0; turn < 20; ++turn) {
      UpdateMovie(movie);
      MoviesTask(movie, 0);
    }
    // Before the track goes out of scope, since the opener is the thread that filled it.
    opener.join();
    DisposeMovie(movie);
  }
  ExitMovies();
}

TEST(MovieThreads, AMovieCanBeDisposedOfWhileItsThreadEnds) {
  const Handler handler;
  EnterMovies();
  static Movie movie = nullptr;
  std::thread([] {
    EnterMoviesOnThread(0);
    // The procedure disposes of the movie when the thread's storage is released. It cannot
    // capture, hence the static movie, and it is set up before the movie exists.
    KMGetToolboxPerThreadStorage(0, 8, nullptr, [](void*, bool) { DisposeMovie(movie); });
    movie = NewMovie(0);
    Track track = NewMovieTrack(movie, 0x400000, 0x300000, 0);
    EXPECT_NE(NewTrackMedia(track, 'test', 600, nullptr, 0), nullptr);
    SetMovieActive(movie, true);
    const OwnedRgn bounds(GetMovieDisplayBoundsRgn(movie));
  }).join();
  ExitMovies();
}
