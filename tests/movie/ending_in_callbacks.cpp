// Whatever the library calls may end what it is called for, and all that belongs to it.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include "host/clock.h"
#include "host/grevel/notifications.h"
#include "host/testing/clock.h"
#include "movie/valid.h"
#include "tests/movie/video.h"
#include "tests/support/sound_movie.h"

namespace {

// Seconds given to `alarm`: a child that hangs is ended by a signal, which its parent takes for a
// failure.
constexpr unsigned patience = 20;
// Two areas of the same height side by side, columns 0 to 40 and 40 to 60.
constexpr Rect place{0, 0, 20, 40}, besideIt{0, 40, 20, 60};

// A film with picture and sound in a window, as a player has it, and an old state of it.
struct Film {
  // There is no destructor, since the films live in child processes that leave by `_exit`. The
  // port of the window is made the current one before NewMovie, which takes the current port for
  // the new movie.
  Film() {
    const Rect all{50, 50, 90, 150};
    CreateNewWindow(documentWindow, 0, &all, &window);
    ShowWindow(window);
    world = GetWindowPort(window);
    SetGWorld(world, nullptr);
    movie = NewMovie(newMovieActive);
    auto& video = *new MemoryTrack(movie, 'vide', place);  // its data are needed to the end
    video.add({red, blue}, 300);
    video.add({green, white}, 300);
    track = video.track;
    (new MemoryTrack(movie, 'vide', besideIt))->add({white}, 600);
    addSoundTrack(movie, 8000, 1, 8000, tone(440, 8000));
    controller = NewMovieController(movie, &place, 0);
    // Taken last, so that going back to it brings back all the tracks.
    state = NewMovieEditState(movie);
  }

