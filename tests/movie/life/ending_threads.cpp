// Films, callbacks and the library end while procedures and other threads are at work in them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <future>
#include <memory>
#include <random>
#include <semaphore>
#include <thread>
#include <vector>

#include "foundation/app_globals.h"
#include "foundation/library_in_use.h"
#include "host/mutex.h"
#include "host/service_role.h"
#include "host/testing/clock.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/kinemo.h"
#include "movie/valid.h"

namespace {

// 1.0 as a fixed-point number with 16 bits after the point.
constexpr Fixed normalSpeed = 0x10000;
// Call-backs of this type may run on the clock's thread, without waiting for a turn of the film's
// own thread.
constexpr std::int16_t atTimeAtOnce = callBackAtTime | callBackAtOnce;

// A film without tracks that goes round every half a second.
Movie newLoop() {
  // There may be no film when the library is being left on another thread at this moment.
  const Movie movie = NewMovie(newMovieActive);
  if (!movie) return nullptr;
  const TimeBase base = GetMovieTimeBase(movie);
  // 300 units at 600 a second are half a second.
  const TimeRecord stop{300, 600, nullptr};
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseLoops);
  return movie;
}

// Calls soon, from the clock's thread.
void callSoon(KMCallBack callBack, KMCallBackUPP procedure, Word refCon) {
  constexpr TimeScale scale = 60000;
  const TimeValue now = GetTimeBaseTime(GetCallBackTimeBase(callBack), scale, nullptr);
  // The loop has 30000 units at this scale, and the time must lie within it, or it would not come.
  // From 29995 the call is set for 5, just after the film has gone round. Ten units are a sixth of
  // a millisecond.
  CallMeWhen(callBack, procedure, refCon, callBackForward | callBackBackward, (now + 10) % (scale / 2),
             scale);
}

}  // namespace

// Then a program frees what its procedures use.
TEST(EndingThreads, AfterDisposeMovieNobodyIsCalled) {
  // This lies on the test's stack, so a procedure that is called after the test ends would write
  // to dead memory.
  struct Program {
    Movie movie = nullptr;
    std::promise<void> isInside;
    std::atomic<bool> hasLeft{false};
  } program;
  EnterMovies();
  program.movie = newLoop();
  const TimeBase base = GetMovieTimeBase(program.movie);
  // The first procedure sets the film's time, and in that call the second one is slow.
  CallMeWhen(
      NewCallBack(base, callBackAtTimeJump | callBackAtOnce),
      [](KMCallBack, Word refCon) {
        auto& own = *refCon.to<Program*>();
        own.isInside.set_value();
        // Long enough for the main thread to reach DisposeMovie while this procedure still runs.
        // The flag is set only after the pause, so it tells whether the disposal has waited.
        KMMLYieldCPUTime(50);
        own.hasLeft = true;
      },
      &program, 0, 0, 0);
  callSoon(
      NewCallBack(base, atTimeAtOnce),
      [](KMCallBack, Word refCon) { SetMovieTimeValue(refCon.to<Program*>()->movie, 100); }, &program);
  SetMovieRate(program.movie, normalSpeed);
  // Without this wait the film could be disposed of before any procedure has begun, and nothing
  // would be tested.
  program.isInside.get_future().wait();
  // This has to wait for both procedures: the slow one, and the one on the clock's thread that has
  // called it by setting the time.
  DisposeMovie(program.movie);
  EXPECT_TRUE(program.hasLeft);
  EXPECT_FALSE(isMovie(program.movie));
  ExitMovies();
}

// The film itself goes with the next turn of its thread.
TEST(EndingThreads, AfterDisposeMovieOnTheClocksThreadNobodyIsCalled) {
  struct Program {
    Movie movie = nullptr;
    KMCallBack other = nullptr;
    std::atomic<int> calls{0};
    std::promise<int> callsAfterwards;
    std::thread::id endsOn;
  } program;
  EnterMovies();
  program.movie = newLoop();
  const TimeBase base = GetMovieTimeBase(program.movie);
  // Kept in the program, because the other procedure executes it by hand once the film is disposed
  // of.
  program.other = NewCallBack(base, callBackAtTimeJump | callBackAtOnce);
  CallMeWhen(
      program.other, [](KMCallBack, Word refCon) { ++refCon.to<Program*>()->calls; }, &program, 0, 0, 0);
  callSoon(
      NewCallBack(base, atTimeAtOnce),
      [](KMCallBack, Word refCon) {
        auto& own = *refCon.to<Program*>();
        // The disposal comes from within a procedure of the same film, so it cannot wait for that
        // one to return. It must still silence the others from here on.
        DisposeMovie(own.movie);
        ExecuteCallBack(own.other);  // as the clock does when the film goes round
        own.callsAfterwards.set_value(own.calls);
      },
      &program);
  // There the program frees what the film's own thread may call until then.
  CallMeWhen(
      NewCallBack(base, callBackAtDisposal | callBackAtOnce),
      [](KMCallBack, Word refCon) { refCon.to<Program*>()->endsOn = std::this_thread::get_id(); }, &program,
      0, 0, 0);
  SetMovieRate(program.movie, normalSpeed);
  // The answer is counted right after the call-back was executed, so 0 means that it was dropped
  // and not just late.
  EXPECT_EQ(program.callsAfterwards.get_future().get(), 0);
  MoviesTask(nullptr, 0);  // the film may have gone already, with the call that sets its rate
  // An id that was never set equals no running thread, so this also shows that the disposal
  // procedure was called at all.
  EXPECT_EQ(program.endsOn, std::this_thread::get_id());
  EXPECT_FALSE(isMovie(program.movie));
  ExitMovies();
}

