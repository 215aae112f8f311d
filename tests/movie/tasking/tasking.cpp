/*
 * Checks what one pass over a movie does and in which order: synchronous tasks, turns of the
 * tracks, erasing, drawing, procedures of the client, importers. The tracks, a test importer and
 * the client procedures write words into one string, and most tests compare that string with the
 * expected course. It is reached through a global pointer that the fixture sets, so nothing may
 * write outside a test of the fixture. Many tests set fields of the movie records directly to
 * bring about a state, and put back what the end of the movie needs.
 */
#include "movie/tasking.h"

#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/controllers.h"
#include "movie/coverage.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"

namespace {

constexpr Rect square{0, 0, 10, 10};
// Points to the log of the running test. Procedures without captures can reach it only this way.
std::string* log_ = nullptr;

void note(const std::string& word) { *log_ += word + ' '; }

// A movie whose tracks write down what they are told, in the order in which it happens: "b:18" is a turn of
// the second track with these flags.
class Tasking : public ::testing::Test {
 protected:
  Tasking() { log_ = &log; }
  ~Tasking() override { log_ = nullptr; }

  // The task writes a letter, 'a' for track ID 1, and its flags in hexadecimal. Then it gives the
  // fixed answer, by which the test decides what the movie believes the track has done or wants.
  Track add(const PictureMovie& to, std::uint32_t answer = 0, std::uint8_t opacity = 1) {
    Track track = to.add(square, opacity);
    Scene& scene = to.scene(track);
    scene.log = &log;
    scene.task = [track, answer](std::uint32_t flags, TimeValue) {
      char word[20];
      std::snprintf(word, sizeof word, "%c:%x", static_cast<char>('a' + GetTrackID(track) - 1), flags);
      note(word);
      return answer;
    };
    return track;
  }
  Track add(std::uint32_t answer = 0, std::uint8_t opacity = 1) { return add(movie, answer, opacity); }
  std::string told() { return std::exchange(log, {}); }

  StoppedClock clock;
  // Destroyed after the movie, since the scenes keep its address.
  std::string log;
  PictureMovie movie;
};

struct TestImporter {
  TestImporter() {
    static const ComponentOperation operations[] = {{MovieImportIdleSelector, receiveCall<idle>}};
    // An importer that loads nothing. It notes each turn and reports the end or an error when the
    // static members say so.
    component = RegisterComponent({{'eat ', 'test', 'test', 0, 0}, 1, "Importer", operations});
  }
  ~TestImporter() { UnregisterComponent(component); }
  static OSErr idle(Word, std::uint32_t, std::uint32_t* did) {
    note("import");
    *did = finishes ? 0x40 : 0;
    return error;
  }
  // Enters an importer as if a file were still being loaded: makes the list if there is none and
  // appends an entry. The open instance goes to the movie, which has to close it when the importer
  // finishes.
  void addTo(Movie movie) const {
    Handle& list = (*movie)->importing.loadingImporters;
    if (!list) list = QRMemNewHandle(0);
    const LoadingImporter entry{OpenComponent(component), nullptr};
    QRMemPtrAndHand(&entry, list, sizeof entry);
  }
  Component component;
  // Static because the operation is. A test that sets them must reset them, or later importers
  // would end at once.
  static inline bool finishes = false;
  static inline OSErr error = noErr;
};

}  // namespace