  WindowRef window = nullptr;
  CGrafPtr world = nullptr;
  Movie movie = nullptr;
  Track track = nullptr;
  ComponentInstance controller = nullptr;
  MovieEditState state = nullptr;
};
// Global because the procedures below have no captures. The tests set them in the child, so the
// parent and the other children do not see them.
Film *film, *otherFilm;

// --- What a procedure of the client's does when it is called first, or after so many other calls

struct End {
  const char* name;
  void (*come)();
  // The ends without this mark are left out for a caller that comes on another thread.
  bool isAnywhere = false;  // on any thread
};
// The last entry ends nothing: it calls MoviesTask again from inside a procedure that the library
// is just calling.
constexpr End ends[] = {
    {"its track", [] { DisposeMovieTrack(film->track); }, true},
    {"its media", [] { DisposeTrackMedia(GetTrackMedia(film->track)); }, true},
    {"its controller", [] { DisposeMovieController(film->controller); }},
    {"the movie", [] { DisposeMovie(film->movie); }, true},
    {"the window", [] { DisposeWindow(film->window); }},
    {"everything",
     [] {
       // The controller goes before its movie and the window after both; the edit state is
       // disposed of when its movie is already gone.
       DisposeMovieController(film->controller);
       DisposeMovie(film->movie);
       DisposeMovieEditState(film->state);
       DisposeWindow(film->window);
     }},
    {"only the film's turn", [] { MoviesTask(film->movie, 0); }},
};
// Chosen by the test before anything can call a procedure.
const End* end;
// The first is set before the end comes, the second after it has come. Between the two lie the
// calls that the ending itself causes.
bool wasCalled, hasEnded;
bool servesFirst = false;  // the film, which then wants another turn
// How many calls are let pass before the end comes, and how many began after it was complete.
int callsBefore = 0, callsAfterwards = 0;

// Takes the type of a function pointer apart and offers a static function with just that
// signature, so that one body serves for all kinds of procedures.
template <typename Procedure>
struct Ending;
template <typename Result, typename... Parameters>
struct Ending<Result (*)(Parameters...)> {
  // With callsBefore at 2, the first two calls do nothing, the third brings the end, and later
  // ones are merely counted.
  static Result call(Parameters...) {
    callsAfterwards += hasEnded;
    // Switched off before the turn is given, or a call from within that turn would start another
    // one.
    if (std::exchange(servesFirst, false)) {
      // The high number keeps calls during this turn from bringing the end. The old count is put
      // back afterwards, so the next call is the one that counts.
      const int before = std::exchange(callsBefore, 1000);
      MoviesTask(film->movie, 0);
      callsBefore = before;
      // A value-initialized result: zero, false or nothing, depending on the procedure.
      return Result();
    }
    if (callsBefore-- > 0) return Result();
    // Marked before the end comes, because ending the film may call this procedure again, and the
    // end must not come twice.
    if (!std::exchange(wasCalled, true)) {
      end->come();
      hasEnded = true;
    }
    return Result();
  }
};
template <typename Procedure>
constexpr Procedure ending = Ending<Procedure>::call;

// --- Where the library calls

void listen(OSType propertyClass, OSType property) {
  KMAddMoviePropertyListener(film->movie, propertyClass, property, ending<KMMoviePropertyListenerUPP>, 0);
}

// What the three numbers mean depends on the type. For callBackAtTime they are flags, time and
// scale: 1, 200, 600 stands for a third of a second, passed forwards.
void callAt(std::int16_t type, Word first = 0, Word second = 0, Word third = 0) {
  CallMeWhen(NewCallBack(GetMovieTimeBase(film->movie), type), ending<KMCallBackUPP>, 0, first, second,
             third);
}

struct Caller {
  const char* name;
  void (*install)();
  // Its procedure is called from a thread that is not the client's.
  bool isOnOtherThread = false;
};
constexpr Caller callers[] = {
    {"drawing", [] { SetMovieDrawingCompleteProc(film->movie, 1, ending<MovieDrawingCompleteUPP>, 0); }},
    {"what is about to be drawn",
     [] { RegisterDrawingNotification(film->world, &place, ending<DrawingNotificationProcedure>, 0, 0); }},
    {"uncover", [] { SetMovieCoverProcs(film->movie, ending<MovieRgnCoverUPP>, nullptr, 0); }},
    {"cover", [] { SetMovieCoverProcs(film->movie, nullptr, ending<MovieRgnCoverUPP>, 0); }},
    {"transfer",
     [] {
       // The procedure is for a track that draws into a world of its own.
       GWorldPtr world = nullptr;
       KMNewGWorld(&world, 32, &place, nullptr, nullptr, 0);
       SetTrackGWorld(film->track, world, nullptr, ending<TrackTransferUPP>, 0);
     }},
    {"preparing", [] { PrePrerollMovie(film->movie, 0, 1 << 16, ending<PrePrerollCompleteUPP>, 0); }},
    {"preview",
     [] {
       const StoppedClock clock;  // a slow machine would be at its end before it calls
       SetMoviePreviewTime(film->movie, 0, 60);
       constexpr MoviePreviewCallOutUPP endAndStop = [](Word) -> bool {
         ending<MoviePreviewCallOutUPP>(0);
         return true;
       };
       PlayMoviePreview(film->movie, endAndStop, 0);
     }},
    {"volume", [] { listen('audi', 'gain'); }},
    {"error", [] { SetMoviesErrorProc(ending<MoviesErrorUPP>, 0); }},
    {"time", [] { callAt(callBackAtTime, 1, 200, 600); }},
    {"time on the clock's thread", [] { callAt(callBackAtTime | callBackAtOnce, 3, 100, 600); }, true},
    {"rate", [] { callAt(callBackAtRateChange | callBackAtOnce); }},
    {"jump", [] { callAt(callBackAtTimeJump | callBackAtOnce); }},
    {"going round",
     [] {
       // With timeBaseLoops set, going back from the end to the start is a jump of the time, heard
       // by the same type of callback as above.
       SetTimeBaseFlags(GetMovieTimeBase(film->movie), timeBaseLoops);
       SetMovieTimeValue(film->movie, 590);
       callAt(callBackAtTimeJump | callBackAtOnce);
     }},
    {"stop", [] { callAt(callBackAtExtremes, callBackAtStop); }},
    {"disposal", [] { callAt(callBackAtDisposal | callBackAtOnce); }},
    {"action", [] { MCSetActionFilterWithRefCon(film->controller, ending<MCActionFilterWithRefConUPP>, 0); }},
    {"time table",
     [] { SetMovieUseTrackForTimeTableCallBack(film->movie, ending<UseThisTrackForTimeTableUPP>, 0); }},
    {"task for a track that is switched off",
     [] {
       // Two calls are let pass, so that the end comes in a later one, meant for the change of the
       // track in useFilm.
       callsBefore = 2;
       KMInstallNextTaskNeededSoonerCallback(ending<KMNextTaskNeededSoonerCallbackUPP>, 600, 0, 0);
     }},
    {"task",
     [] { KMInstallNextTaskNeededSoonerCallback(ending<KMNextTaskNeededSoonerCallbackUPP>, 600, 0, 0); }},
};

// --- What players and editors do with a film, whether it is there or not

void useFilm() {
  // The time moves only by `advance`, so the calls come at the same points on a slow machine as on
  // a fast one.
  StoppedClock clock;
  // The pointer is kept although the film may end at any step. From then on the calls below are
  // given handles that are gone, and the library has to refuse them.
  const Movie movie = film->movie;
  // Eight steps of 0.1 make 0.8 seconds. A callback at 200 of 600 is passed in the fourth step, at
  // 0.4.
  const auto play = [&] {
    for (int i = 0; i < 8; ++i) {
      clock.advance(0.1);
      // Null gives all movies a turn; the controller is served separately.
      MoviesTask(nullptr, 0);
      MCIdle(film->controller);
    }
  };
  // A change of the gain is what the listener called "volume" waits for.
  float gain = 0.5;
  KMSetMovieProperty(movie, 'audi', 'gain', sizeof gain, &gain);
  PrerollMovie(movie, 0, 1 << 16);
  MCDoAction(film->controller, controllerPlay, Word(1 << 16));
  StartMovie(movie);
  play();
  SetMovieTimeValue(movie, 100);
  // Time passes both with the track off and with it on again, so each change has its effect on a
  // playing film.
  SetTrackEnabled(film->track, false);
  play();
  SetTrackEnabled(film->track, true);
  play();
  const Rect other{10, 10, 30, 50};
  // Another box covers some of the window anew and uncovers some, which is what the two cover
  // procedures are for.
  SetMovieBox(movie, &other);
  play();
  UpdateMovie(movie);
  StopMovie(movie);
  GoToEndOfMovie(movie);

  SetMovieSelection(movie, 100, 200);
  // If the film has ended, `part` is still passed on to the paste and to the disposal, whatever
  // came back.
  const Movie part = CutMovieSelection(movie);
  PasteMovieSelection(movie, part);
  UseMovieEditState(movie, film->state);
  DisposeMovie(part);
  const Handle data = NewHandle(0);
  Handle reference = nullptr;
  // The data reference is a handle whose content is another handle, the one that takes the data.
  // So the movie is flattened into memory.
  PtrToHand(&data, &reference, sizeof data);
  DisposeMovie(FlattenMovieDataToDataRef(movie, 0, reference, 'hndl', 'KNPL', 0, 0));
  KillPicture(GetMoviePict(movie, 100));
  SetMovieTime(movie, nullptr);
  // Also done when a procedure has disposed of both before; a second disposal has to be harmless.
  DisposeMovieController(film->controller);
  DisposeMovie(movie);
}

// --- What changes how long the film plays, or which part

struct Edit {
  const char* name;
  void (*make)(Movie movie, Track track);
};
constexpr Edit edits[] = {
    {"delete", [](Movie, Track track) { DeleteTrackSegment(track, 300, 300); }},
    {"scale", [](Movie, Track track) { ScaleTrackSegment(track, 0, 600, 100); }},
    {"delete all", [](Movie movie, Track) { DeleteMovieSegment(movie, 300, 300); }},
    {"scale all", [](Movie movie, Track) { ScaleMovieSegment(movie, 0, 600, 100); }},
    {"cut", [](Movie movie, Track) { DisposeMovie(CutMovieSelection(movie)); }},
    {"clear", [](Movie movie, Track) { ClearMovieSelection(movie); }},
    {"dispose of a track", [](Movie, Track track) { DisposeMovieTrack(track); }},
    {"play a part", [](Movie movie, Track) { SetMovieActiveSegment(movie, 100, 100); }},
    {"preview", [](Movie movie, Track) { SetMoviePreviewMode(movie, true); }},
    {"insert", [](Movie movie, Track) { InsertMovieSegment(movie, movie, 0, 300, 300); }},
    {"insert from another film",
     [](Movie, Track track) { InsertTrackSegment(otherFilm->track, track, 0, 300, 300); }},
    {"insert several parts of another film",
     [](Movie movie, Track) {
       // Leaves gaps, so that the 350 units inserted below come from three places: 0 to 100, 200
       // to 350 and 450 to 550 of the film as it was.
       DeleteMovieSegment(otherFilm->movie, 100, 100);
       DeleteMovieSegment(otherFilm->movie, 250, 100);
       InsertMovieSegment(otherFilm->movie, movie, 0, 350, 300);
     }},
    {"insert a part of a picture into another film",
     [](Movie, Track track) { InsertTrackSegment(track, otherFilm->track, 100, 100, 300); }},
    {"add an empty track",
     [](Movie movie, Track track) { AddEmptyTrackToMovie(track, movie, nullptr, 0, nullptr); }},
    {"clone", [](Movie movie, Track track) { AddClonedTrackToMovie(track, movie, 0, nullptr); }},
    {"scale of the media", [](Movie, Track track) { SetMediaTimeScale(GetTrackMedia(track), 100); }},
    {"dispose of the media", [](Movie, Track track) { DisposeTrackMedia(GetTrackMedia(track)); }},
    {"mode of the picture",
     [](Movie, Track track) { MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(track)), 32, nullptr); }},
    {"undo", [](Movie movie, Track) { UseMovieEditState(movie, film->state); }},
};

}  // namespace