// A procedure on the clock's thread, in a call with the film, waits for the one that disposes of it: so the film goes
// later.
TEST(EndingThreads, AfterDisposeMovieNobodyIsCalledAlsoWhereTheClocksThreadWaits) {
  // Two threads wait in a ring here. The main one is in the procedure dispose, and DisposeMovie
  // would wait for cancel on the other thread; cancel in turn waits in CancelCallBack for dispose
  // to return. DisposeMovie has to give way, or neither would go on.
  struct Program {
    Movie movie = nullptr;
    std::thread clock;
    KMCallBack disposes = nullptr;
    std::atomic<bool> clockIsInside{false};
    int calls = 0, callsBefore = -1;
  } program;
  EnterMovies();
  program.movie = newLoop();
  const TimeBase base = GetMovieTimeBase(program.movie);
  const auto count = [](KMCallBack, Word refCon) { ++refCon.to<Program*>()->calls; };
  CallMeWhen(NewCallBack(base, callBackAtDisposal | callBackAtOnce), count, &program, 0, 0, 0);
  const auto dispose = [](KMCallBack, Word refCon) {
    auto& own = *refCon.to<Program*>();
    own.clock = std::thread([&own] {
      // The thread counts as the clock's as long as this object lives.
      const ServiceThreadRole role;
      SetMovieRate(own.movie, normalSpeed);
    });
    while (!own.clockIsInside) std::this_thread::yield();
    // The flag is set just before CancelCallBack, so a little time is left for the other thread to
    // get into its wait.
    KMMLYieldCPUTime(20);
    DisposeMovie(own.movie);
    // Taken right after DisposeMovie: the disposal procedure must have been called by then,
    // although the film itself stays a while.
    own.callsBefore = own.calls;
  };
  const auto cancel = [](KMCallBack, Word refCon) {
    auto& own = *refCon.to<Program*>();
    // Set before the cancelling, since that call does not return until the procedure which watches
    // the flag is over.
    own.clockIsInside = true;
    CancelCallBack(own.disposes);
  };
  CallMeWhen(NewCallBack(base, callBackAtRateChange | callBackAtOnce), cancel, &program, 0, 0, 0);
  program.disposes = NewCallBack(base, callBackAtTimeJump | callBackAtOnce);
  CallMeWhen(program.disposes, dispose, &program, 0, 0, 0);
  // The jump calls dispose on this thread, within this call, and everything else follows from
  // there.
  SetMovieTimeValue(program.movie, 100);
  // The film can go only when the other thread has left its call.
  program.clock.join();
  MoviesTask(nullptr, 0);
  EXPECT_FALSE(isMovie(program.movie));
  EXPECT_EQ(program.callsBefore, 1);
  // Still one: the later end of the film does not tell of the disposal again.
  EXPECT_EQ(program.calls, 1);
  ExitMovies();
}

// One that belongs to no thread has no such turn.
TEST(EndingThreads, AFilmWithoutAThreadGoesWhenTheClocksThreadDisposesOfIt) {
  EnterMovies();
  const Movie movie = newLoop(), kept = newLoop();
  for (const Movie each : {movie, kept}) {
    // From here on neither film has a thread whose turn could finish its disposal.
    EXPECT_EQ(DetachMovieFromCurrentThread(each), 0);
    std::thread([each] {
      const ServiceThreadRole role;
      DisposeMovie(each);
    }).join();
  }
  // Attaching still succeeds after the disposal was asked for. The other film stays without a
  // thread and has to be gone as well.
  EXPECT_EQ(AttachMovieToCurrentThread(kept), 0);  // it has a turn here then
  MoviesTask(nullptr, 0);
  EXPECT_FALSE(isMovie(movie));
  EXPECT_FALSE(isMovie(kept));
  ExitMovies();
}

// The library itself goes when the call around the procedure returns.
TEST(EndingThreads, AfterExitMoviesInAProcedureNobodyIsCalled) {
  EnterMovies();
  const Movie movie = newLoop();
  const TimeBase base = GetMovieTimeBase(movie);
  // The procedures capture nothing, so what they share is static. It is set anew here for the case
  // that the test runs more than once in a process.
  static int calls;
  static KMCallBack armed;
  calls = 0;
  armed = NewCallBack(base, callBackAtTimeJump | callBackAtOnce);
  CallMeWhen(
      armed, [](KMCallBack, Word) { ++calls; }, 0, 0, 0, 0);
  const auto leave = [](KMCallBack, Word refCon) {
    // SetMovieRate is still at work below this procedure, so the library may not be taken down
    // under it yet.
    ExitMovies();
    // The call-back can still be named here, but it must not call its procedure any more.
    ExecuteCallBack(armed);  // as the clock does on its thread
    *refCon.to<bool*>() = true;
  };
  bool hasLeft = false;
  CallMeWhen(NewCallBack(base, callBackAtRateChange | callBackAtOnce), leave, &hasLeft, 0, 0, 0);
  SetMovieRate(movie, normalSpeed);
  // The flag is set at the end of the procedure, so it also shows that the call-back could be
  // executed after the library was left.
  EXPECT_TRUE(hasLeft);
  EXPECT_EQ(calls, 0);
  EXPECT_FALSE(isMovie(movie));
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
}