TEST_F(Tasking, GoesThroughItsStagesInOrder) {
  const TestImporter importer;
  Track first = add(mediaTaskWantsIdleActions), back = add(mediaTaskDrew),
        front = add(mediaTaskNeedsDraw | mediaTaskDrew, 0);
  SetTrackPrecompositeFlags(first, precompositeFirst);
  SetTrackPrecompositeFlagsWithMask(back, precompositeIdle, precompositeIdle);
  // The first pass takes care of what a new movie needs before the procedures are installed, so it
  // does not show in the order below.
  MoviesTask(movie, 0);
  SetMovieCoverProcs(
      movie,
      [](Movie, RegionRecord**, Word) {
        note("erase");
        return OSErr{noErr};
      },
      nullptr, nullptr);
  SetMovieDrawingCompleteProc(
      movie, 0,
      [](Movie, Word) {
        note("complete");
        return OSErr{noErr};
      },
      nullptr);
  SetTrackGWorld(
      front, nullptr, nullptr,
      [](Track, Word) {
        note("transfer");
        return OSErr{noErr};
      },
      nullptr);
  const auto listener = [](Word, OSType, OSType property, Word) { note(property == 'nope' ? "nope" : "?"); };
  ASSERT_EQ(KMAddMoviePropertyListener(movie, 'moov', 'nope', listener, nullptr), noErr);
  (*movie.movie)->loading.nopeChanged = true;
  importer.addTo(movie);
  KMSyncTaskRecord task{};
  task.procedure = [](KMSyncTask) { note("sync"); };
  QueueSyncTask(&task);
  told();
  TrackCompositingChanged(back);
  // The test starts with another bit set: the result must be written over it, not added.
  std::uint32_t drew = 0x80;
  TaskMovie(movie, 0, &drew);
  EXPECT_EQ(drew, 1u);
  // The first track comes before the composition and is not among those drawn after the erasing.
  // The "clip" words follow from the changed compositing, and "sync" and "nope" from what was
  // queued and marked above. All of these are missing from the next pass.
  EXPECT_EQ(told(),
            "sync a:240 b:860 erase clip-b clip-c b:48 c:48 transfer complete idle-b idle-c import nope ");

  // Nothing has changed since, but all are due: what is new in the buffer is found out first.
  TaskMovie(movie, 0, &drew);
  EXPECT_EQ(told(), "a:240 b:860 b:60 c:60 erase b:48 c:48 transfer complete idle-b idle-c import ");
  // Of the tracks just the first gets a turn, and nothing is erased, drawn or transferred, but the
  // importer still goes on.
  TaskMovie(movie, movieTaskPrecompositeOnly, nullptr);
  EXPECT_EQ(told(), "a:240 import ");
}

TEST_F(Tasking, TellsTheTimeWithinWhatPlays) {
  Track track = add();
  TimeValue told = -1;
  std::uint32_t flags = 0;
  movie.scene(track).task = [&](std::uint32_t given, TimeValue time) {
    flags = given;
    told = time;
    return 0;
  };
  const struct {
    // A start of -1 means that no part is chosen, and then the end is that of the movie, 100.
    // Times beyond are told as 100. With a part from 10 to 20, the time 19 is still inside, while
    // 20 is already the end.
    TimeValue time, start, end, told;
    bool atEnd;
  } cases[] = {{50, -1, 0, 50, false},  {100, -1, 0, 100, true}, {150, -1, 0, 100, true},
               {19, 10, 20, 19, false}, {20, 10, 20, 20, true},  {20, 0, 20, 20, true}};
  // The time base would otherwise stop at the end of the movie, and 150 could not be reached.
  const TimeRecord far{1000, (*movie.movie)->timeScale, nullptr};
  SetTimeBaseStopTime((*movie.movie)->timeBase, &far);
  for (const auto& c : cases) {
    SetMovieTimeValue(movie, c.time);
    (*movie.movie)->activeSegment = {c.start, c.end};
    MoviesTask(movie, 0);
    EXPECT_EQ(told, c.told) << c.time;
    EXPECT_EQ((flags & mediaTaskAtEnd) != 0, c.atEnd) << c.time << " of " << c.start << "-" << c.end;
  }
}

TEST_F(Tasking, LeavesAloneWhatIsNotDue) {
  Track still = add(), other = add();
  // Puts off the media of a track for good, so that only a change can give it another turn.
  const auto wait = [](Track track) { KMIdleManagerSetNextIdleTimeNever((*(*track)->media)->idleManager); };
  MoviesTask(movie, 0);
  told();
  wait(still);
  MoviesTask(movie, 0);
  EXPECT_EQ(told(), "a:0 b:0 ") << "one that is due lets all have their turn";
  wait(other);
  {
    // Watches whether the pass asks for memory. A program may serve its movies very often, and a
    // pass with nothing due should cost little.
    const MemoryFailure failure(1);
    MoviesTask(movie, 0);
    EXPECT_FALSE(failure.happened()) << "it needs no memory for that";
  }
  EXPECT_EQ(told(), "");
  (*still)->coverage.redrawPending = true;
  MoviesTask(movie, 0);
  EXPECT_EQ(told(), "a:8 ") << "a movie that stands still draws what was invalidated";
  TaskMovie(movie, movieTaskMustDraw, nullptr);
  EXPECT_EQ(told(), "a:8 b:8 ");
}