// Runs every edit with every end and three ways of hearing of it, each in its own child. The child
// tells by its exit code whether the procedure was called at all.
TEST(ProceduresOfClients, MayEndAFilmInTheMiddleOfAnEdit) {
  ASSERT_EQ(EnterMovies(), noErr);
  GetMainDevice();  // its pixels take long to make
  enum { fine, notCalled };
  for (const Edit& edit : edits) {
    bool isEverCalled = false;
    // Three turns for each end: 7 is the end with index 2 in turn 1.
    for (std::size_t i = 0; i < 3 * std::size(ends); ++i) {
      const End& each = ends[i / 3];
      const int turn = i % 3;  // 1, 2: for who hears of the first or second one that the film wants
      // A crash ends the child alone, and the next one starts without a trace of this film.
      const pid_t child = fork();
      if (child == 0) {
        alarm(patience);
        mallopt(M_PERTURB, 0x5A);  // what is gone is not taken for what was there
        otherFilm = new Film;
        film = new Film;
        end = &each;
        // The other tracks are no longer than the edited one after the edit.
        while (GetMovieTrackCount(film->movie) > 1) DisposeMovieTrack(GetMovieIndTrack(film->movie, 2));
        SetMoviePreviewTime(film->movie, 10, 50);
        // The second 300 units from 300 on, which "cut" and "clear" then remove.
        SetMovieSelection(film->movie, 300, 300);
        // At the end of the film a shorter duration forces the time to move, which the callbacks
        // of turn 0 wait for.
        GoToEndOfMovie(film->movie);
        if (turn > 0) {
          // Settles what is due already, so that the call heard afterwards comes from the edit.
          MoviesTask(nullptr, 0);
          servesFirst = turn > 1;
          KMInstallNextTaskNeededSoonerCallback(ending<KMNextTaskNeededSoonerCallbackUPP>, 600, 0, 0);
        } else {
          callAt(callBackAtTimeJump | callBackAtOnce);
          callAt(callBackAtExtremes | callBackAtOnce, callBackAtStart | callBackAtStop);
        }
        // Forgets calls during the set-up; what counts is whether the edit or the turn after it
        // calls.
        wasCalled = false;
        edit.make(film->movie, film->track);
        // For procedures that are not called during the edit itself but at the next turn.
        MoviesTask(nullptr, 0);
        DisposeMovieController(film->controller);
        DisposeMovie(film->movie);
        _exit(wasCalled ? fine : notCalled);
      }
      int status = 0;
      ASSERT_EQ(waitpid(child, &status, 0), child);
      // False after a crash and also after the alarm.
      EXPECT_TRUE(WIFEXITED(status)) << edit.name << " and " << each.name << (turn > 0 ? ", for a turn" : "");
      // An exit with code 0 gives the status 0, so it can be compared with `fine` directly. Not
      // every end has to be reached, but each edit must reach one.
      isEverCalled |= status == fine;
    }
    EXPECT_TRUE(isEverCalled) << edit.name;
  }
}