// Who waits for the disposal is called before that is over, wherever the film is disposed of.
TEST(EndingThreads, WhoHearsOfTheDisposalHearsOfItInTime) {
  struct Program {
    Movie movie = nullptr;
    bool isGone = false;
    int calls = 0, lateCalls = 0;
  };
  constexpr KMCallBackUPP hears = [](KMCallBack, Word refCon) {
    ++refCon.to<Program*>()->calls;
    // A call that comes after DisposeMovie has returned adds one, any other adds nothing.
    refCon.to<Program*>()->lateCalls += refCon.to<Program*>()->isGone;
  };
  constexpr KMCallBackUPP disposes = [](KMCallBack, Word refCon) {
    DisposeMovie(refCon.to<Program*>()->movie);
    refCon.to<Program*>()->isGone = true;
  };
  for (const bool leaves : {false, true}) {
    EnterMovies();
    Program program{NewMovie(newMovieActive)};
    const Movie other = NewMovie(newMovieActive);
    const TimeBase base = GetMovieTimeBase(program.movie), otherBase = GetMovieTimeBase(other);
    // Both ways of disposing below have to reach this procedure once, and before isGone is set.
    CallMeWhen(NewCallBack(base, callBackAtDisposal | callBackAtOnce), hears, &program, 0, 0, 0);
    if (leaves) {  // while the film is in use, and the other one's procedure disposes of it
      // Leaving the library disposes of the other film, and its procedure then disposes of this
      // one, whose own call is still running: SetMovieTimeValue, ExitMovies, DisposeMovie, each
      // within the one before.
      CallMeWhen(NewCallBack(otherBase, callBackAtDisposal | callBackAtOnce), disposes, &program, 0, 0, 0);
      CallMeWhen(
          NewCallBack(base, callBackAtTimeJump | callBackAtOnce), [](KMCallBack, Word) { ExitMovies(); }, 0,
          0, 0, 0);
      SetMovieTimeValue(program.movie, 0);
    } else {  // while a film that follows it hears of its rate
      // The other film takes its rate from this one, so a change here is heard there, and the film
      // is disposed of in the middle of its own SetMovieRate.
      SetMovieMasterTimeBase(other, base, nullptr);
      CallMeWhen(NewCallBack(otherBase, callBackAtRateChange | callBackAtOnce), disposes, &program, 0, 0, 0);
      SetMovieRate(program.movie, normalSpeed);
      // In the other branch the procedure has left the library already.
      ExitMovies();
    }
    EXPECT_TRUE(program.isGone);
    // Once and not twice, although the disposal is asked for in one call and may be finished in
    // another.
    EXPECT_EQ(program.calls, 1);
    EXPECT_EQ(program.lateCalls, 0) << (leaves ? "when the library was left"
                                               : "of a film that others follow");
  }
}

// One of its films has left the thread already when a procedure for the other one quits, in a call with that.
TEST(EndingThreads, WhoHearsOfTheDisposalHearsOfItAlsoWhereTheLibraryIsLeftWithItsThread) {
  static int told, toldInTime;
  told = toldInTime = 0;
  EnterMovies();
  std::thread([] {
    // The thread gets films of its own, which go when it leaves and not just with the whole
    // library.
    EnterMoviesOnThread(0);
    const auto callAt = [](Movie movie, int event, KMCallBackUPP procedure) {
      const auto type = static_cast<std::int16_t>(event | callBackAtOnce);
      CallMeWhen(NewCallBack(GetMovieTimeBase(movie), type), procedure, movie, 0, 0, 0);
    };
    // Time passes only where the test advances it, so the jump cannot be noticed too early.
    StoppedClock clock;
    const Movie films[] = {newLoop(), newLoop()};
    for (const Movie film : films) {
      callAt(film, callBackAtDisposal, [](KMCallBack, Word) { ++told; });
      SetMovieRate(film, normalSpeed);
    }
    // The first of two steps: the jump sets the rate to 0, and that change calls the procedure
    // below, which quits.
    callAt(films[0], callBackAtTimeJump, [](KMCallBack, Word film) { SetMovieRate(film.to<Movie>(), 0); });
    callAt(films[0], callBackAtRateChange, [](KMCallBack, Word) {
      ExitMovies();
      // Read as soon as ExitMovies returns: by then the disposal of both films must have been
      // told, including the one that had left the thread.
      toldInTime = told;
    });
    // 0.7 seconds are more than the loop of half a second, so each film has jumped back once.
    clock.advance(0.7);  // they have gone round, and nobody has noticed yet
    // Leaving the thread makes the first film notice its jump, and so starts the chain of
    // procedures.
    ExitMoviesOnThread();
  }).join();
  EXPECT_EQ(toldInTime, 2);
  EXPECT_EQ(told, 2);
}

// The leader has to vanish in the middle of the call that ties the follower to it, so the jump is
// saved up until that call looks at the time.
TEST(EndingThreads, AFilmGoesWhileAnotherOneBeginsToFollowIt) {
  EnterMovies();
  StoppedClock clock;
  static Movie leader;
  leader = newLoop();
  const Movie follower = newLoop();
  const TimeBase base = GetMovieTimeBase(follower);
  SetMovieRate(follower, normalSpeed);
  const auto endLeader = [](KMCallBack, Word) { DisposeMovie(leader); };
  // The call-back belongs to the follower, so it stays in force while the leader goes.
  CallMeWhen(NewCallBack(base, callBackAtTimeJump | callBackAtOnce), endLeader, 0, 0, 0, 0);
  clock.advance(0.7);  // it has gone round, and nobody has noticed yet
  SetMovieMasterTimeBase(follower, GetMovieTimeBase(leader), nullptr);
  EXPECT_FALSE(isMovie(leader));
  // A master that stayed here would be a time base which no longer exists.
  EXPECT_EQ(GetTimeBaseMasterTimeBase(base), nullptr);
  DisposeMovie(follower);
  ExitMovies();
}