TEST_F(Tasking, FollowsTheTrackThatShowsTheMovie) {
  const PictureMovie outer;
  Track parent = add(outer), track = add();
  MoviesTask(movie, 0);
  // The outer movie is local and ends before the one of the fixture, so this link is taken off
  // again on the last line.
  SetMovieParentTrack(movie.movie, parent);
  // Flags of the outer track are handed on to the tracks inside, hence the 10000 in every case.
  outer.scene(parent).flagsForMovieInside = 0x10000;
  // The same flags come from an inner track that does not draw directly as from a parent that does
  // not. The last digit, 8, appears only where the parent is neither direct nor opaque.
  const struct {
    bool directly, parentDirectly, opaque;
    const char* told;
  } cases[] = {{true, true, false, "a:10000 "},
               {true, false, true, "a:10040 "},
               {true, false, false, "a:10048 "},
               {false, true, true, "a:10040 "}};
  for (const auto& c : cases) {
    (*track)->coverage.drawsDirectly = c.directly;
    (*parent)->coverage.drawsDirectly = c.parentDirectly;
    (*parent)->coverage.opaque = c.opaque;
    told();
    MoviesTask(movie, 0);
    EXPECT_EQ(told(), c.told);
  }
  (*movie.movie)->space.parentTrack = {};
}

TEST_F(Tasking, DrawsNowhereWithoutAPort) {
  add(mediaTaskDrew, 0);
  // Once as usual and once with the composite buffer forbidden. Each time the movie is marked
  // dirty, so that the passes have a reason to draw although there is no port.
  for (const std::uint32_t flags : {0u, neverMakeCompositeBuffer}) {
    (*movie.movie)->port = nullptr;
    SetMovieCompositeBufferFlags(movie, flags);
    (*movie.movie)->coverage.dirty = true;
    MoviesTask(movie, 0);
    MoviesTask(movie, 0);
  }
  EXPECT_EQ(GetMoviesError(), noErr);
  (*movie.movie)->port = movie.port;
}

// Each turn costs 2 milliseconds on the stopped clock, so the limit given to MoviesTask decides
// how many movies one call serves.
TEST_F(Tasking, ServesMoviesInTurn) {
  const PictureMovie second, third, foreign;
  char name = '1';
  for (const PictureMovie* each :
       std::initializer_list<const PictureMovie*>{&movie, &second, &third, &foreign}) {
    Scene& scene = each->scene(add(*each));
    scene.log = nullptr;
    scene.task = [&, name](std::uint32_t, TimeValue) {
      note({name});
      clock.advance(0.002);
      return 0;
    };
    ++name;
  }
  // A bare pointer into the movie list, valid only as long as the list is not resized. No movie
  // may be made or disposed of while it is in use.
  auto* entries = reinterpret_cast<MovieListEntry*>(*GetMovieListFromGlobals_priv(nullptr));
  // Gives the fourth movie to another application, so calls for all movies must pass it over.
  const std::uint32_t own = std::exchange(entries[3].applicationID, 77);
  MoviesTask(nullptr, 0);
  MoviesTask(nullptr, 0);
  EXPECT_EQ(told(), "1 2 3 1 2 3 ");
  // With 3 milliseconds a call serves movies 1 and 2, after which 4 have gone. The next call goes
  // on with 3 and ends there, since the round is over. Four calls thus make two rounds.
  for (int i = 0; i < 4; ++i) MoviesTask(nullptr, 3);
  EXPECT_EQ(told(), "1 2 3 1 2 3 ");
  MoviesTask(nullptr, 1);
  SetMovieActive(second, false);
  EXPECT_EQ(told(), "1 ");
  // It would be the turn of movie 2, but that is inactive now, even when it is asked for by name,
  // so 3 follows.
  MoviesTask(nullptr, 1);
  MoviesTask(second, 0);
  EXPECT_EQ(told(), "3 ");
  // The entry must be its own again before the movie is disposed of.
  entries[3].applicationID = own;
}