// Whoever disposes of one track while all are changed finds the others changed, each of them once.
TEST(ProceduresOfClients, MayDisposeOfATrackWhileAllAreChanged) {
  EnterMovies();
  static Track gone;
  static int calls;
  const auto dispose = [](TimeValue, std::uint32_t, Word) {
    ++calls;
    // Emptied at the first call, so later calls have no track left to dispose of.
    DisposeMovieTrack(std::exchange(gone, nullptr));
  };
  KMInstallNextTaskNeededSoonerCallback(dispose, 600, 0, 0);
  // From 600 units: 100 deleted leave 500, 100 stretched to 200 make 700, 100 empty ones added
  // make 700, and twice the time scale makes 1200.
  constexpr struct {
    void (*change)(Movie movie);
    TimeValue duration;
  } changes[] = {
      {[](Movie movie) { DeleteMovieSegment(movie, 0, 100); }, 500},
      {[](Movie movie) { ScaleMovieSegment(movie, 0, 100, 200); }, 700},
      {[](Movie movie) { InsertEmptyMovieSegment(movie, 100, 100); }, 700},
      {[](Movie movie) { SetMovieTimeScale(movie, 1200); }, 1200},
  };
  for (const auto& each : changes) {
    // The track that disappears is once the first, once the middle and once the last, since its
    // removal moves those behind it.
    for (std::int32_t index = 1; index <= 3; ++index) {
      const Movie movie = NewMovie(newMovieActive);
      const MemoryTrack tracks[] = {{movie, 'vide', place}, {movie, 'vide', place}, {movie, 'vide', place}};
      for (const MemoryTrack& track : tracks) track.add({red}, 600);
      // Nothing is due after this turn, so the change has to report an earlier one.
      MoviesTask(nullptr, 0);
      gone = GetMovieIndTrack(movie, index);
      calls = 0;
      each.change(movie);
      EXPECT_GT(calls, 0);
      ASSERT_EQ(GetMovieTrackCount(movie), 2);
      // A track passed over would still have 600 after the deletion, and one changed twice would
      // have 400 instead of 500.
      for (std::int32_t i = 1; i <= 2; ++i)
        EXPECT_EQ(GetTrackDuration(GetMovieIndTrack(movie, i)), each.duration) << index;
      DisposeMovie(movie);
    }
  }
  ExitMovies();
}