// The film's own thread may just read its media, or end them.
TEST(EndingThreads, MediaHearOnTheirThreadWhatTheClocksThreadChanges) {
  // The component's functions capture nothing, so they count in statics. These are atomic because
  // the clock's thread may write them.
  static std::atomic<int> told, toldElsewhere;
  told = toldElsewhere = 0;
  constexpr ComponentOperation operations[] = {
      {MediaHandlerInitSelector, receiveCall<[](Word, Media, Handle, OSType) -> OSErr { return noErr; }>},
      {MediaGetMovieCompleteSelector,
       receiveCall<[](Word, const MediaMovieCompleteRecord*) -> OSErr { return noErr; }>},
      {MediaTimeBaseChangedSelector, receiveCall<[](Word) -> OSErr {
         // Adds one for a call on the clock's thread, where the media must not be reached.
         toldElsewhere += IsServiceThread();
         return ++told, noErr;
       }>}};
  RegisterComponent({{'mhlr', 'test', 'test', 0, 0}, 1, "Test Media", operations});
  EnterMovies();
  const Movie movie = newLoop();
  ASSERT_NE(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
  // What the handler heard while its media were made does not count.
  told = 0;
  std::promise<void> isSet;
  // Late enough to come on the clock's thread.
  CallMeWhen(
      NewCallBack(GetMovieTimeBase(movie), atTimeAtOnce),
      [](KMCallBack callBack, Word refCon) {
        // This changes the time base on the clock's thread. The media may not hear of it here, but
        // only in the next turn of the film's thread.
        SetTimeBaseFlags(GetCallBackTimeBase(callBack), 0);
        refCon.to<std::promise<void>*>()->set_value();
      },
      &isSet, callBackForward, 60, 600);
  SetMovieRate(movie, normalSpeed);
  isSet.get_future().wait();
  // Here the change is passed on. Without this turn the count below would stay at 0.
  MoviesTask(movie, 0);
  // Exactly one: the change is neither lost nor told twice.
  EXPECT_EQ(told, 1);
  EXPECT_EQ(toldElsewhere, 0);
  DisposeMovie(movie);
  ExitMovies();
}

// As a program that quits while another thread of it opens films.
TEST(EndingThreads, MediaStayWhileTheyHearOfTheTimeBase) {
  // SetTimeBaseFlags calls the handler, which lets another thread dispose of the film and waits
  // for it. The handler is thus in use while its film ends, and may be closed only after it has
  // returned.
  static Movie movie;
  static std::atomic<bool> disposes, isOpen, wasOpen;
  constexpr ComponentOperation operations[] = {
      {closeComponentSelector,
       receiveCall<[](Word, ComponentInstance) -> OSErr { return isOpen = false, noErr; }>},
      {MediaHandlerInitSelector, receiveCall<[](Word, Media, Handle, OSType) -> OSErr { return noErr; }>},
      {MediaGetMovieCompleteSelector,
       receiveCall<[](Word, const MediaMovieCompleteRecord*) -> OSErr { return noErr; }>},
      {MediaTimeBaseChangedSelector, receiveCall<[](Word) -> OSErr {
         // Just the first call starts the disposal, even if the handler is called again meanwhile.
         if (disposes.exchange(false)) {
           // Because of the join, a DisposeMovie that waited for this very call would never come
           // back.
           std::thread([] { DisposeMovie(movie); }).join();
           // Noted while the call is still running, since the flag is to be false as soon as it is
           // over.
           wasOpen = isOpen.load();
         }
         return noErr;
       }>}};
  RegisterComponent({{'mhlr', 'test', 'test', 0, 0}, 1, "Test Media", operations});
  EnterMovies();
  movie = newLoop();
  ASSERT_NE(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
  // No procedure for opening is registered, so the flag is set by hand. It is cleared by the one
  // for closing.
  isOpen = disposes = true;
  SetTimeBaseFlags(GetMovieTimeBase(movie), 0);
  EXPECT_TRUE(wasOpen);
  // The closing was put off, but not forgotten: it is done when the call that held the media
  // returns.
  EXPECT_FALSE(isOpen);
  ExitMovies();
}

// On two threads, each of which would wait for the other one's end.
TEST(EndingThreads, ProceduresDisposeOfEachOthersCallBacks) {
  static KMCallBack callBacks[2];
  static std::atomic<int> begun, over;
  begun = over = 0;
  const auto disposeOfOther = [](KMCallBack callBack, Word) {
    // Neither goes on before both are inside, so that each disposes of a call-back whose procedure
    // is running.
    for (++begun; begun < 2;) std::this_thread::yield();
    // The comparison gives 1 for the first call-back and 0 for the second, which is the index of
    // the other one.
    DisposeCallBack(callBacks[callBack == callBacks[0]]);
    ++over;
  };
  const TimeBase bases[] = {NewTimeBase(), NewTimeBase()};
  for (const int i : {0, 1}) {
    // Both are stored before a thread starts, since the procedures read the array without a lock.
    callBacks[i] = NewCallBack(bases[i], callBackAtRateChange | callBackAtOnce);
    CallMeWhen(callBacks[i], disposeOfOther, 0, 0, 0, 0);
  }
  std::thread other(SetTimeBaseRate, bases[0], normalSpeed);
  // One procedure runs on this thread and the other on the new one, each within its
  // SetTimeBaseRate.
  SetTimeBaseRate(bases[1], normalSpeed);
  other.join();
  // Both have come back from DisposeCallBack, so neither waited for the other.
  EXPECT_EQ(over, 2);
  for (const TimeBase base : bases) DisposeTimeBase(base);
}

namespace {
std::atomic<int> timesPlayed;
// Changes time and rate of the film from within its own call-back and then arms that again, so it
// goes on until the film is disposed of.
void playAnew(KMCallBack callBack, Word refCon) {
  ++timesPlayed;
  SetMovieTimeValue(refCon.to<Movie>(), 50);
  StartMovie(refCon.to<Movie>());
  SetMovieRate(refCon.to<Movie>(), 3 * normalSpeed);
  // A call-back is called once for each CallMeWhen, so without this line the film would be played
  // anew a single time.
  callSoon(callBack, playAnew, refCon);
}
}  // namespace

// Meanwhile other time bases begin and cease to follow the film's.
TEST(EndingThreads, AFilmIsSetUpAnewWhileTheClocksThreadPlaysIt) {
  EnterMovies();
  const Movie movie = newLoop();
  const TimeBase base = GetMovieTimeBase(movie);
  callSoon(NewCallBack(base, atTimeAtOnce), playAnew, movie);
  SetMovieRate(movie, normalSpeed);
  // At least a hundred rounds, and more if the clock's thread has not had its twenty calls by
  // then. On a busy machine the two might otherwise hardly meet.
  for (int i = 0; i < 100 || timesPlayed < 20; ++i) {
    // The values alternate, so that every round is a real change.
    SetMovieTimeScale(movie, i % 2 ? 600 : 1200);
    SetMoviePreferredRate(movie, i % 2 ? normalSpeed : 2 * normalSpeed);
    const TimeBase follower = NewTimeBase();
    const TimeRecord offset{i % 5, 600, nullptr};
    // The follower is tied to the film's time base and taken away at once, so that the list of
    // followers changes while the clock's thread may walk through it.
    SetTimeBaseOffsetTimeBase(follower, base, &offset);
    DisposeTimeBase(follower);
  }
  // The call-back may be running or about to arm itself again at this moment, and must not outlive
  // the film.
  DisposeMovie(movie);
  EXPECT_FALSE(isMovie(movie));
  ExitMovies();
}

// As when a program quits while its film gets another loudspeaker.
TEST(EndingThreads, AFilmIsSetUpAnewWhileAnotherThreadEndsIt) {
  // The two threads meet at a dangerous moment only by chance, hence the many rounds.
  for (int round = 0; round < 100; ++round) {
    EnterMovies();
    const Movie movie = newLoop();
    const auto setTimes = [](KMCallBack, Word refCon) {
      // A thousand changes make the disposal slow, so that the other thread gets to its calls
      // while the film is ending.
      for (int time = 0; time < 1000; ++time) SetMovieTimeValue(refCon.to<Movie>(), time % 100);
    };
    CallMeWhen(NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce), setTimes, movie, 0,
               0, 0);
    KMAudioContext context = nullptr;
    SetMovieRate(movie, normalSpeed);
    std::atomic<bool> isOver{false};
    // Leaving the library disposes of the film here, while the loop below goes on using it.
    std::thread quitter([&] {
      ExitMovies();
      isOver = true;
    });
    while (!isOver) {
      // Creating a context may fail while the library goes. There is nothing to release then, and
      // the loop looks again whether it is over.
      if (KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context) != noErr) continue;
      SetMovieAudioContext(movie, context);
      // This gives back just the reference that the loop got from creating the context.
      KMAudioContextRelease(context);
      SetMovieAudioContext(movie, nullptr);
    }
    // The film is checked after the thread has ended, when no call on either side can still hold
    // it.
    quitter.join();
    EXPECT_FALSE(isMovie(movie));
  }
}