TEST_F(Tasking, PlaysOnlySoundBehindALockedScreen) {
  const TestImporter importer;
  Track picture = add(), sound = add();
  (*(*sound)->media)->hasSoundCharacteristic = true;
  importer.addTo(movie);
  CheckCoverage_priv(movie, -1);
  told();
  TaskMovie(movie, movieTaskScreenLocked, nullptr);
  TaskMovie(movie, movieTaskScreenLocked, nullptr);
  // The change is told once, in the first of the two passes. Only the track with sound has turns,
  // and the importer waits.
  EXPECT_EQ(told(), "locked-a locked-b matrix-b b:400 b:400 ");
  // A pass behind a locked screen is none of the client's and must not record where the port's
  // origin is.
  EXPECT_FALSE((*movie.movie)->tasking.portOriginSaved);
  MoviesTask(movie, 0);
  // Compares just the first two words, 11 characters each with their spaces.
  EXPECT_EQ(told().substr(0, 22), "unlocked-a unlocked-b ");
  EXPECT_TRUE((*movie.movie)->tasking.portOriginSaved);

  // The frequent timer draws where the client did, wherever the origin is now.
  Rect seen{};
  movie.scene(picture).task = [&](std::uint32_t, TimeValue) {
    GetPortBounds(movie.port, &seen);
    return 0;
  };
  SetPort(movie.port);
  // The client has moved the origin since its last pass. During the timer's pass the track must
  // see the old one, 0, and afterwards the client must find its own, 30, again.
  SetOrigin(30, 40);
  TaskMovie(movie, movieTaskCheckPortOrigin, nullptr);
  EXPECT_EQ(seen.left, 0);
  GetPortBounds(movie.port, &seen);
  EXPECT_EQ(seen.left, 30);
}

// The library's timer serves it all the same, whatever others have drawn over it.
TEST_F(Tasking, GoesOnWhileTheProgramWaits) {
  const TestImporter importer;
  importer.addTo(movie);
  movie.scene(add()).task = [](std::uint32_t flags, TimeValue) {
    note(flags & movieTaskScreenLocked ? "locked" : "picture");
    return mediaTaskDrew;
  };
  CallMeWhen(
      NewCallBack(GetMovieTimeBase(movie), callBackAtRateChange), [](KMCallBack, Word) { note("callback"); },
      nullptr, 0, 0, 0);
  SetMovieRate(movie, 0x10000);
  // Paints over the movie and lets the event loop run, so that any turn comes from the timer and
  // not from the program. This is done before the program's first pass and again after it.
  const auto tellsAfterDrawing = [&](std::initializer_list<const char*> words) {
    SetPort(movie.port);
    PaintRect(&square);
    RunEventLoop(0.1);
    const std::string heard = told();
    EXPECT_EQ(heard.find("locked"), heard.npos);
    for (const char* word : words) EXPECT_NE(heard.find(word), heard.npos) << word;
  };
  tellsAfterDrawing({"callback", "picture", "import"});
  MoviesTask(movie, 0);
  tellsAfterDrawing({"picture", "import"});
}