TEST(ProceduresOfClients, MayEndWhatTheyAreCalledFor) {
  ASSERT_EQ(EnterMovies(), noErr);
  GetMainDevice();  // its pixels take long to make
  enum { fine, notCalled };
  for (const Caller& caller : callers) {
    for (const End& each : ends) {
      // The library may not be asked to end a controller or a window from a foreign thread.
      if (caller.isOnOtherThread && !each.isAnywhere) continue;
      const pid_t child = fork();
      if (child == 0) {
        alarm(patience);
        film = new Film;
        end = &each;
        caller.install();
        useFilm();
        _exit(wasCalled ? fine : notCalled);
      }
      int status = 0;
      ASSERT_EQ(waitpid(child, &status, 0), child);
      // Unlike with the edits, each pair has to call its procedure: `notCalled` gives a status
      // other than 0, as does a crash.
      EXPECT_EQ(status, fine) << caller.name << " ends " << each.name;
    }
  }
}

// A program frees what its procedures use as soon as DisposeMovie or ExitMovies returns, also inside of one of them.
TEST(ProceduresOfClients, AreNotCalledAfterOneOfThemHasEndedTheFilmOrTheLibrary) {
  ASSERT_EQ(EnterMovies(), noErr);
  GetMainDevice();  // its pixels take long to make
  enum { fine, notCalled, calledAfterwards };
  // Both free what procedures use, but the second one for the whole library.
  constexpr End either[] = {{"the movie", [] { DisposeMovie(film->movie); }},
                            {"the library", [] { ExitMovies(); }}};
  // Each number of calls let pass, from 0 to 15, comes twice, once for either end.
  for (int i = 0; i < 32; ++i) {
    const int before = i / 2;
    const End& each = either[i % 2];
    const pid_t child = fork();
    if (child == 0) {
      alarm(patience);
      film = new Film;
      end = &each;
      const Movie movie = film->movie;
      // Procedures of many kinds are installed together, so that the end falls into a different
      // one as `before` grows.
      SetMovieDrawingCompleteProc(movie, 1, ending<MovieDrawingCompleteUPP>, 0);
      SetMovieCoverProcs(movie, ending<MovieRgnCoverUPP>, ending<MovieRgnCoverUPP>, 0);
      GWorldPtr world = nullptr;
      KMNewGWorld(&world, 32, &place, nullptr, nullptr, 0);
      SetTrackGWorld(film->track, world, nullptr, ending<TrackTransferUPP>, 0);
      SetMovieUseTrackForTimeTableCallBack(movie, ending<UseThisTrackForTimeTableUPP>, 0);
      listen('audi', 'gain');
      listen('moov', 'ply?');
      callAt(callBackAtTime, 1, 50, 600);
      callAt(callBackAtRateChange);
      callAt(callBackAtTimeJump | callBackAtOnce);
      callAt(callBackAtDisposal | callBackAtOnce);
      // With the library go what belongs to no film, and a film whose turn comes later.
      if (&each != either) {
        // A callback on a time base of its own, so disposing of the film does not touch it.
        CallMeWhen(NewCallBack(NewTimeBase(), callBackAtDisposal | callBackAtOnce), ending<KMCallBackUPP>, 0,
                   0, 0, 0);
        const Movie next = NewMovie(newMovieActive);
        SetMovieDrawingCompleteProc(next, callDrawingCompleteAlways, ending<MovieDrawingCompleteUPP>, 0);
      }
      callsBefore = before;
      useFilm();
      // A call after the end outweighs the rest: it is reported although the procedure was also
      // called properly.
      _exit(callsAfterwards > 0 ? calledAfterwards : wasCalled ? fine : notCalled);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFEXITED(status)) << before;
    EXPECT_EQ(WEXITSTATUS(status), fine) << each.name << " ends in call " << before;
  }
}