// A program quits, and disposes of its film, while another thread asks that something.
TEST(EndingThreads, WhoAsksAFilmSomethingLeavesItsProceduresAlone) {
  // The semaphores fix the order: the question is asked, the library is left, the disposal begins,
  // and only then does the question get its answer.
  static struct {
    std::binary_semaphore isAsked{0}, isEnding{0}, isOver{0};
    std::thread::id endsOn;
  } program;
  constexpr ComponentOperation operations[] = {
      {MediaHandlerInitSelector, receiveCall<[](Word, Media, Handle, OSType) -> OSErr { return noErr; }>},
      {MediaGetMovieCompleteSelector,
       receiveCall<[](Word, const MediaMovieCompleteRecord*) -> OSErr { return noErr; }>},
      {MediaGetSampleCountSelector, receiveCall<[](Word, std::int32_t* count) -> OSErr {
         // The handler tells that it is inside and then stays there until a disposal procedure
         // lets it go. So the other thread holds the film all that time.
         program.isAsked.release();
         program.isEnding.acquire();
         return *count = 0, noErr;
       }>}};
  RegisterComponent({{'mhlr', 'test', 'test', 0, 0}, 1, "Test Media", operations});
  EnterMovies();
  const Movie movie = newLoop();
  const Media media = NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0);
  ASSERT_NE(media, nullptr);
  std::thread other([media] {
    GetMediaSampleCount(media);
    program.isOver.release();
  });
  program.isAsked.acquire();
  // The film is in use by the other thread, so it outlasts this call, and procedures can still be
  // given to it below.
  ExitMovies();
  const auto callAtDisposal = [&](KMCallBackUPP procedure) {
    CallMeWhen(NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce), procedure, 0, 0, 0,
               0);
  };
  // Releases the question in the middle of the disposal and waits until the other thread is out.
  // If that thread took over the rest of the disposal on its way, it would call the next
  // procedure.
  callAtDisposal([](KMCallBack, Word) {
    program.isEnding.release();
    program.isOver.acquire();  // the other thread has left the film, or called the next one
  });
  callAtDisposal([](KMCallBack, Word) {
    program.endsOn = std::this_thread::get_id();
    // In that case the first procedure would wait here for ever without this release. The test
    // then fails by the thread's id instead of hanging.
    program.isOver.release();
  });
  DisposeMovie(movie);
  other.join();
  // The procedures belong to the thread that disposes of the film, even though the other one was
  // the last to leave it.
  EXPECT_EQ(program.endsOn, std::this_thread::get_id());
  EXPECT_FALSE(isMovie(movie));
}