TEST_F(Tasking, LetsImportersLoadOn) {
  const TestImporter importer;
  importer.addTo(movie);
  importer.addTo(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(told(), "import import ");
  // Both importers end with an error. The list must be gone and the instances closed, but the
  // error stays in the movie for the client to find.
  TestImporter::finishes = true;
  TestImporter::error = memFullErr;
  MoviesTask(movie, 0);
  TestImporter::finishes = false;
  TestImporter::error = noErr;
  EXPECT_EQ(told(), "import import ");
  EXPECT_EQ((*movie.movie)->importing.loadingImporters, nullptr);
  EXPECT_EQ((*movie.movie)->importing.error, memFullErr);
  EXPECT_EQ(CountComponentInstances(importer.component), 0);
  MoviesTask(movie, 0);
  EXPECT_EQ(told(), "");
}

// Whoever is called during a pass may call back, and dispose of what is just being served.
TEST_F(Tasking, SurvivesWhatClientsDo) {
  Track track = add();
  movie.scene(track).log = nullptr;
  // A pass inside a pass over the same movie must do nothing. Otherwise the task would call itself
  // without end.
  movie.scene(track).task = [&](std::uint32_t, TimeValue) {
    note("in");
    MoviesTask(movie, 0);
    TaskMovie(movie, 0, nullptr);
    return mediaTaskDrew;
  };
  MoviesTask(movie, 0);
  EXPECT_EQ(told(), "in ");

  constexpr auto disposeMovie = [](Movie doomed, Word) {
    DisposeMovie(doomed);
    return OSErr{noErr};
  };
  // Each way has the movie or a track disposed of from another kind of procedure, and so at
  // another point of the pass. After every such call the pass must look whether what it serves
  // still exists.
  const std::function<void(Movie, Track back, Track front)> ways[] = {
      [=](Movie doomed, Track, Track) { SetMovieDrawingCompleteProc(doomed, 0, disposeMovie, nullptr); },
      [](Movie doomed, Track, Track) {
        const auto dispose = [](Movie uncovered, RegionRecord**, Word) {
          return DisposeMovie(uncovered), OSErr{noErr};
        };
        SetMovieCoverProcs(doomed, dispose, nullptr, nullptr);
      },
      [](Movie doomed, Track, Track front) {
        const auto dispose = [](Movie uncovered, RegionRecord**, Word) {
          return DisposeMovie(uncovered), OSErr{noErr};
        };
        // A pass first, so that the tracks cover something. Disabling both then uncovers it, and
        // the cover procedures are called in the next pass.
        TaskMovie(doomed, 0, nullptr);
        SetMovieCoverProcs(doomed, dispose, dispose, nullptr);
        for (Track track : {GetMovieIndTrack(doomed, 1), front}) SetTrackEnabled(track, false);
      },
      [](Movie doomed, Track, Track) {
        const auto disposeFirst = [](Movie uncovered, RegionRecord**, Word) {
          // Only while there are two tracks, so that one remains however often the procedure is
          // called.
          if (GetMovieTrackCount(uncovered) == 2) DisposeMovieTrack(GetMovieIndTrack(uncovered, 1));
          return OSErr{noErr};
        };
        SetMovieCoverProcs(doomed, disposeFirst, nullptr, nullptr);
      },
      [](Movie, Track, Track front) {
        const auto dispose = [](Track drawn, Word) { return DisposeMovie((*drawn)->movie), OSErr{noErr}; };
        SetTrackGWorld(front, nullptr, nullptr, dispose, nullptr);
      },
      [](Movie doomed, Track, Track) {
        KMCallBack callBack = NewCallBack(GetMovieTimeBase(doomed), callBackAtRateChange);
        CallMeWhen(
            callBack, [](KMCallBack, Word reference) { DisposeMovie(reference.to<Movie>()); }, doomed, 0, 0,
            0);
        ExecuteCallBack(callBack);
      },
      [](Movie, Track back, Track) {
        const auto dispose = [](Track drawn, Word) { return DisposeMovieTrack(drawn), OSErr{noErr}; };
        SetTrackGWorld(back, nullptr, nullptr, dispose, nullptr);
      },
  };
  for (const auto& arrange : ways) {
    const PictureMovie other;
    Track back = add(other, mediaTaskDrew, 0), front = add(other, mediaTaskDrew, 0);
    arrange(other, back, front);
    // An empty master pointer means that the movie is gone.
    for (int i = 0; i < 2 && *other.movie; ++i) TaskMovie(other, 0, nullptr);
    // Either the movie is gone or one track is left. With two tracks the procedure was never
    // called and the case would prove nothing. The number printed is the index of the way.
    EXPECT_TRUE(!*other.movie || GetMovieTrackCount(other) == 1) << &arrange - ways;
  }
}

TEST(Tasks, OfMoviesThatAreGone) {
  const PictureMovie movie;
  Movie gone = NewMovie(0);
  DisposeMovie(gone);
  for (const auto& call : std::vector<std::function<void()>>{
           [=] { MoviesTask(gone, 0); }, [] { TaskMovie(nullptr, 0, nullptr); }, [=] { IsMovieDone(gone); },
           [=] { SetMovieActive(gone, true); }, [=] { PlayMoviePreview(gone, nullptr, nullptr); },
           [=] { PrerollMovie(gone, 0, 0); }, [=] { PrePrerollMovie(gone, 0, 0, nullptr, nullptr); },
           [=] { AbortPrePrerollMovie(gone, 0); }}) {
    // An error left by the call before would otherwise hide one that reports nothing.
    ClearMoviesStickyError();
    call();
    EXPECT_EQ(GetMoviesError(), invalidMovie);
  }
}