// MoviesTask asks in the end whether a film is over, and only then it may be seen that it has gone round.
TEST(ProceduresOfClients, MayEndAFilmAtTheEndOfItsTurn) {
  EnterMovies();
  StoppedClock clock;
  const Movie movie = NewMovie(newMovieActive);
  const TimeBase base = GetMovieTimeBase(movie);
  // 300 of 600 is half a second.
  const TimeRecord stop{300, 600, nullptr};
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseLoops);
  static Movie ended;
  ended = nullptr;
  // The handle is written down before the disposal, to be compared and asked about afterwards, but
  // not followed.
  const auto endIt = [](KMCallBack, Word refCon) { DisposeMovie(ended = refCon.to<Movie>()); };
  CallMeWhen(NewCallBack(base, callBackAtTimeJump | callBackAtOnce), endIt, movie, 0, 0, 0);
  const auto takeLong = [](Movie, Word refCon) {
    // Called during the turn, this moves the clock by 0.7 seconds, past the stop at 0.5. The film
    // has not gone round when the turn begins but has when it ends.
    refCon.to<StoppedClock*>()->advance(0.7);
    return OSErr{noErr};
  };
  SetMovieDrawingCompleteProc(movie, callDrawingCompleteAlways, takeLong, &clock);
  SetMovieRate(movie, 1 << 16);
  MoviesTask(nullptr, 0);
  EXPECT_EQ(ended, movie);
  // The turn has to return properly although the film was disposed of within it.
  EXPECT_FALSE(isMovie(movie));
  ExitMovies();
}