// Its time base is there already when the film itself is not yet. Its media have to do then with the thread that it comes
// to, and with no other.
TEST(EndingThreads, AFilmComesToAThreadWhileAnotherOneEndsIt) {
  // The flag quits is the trigger: the handler reads it in a call that comes while the film is
  // being attached.
  static std::atomic<bool> quits, toldElsewhere;
  static std::thread::id owner;
  quits = toldElsewhere = false;
  owner = std::this_thread::get_id();
  constexpr ComponentOperation operations[] = {
      {MediaHandlerInitSelector, receiveCall<[](Word, Media, Handle, OSType) -> OSErr { return noErr; }>},
      {MediaGetMovieCompleteSelector,
       receiveCall<[](Word, const MediaMovieCompleteRecord*) -> OSErr { return noErr; }>},
      {MediaSetParentAudioContextSelector, receiveCall<[](Word, Word) -> OSErr {
         // The library is left on another thread and waited for, so its end falls into the middle
         // of the attaching. The exchange keeps a second call from leaving it again.
         if (quits.exchange(false)) std::thread(ExitMovies).join();
         return noErr;
       }>},
      {MediaTimeChangedSelector, receiveCall<[](Word) -> OSErr {
         // Noted rather than checked here, because the procedure may be running on the thread that
         // quits.
         if (std::this_thread::get_id() != owner) toldElsewhere = true;
         return noErr;
       }>}};
  RegisterComponent({{'mhlr', 'test', 'test', componentIsThreadSafe, 0}, 1, "Test Media", operations});
  EnterMovies();
  struct Program {
    Movie movie = newLoop();
    std::atomic<bool> wasCalled{false};
  } program;
  const Movie movie = program.movie;
  ASSERT_NE(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
  const auto setTime = [](KMCallBack, Word refCon) {
    // A change of time in the disposal procedure is something that the media want to hear of. It
    // may reach them on the owner's thread, but not on the one that quits.
    SetMovieTimeValue(refCon.to<Program*>()->movie, 100);
    refCon.to<Program*>()->wasCalled = true;
  };
  CallMeWhen(NewCallBack(GetMovieTimeBase(movie), callBackAtDisposal | callBackAtOnce), setTime, &program, 0,
             0, 0);
  ASSERT_EQ(SetMovieAudioContext(movie, nullptr), noErr);
  ASSERT_EQ(DetachMovieFromCurrentThread(movie), noErr);
  // Set only now, so that the calls above which may reach the handler do not end the library yet.
  quits = true;
  // The answer is not looked at, since the film ends within this very call.
  AttachMovieToCurrentThread(movie);
  // The handler has taken the flag, so the library was left during the attaching and not merely
  // afterwards.
  EXPECT_FALSE(quits);
  EXPECT_TRUE(program.wasCalled);
  EXPECT_FALSE(toldElsewhere);
  EXPECT_FALSE(isMovie(movie));
}

// The film's own thread may just give it its turn.
TEST(EndingThreads, AProcedureThatRunsAtOnceOnAnotherThreadLeavesTheMediaToTheirOwn) {
  static std::thread::id owner;
  owner = std::this_thread::get_id();
  static int timesToldHere, timesToldElsewhere;
  timesToldHere = timesToldElsewhere = 0;
  constexpr auto hear = [](Word) -> OSErr {
    // The condition chooses which of the two counters is raised. They need not be atomic: the
    // other thread is joined before they are read.
    ++(std::this_thread::get_id() == owner ? timesToldHere : timesToldElsewhere);
    return noErr;
  };
  constexpr ComponentOperation operations[] = {
      {MediaHandlerInitSelector, receiveCall<[](Word, Media, Handle, OSType) -> OSErr { return noErr; }>},
      {MediaGetMovieCompleteSelector,
       receiveCall<[](Word, const MediaMovieCompleteRecord*) -> OSErr { return noErr; }>},
      {MediaTimeChangedSelector, receiveCall<hear>},
      {MediaTimeBaseChangedSelector, receiveCall<hear>}};
  RegisterComponent({{'mhlr', 'test', 'test', componentIsThreadSafe, 0}, 1, "Test Media", operations});
  EnterMovies();
  const Movie movie = newLoop();
  ASSERT_NE(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'test', 600, nullptr, 0), nullptr);
  // It belongs to no film, so its procedure runs on whichever thread sets its time.
  const TimeBase watched = NewTimeBase();
  const auto changeFilm = [](KMCallBack, Word film) {
    SetMovieTimeValue(film.to<Movie>(), 100);
    SetTimeBaseFlags(GetMovieTimeBase(film.to<Movie>()), 0);
  };
  CallMeWhen(NewCallBack(watched, callBackAtTimeJump | callBackAtOnce), changeFilm, movie, 0, 0, 0);
  // Both counters must be 0 before the thread starts. The media may have heard of changes while
  // they were made.
  timesToldHere = 0;
  std::thread(SetTimeBaseValue, watched, 100, 600).join();
  // The film itself has the new time at once. Just the word to its media is put off.
  EXPECT_EQ(GetMovieTime(movie, nullptr), 100);
  EXPECT_EQ(timesToldHere, 0);
  MoviesTask(movie, 0);
  // At least one call for the new time and one for the new flags.
  EXPECT_GE(timesToldHere, 2);
  EXPECT_EQ(timesToldElsewhere, 0);
  DisposeTimeBase(watched);
  ExitMovies();
}

// A program may open its films on a thread that has none of its own, and play them on the main one.
TEST(EndingThreads, AFilmBelongsToTheThreadThatGivesItItsTurns) {
  EnterMovies();
  Movie movie = nullptr;
  // This thread does not enter the library for itself, so the film is shared. It is opened
  // inactive, with no flags.
  std::thread([&] { movie = NewMovie(0); }).join();
  // With its first turn here the film comes to belong to this thread.
  MoviesTask(movie, 0);
  const auto start = [](KMCallBack, Word film) {
    StartMovie(film.to<Movie>());
    // Checked within the procedure: starting must take effect there and not only in a later turn.
    EXPECT_TRUE(GetMovieActive(film.to<Movie>()));
    EXPECT_EQ(GetMovieRate(film.to<Movie>()), normalSpeed);
  };
  const TimeBase base = NewTimeBase();
  CallMeWhen(NewCallBack(base, callBackAtTimeJump | callBackAtOnce), start, movie, 0, 0, 0);
  // The jump calls the procedure on this thread, before the call returns.
  SetTimeBaseValue(base, 100, 600);
  EXPECT_TRUE(GetMovieActive(movie));
  DisposeTimeBase(base);
  ExitMovies();
}

namespace {
// Atomic because the procedures read them on the clock's thread while a new round of the test
// writes other films into them.
std::array<std::atomic<Movie>, 8> films;
void setNextTime(KMCallBack callBack, Word number) {
  // Often this is another film than the one whose call-back is running: number 7 takes the last
  // film, and 8 the first again. So a procedure reaches for films that may just be going.
  SetMovieTimeValue(films[number.to<std::size_t>() % films.size()], 50);
  callSoon(callBack, setNextTime, number.to<std::size_t>() + 1);
}
}  // namespace

TEST(EndingThreads, TheLibraryIsLeftWhileProceduresSetTimesAndOthersOpenFilms) {
  for (int round = 0; round < 10; ++round) {
    EnterMovies();
    std::atomic<bool> isOver{false};
    std::atomic<int> opened{0};
    // As whoever makes thumbnails: on a thread with films of its own, and on one that shares them.
    std::vector<std::thread> viewers;
    for (const bool hasOwnFilms : {true, false}) {
      viewers.emplace_back([&, hasOwnFilms] {
        if (hasOwnFilms) EnterMoviesOnThread(0);
        while (!isOver) {
          // The other's film may go at any moment with the library, and its time base with it.
          const Movie movie = hasOwnFilms ? newLoop() : NewMovie(newMovieActive);
          // NewMovie answers null once the library is gone, and such a round is not counted.
          opened += movie != nullptr;
          DisposeMovie(movie);
        }
        if (hasOwnFilms) ExitMoviesOnThread();
      });
    }
    // The array is filled before any call-back is armed, as the first one may soon want the next
    // film.
    for (std::atomic<Movie>& film : films) film = newLoop();
    for (const std::atomic<Movie>& film : films) {
      callSoon(NewCallBack(GetMovieTimeBase(film), atTimeAtOnce), setNextTime, 0);
      SetMovieRate(film, normalSpeed);
    }
    while (opened < 10) MoviesTask(films[0], 0);  // only its own
    // At this moment the clock's thread is in the procedures, and both viewers are opening films.
    ExitMovies();
    // Set after the library was left, so that the viewers keep trying to open films all through
    // its end.
    isOver = true;
    for (std::thread& viewer : viewers) viewer.join();
    // Checked after the viewers have gone, since a call of theirs may hold the library a little
    // longer.
    EXPECT_EQ(GetAppGlobals_priv(), nullptr);
    for (const std::atomic<Movie>& film : films) EXPECT_FALSE(isMovie(film));
  }
}

TEST(EndingThreads, AfterExitMoviesNobodyIsCalledForFilmsThatStayWithTheCallOfAnotherThread) {
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  std::atomic<int> calls{0};
  KMAddMoviePropertyListener(
      movie, 'audi', 'mute', [](Word, OSType, OSType, Word refCon) { ++*refCon.to<std::atomic<int>*>(); },
      &calls);
  const auto changeElsewhere = [&](bool isMute) {
    std::thread([&] {
      // This thread has films of its own, yet it changes one that belongs to the main thread.
      EnterMoviesOnThread(0);
      EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'mute', sizeof isMute, &isMute), noErr);
      ExitMoviesOnThread();
    }).join();
  };
  std::promise<void> isInside, isOver;
  std::thread opener([&] {
    // Stands for a call that is under way: the library, and the film with it, stay until this goes
    // out of scope.
    const LibraryInUse call;
    isInside.set_value();
    isOver.get_future().wait();
  });
  isInside.get_future().wait();
  changeElsewhere(true);
  // Shows that the listener does hear changes from such a thread, so that its silence later means
  // something.
  EXPECT_EQ(calls, 1);
  ExitMovies();
  // The property can still be set, for the film is there, but the program has left and must not
  // hear of it.
  changeElsewhere(false);
  EXPECT_EQ(calls, 1);
  isOver.set_value();
  opener.join();
  // The film goes with the end of the call that kept it.
  EXPECT_FALSE(isMovie(movie));
}

// That thread has films of its own, so the library does not wait for its call.
TEST(EndingThreads, AFilmAndItsLibraryGoWhileAnotherThreadEndsACall) {
  // The two threads run in step. The main one opens a film and ends it at once, the reader asks
  // that film for its duration, and neither begins a new round before the other has finished the
  // last.
  std::atomic<Movie> film{nullptr};
  std::atomic<int> rounds{0}, answered{0};
  constexpr int enough = 10000;
  std::thread reader([&] {
    EnterMoviesOnThread(0);
    while (answered < enough) {
      if (answered == rounds) continue;
      // The delays here and below repeat after 71 and after 100 rounds. These numbers have no
      // common divisor, so a pair of delays comes back only after 7100 rounds.
      for (int i = rounds % 71; i > 0; --i) GetMoviesError();
      // By now the film may be open, ending or gone, and the call has to cope with each of these.
      GetMovieDuration(film);
      ++answered;
    }
    ExitMoviesOnThread();
  });
  while (rounds < enough) {
    EnterMovies();
    film = NewMovie(newMovieActive);
    ++rounds;
    for (int i = rounds % 100; i > 0; --i) GetMoviesError();  // each time another moment
    DisposeMovie(film);
    ExitMovies();
    while (answered < rounds) continue;
  }
  reader.join();
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
}