// The media handler asks for the time, and only then it is seen that the film has gone round.
TEST(ProceduresOfClients, MayEndAFilmWhoseSpritesAreCounted) {
  EnterMovies();
  StoppedClock clock;
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack sprites(movie, 'sprt', place);
  const ComponentInstance handler = GetMediaHandler(sprites.media);
  const TimeBase base = GetMovieTimeBase(movie);
  const TimeRecord stop{300, 600, nullptr};
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseLoops);
  const auto endIt = [](KMCallBack, Word refCon) { DisposeMovie(refCon.to<Movie>()); };
  CallMeWhen(NewCallBack(base, callBackAtTimeJump | callBackAtOnce), endIt, movie, 0, 0, 0);
  SetMovieRate(movie, 1 << 16);
  // Past the stop at half a second, but no turn is given: the next call is the first to notice it.
  clock.advance(0.7);
  std::int16_t count = 0;
  // The handler goes with its film during this call, so it must answer with an error and not with
  // a count.
  EXPECT_NE(SpriteMediaCountSprites(handler, &count), noErr);
  EXPECT_FALSE(isMovie(movie));
  ExitMovies();
}

TEST(ProceduresOfClients, MayTakeALoudspeakerAwayWhileAnotherOneComes) {
  EnterMovies();
  static Movie movie;
  movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 8000, 1, 8000, tone(440, 8000));
  KMAudioContext contexts[2] = {};
  for (KMAudioContext& context : contexts)
    ASSERT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context), noErr);
  ASSERT_EQ(SetMovieAudioContext(movie, contexts[0]), noErr);
  // Settles what is due, so that the callback installed below hears of the change of the context.
  MoviesTask(nullptr, 0);
  static int calls;
  calls = 0;
  const auto takeAway = [](TimeValue, std::uint32_t, Word) {
    ++calls;
    // Runs inside the outer SetMovieAudioContext, which is just bringing the second context.
    SetMovieAudioContext(movie, nullptr);
  };
  KMInstallNextTaskNeededSoonerCallback(takeAway, 600, 0, 0);
  SetMovieAudioContext(movie, contexts[1]);
  EXPECT_GT(calls, 0);
  DisposeMovie(movie);
  for (KMAudioContext const context : contexts) {
    // Only the reference from the creation is left. A higher number would mean that the movie has
    // kept one of the contexts, a lower one that it has released one too often.
    EXPECT_EQ(MRGetRetainCount(context), 1);
    KMAudioContextRelease(context);
  }
  ExitMovies();
}