namespace {

// What a program keeps for a film. It lives on here, so that late calls are noticed.
struct Client {
  Movie movie = nullptr;
  Track track = nullptr;
  // Read in procedures on the clock's thread and set by whichever thread ends the film.
  std::atomic<bool> hasEnded{false};
};
// Films that other threads have opened lately. The procedures pick from these without a lock, so
// one may have ended already.
std::array<std::atomic<Client*>, 4> seen;
Mutex travelling;
std::vector<Client*> travellers GUARDED_BY(travelling);
// Also those that have ended: whoever is called too late has to find that out.
std::vector<std::unique_ptr<Client>> clients GUARDED_BY(travelling);

int chance(int outOf) {
  static std::atomic<unsigned> seeds;
  // Each thread has its own generator, as these may not be shared without a lock. The seeds begin
  // with 1, because 0 would give the same numbers as 1.
  static thread_local std::minstd_rand random(++seeds);
  return static_cast<int>(random() % static_cast<unsigned>(outOf));
}

// Does one thing by chance to its film, or to another, and arms its call-back again. The film may
// be invalid from an earlier disposal, and the calls have to bear that.
void actAtRandom(KMCallBack callBack, Word refCon) {
  Client& client = *refCon.to<Client*>();
  EXPECT_FALSE(client.hasEnded) << "called after DisposeMovie";
  switch (chance(10)) {
    case 0:
      // Returns at once, because a disposed call-back must not be armed again.
      return DisposeCallBack(callBack);
    case 1:
      // One call in a hundred. It does not set hasEnded, as the owner still disposes of the film
      // once more in end(), and only after that are calls an error.
      if (chance(10) == 0) DisposeMovie(client.movie);
      break;
    case 2:
      if (chance(5) == 0) DisposeMovieTrack(client.track);
      break;
    case 3:
      // Stopped, normal or double speed.
      SetMovieRate(client.movie, chance(3) * normalSpeed);
      break;
    case 4:
      StartMovie(client.movie);
      break;
    default:
      // On the clock's thread it may be any film's.
      if (const Client* const other =
              IsServiceThread() ? seen[static_cast<std::size_t>(chance(4))].load() : nullptr)
        SetMovieTimeValue(other->movie, chance(300));
      SetMovieTimeValue(client.movie, chance(300));
  }
  // A call-back for a time needs a new time within the loop; the others wait for an event and take
  // none.
  if (GetCallBackType(callBack) == atTimeAtOnce) {
    callSoon(callBack, actAtRandom, refCon);
  } else {
    CallMeWhen(callBack, actAtRandom, refCon, callBackAtStop, 0, 0);
  }
}

Client* newClient() {
  auto* const client = new Client{newLoop()};
  {
    // The lock covers just the list. It is given back before the call-backs are armed, which may
    // run on the clock's thread at once.
    const Lock lock(travelling);
    clients.emplace_back(client);
  }
  client->track = NewMovieTrack(client->movie, 0, 0, 0);
  const TimeBase base = GetMovieTimeBase(client->movie);
  callSoon(NewCallBack(base, atTimeAtOnce), actAtRandom, client);
  for (const int type : {callBackAtRateChange | callBackAtOnce, callBackAtTimeJump | callBackAtOnceOrSoon,
                         callBackAtTimeJump | 0, callBackAtExtremes | callBackAtOnce}) {
    // Each of the four kinds is there for about half of the films, so that their mixtures vary.
    if (chance(2))
      CallMeWhen(NewCallBack(base, static_cast<std::int16_t>(type)), actAtRandom, client, callBackAtStop, 0,
                 0);
  }
  SetMovieRate(client->movie, normalSpeed);
  return client;
}

void end(Client* client) {
  DisposeMovie(client->movie);
  // The order matters: procedures may be called during DisposeMovie, for instance as it waits, and
  // only a call after its return is too late.
  client->hasEnded = true;
}

void workAtRandom(int steps) {
  std::vector<Client*> own;
  for (; steps > 0; --steps) {
    // A thread has up to three films at first. A new one is also put in a random slot for the
    // others to find.
    if (own.size() < 3) own.push_back(seen[static_cast<std::size_t>(chance(4))] = newClient());
    Client* const client = own.front();
    // The chosen film moves to the end, so pop_back below removes just that one, and the next step
    // takes another.
    std::rotate(own.begin(), own.begin() + 1, own.end());
    switch (chance(6)) {
      case 0:
        end(client);
        own.pop_back();
        break;
      case 1: {
        // Held over both steps, so that another thread finds the film in the list only when it is
        // really detached.
        const Lock lock(travelling);
        if (DetachMovieFromCurrentThread(client->movie) != noErr) break;
        own.pop_back();
        travellers.push_back(client);
        break;
      }
      case 2: {
        const Lock lock(travelling);
        if (travellers.empty()) break;
        // The film leaves the list in any case, but becomes this thread's own only if the
        // attaching succeeds.
        if (AttachMovieToCurrentThread(travellers.back()->movie) == noErr) own.push_back(travellers.back());
        travellers.pop_back();
        break;
      }
      case 3:
        DisposeMovieTrack(NewMovieTrack(client->movie, 0, 0, 0));
        break;
      default:
        MoviesTask(nullptr, 0);
    }
  }
  ExitMoviesOnThread();  // the films go later, as in C++
  // The library has disposed of these films as the thread left. Disposing of them again must do no
  // harm, and then the flag is set.
  for (Client* const client : own) end(client);
}

}  // namespace

TEST(EndingThreads, PlayEditDisposeAndAttachAtRandom) {
  EnterMovies();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      EnterMoviesOnThread(0);
      workAtRandom(100);
    });
  }
  for (std::thread& thread : threads) thread.join();
  // No other thread is left, but the list is declared as guarded by this mutex.
  const Lock lock(travelling);
  for (Client* const client : travellers) end(client);
  ExitMovies();
}

// Also in calls that keep no film.
TEST(EndingThreads, AThreadMayLeaveTheLibraryWhereItHearsOfItsNextTurn) {
  // Static, so that the record outlives the thread which queues it.
  static KMSyncTaskRecord task;
  task = {nullptr, [](KMSyncTask) {}};
  // Two roads to the same notice: with the time base and without it.
  void (*const waysToWantATurn[])(TimeBase) = {
      [](TimeBase) { QueueSyncTask(&task); },
      [](TimeBase base) { QueueSyncTaskOnTimeBaseThread(&task, base); },
  };
  EnterMovies();
  for (const auto wantTurn : waysToWantATurn) {
    bool hasLeft = false;
    std::thread([&] {
      EnterMoviesOnThread(0);
      const TimeBase base = NewTimeBase();
      DisposeMovie(NewMovie(newMovieActive));
      for (int i = 0; i < 3; ++i) MoviesTask(nullptr, 0);  // nobody wants a turn any more
      // Leaves the library for this thread from within its notice, while the call that queued the
      // task is still running below.
      const auto leave = [](TimeValue, std::uint32_t, Word refCon) {
        *refCon.to<bool*>() = ExitMoviesOnThread() == noErr;
      };
      KMInstallNextTaskNeededSoonerCallback(leave, 600, 0, &hasLeft);
      // The task makes a turn needed sooner than before, so the procedure above is called within
      // this call.
      wantTurn(base);
    }).join();
    // False if the procedure was never called, and also if leaving failed there.
    EXPECT_TRUE(hasLeft);
  }
  ExitMovies();
}
