// Active movies, previews, and getting ready to play.
#include "host/clock.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/kinemo.h"
#include "movie/activation.h"
#include "movie/records.h"
#include "tests/movie/pictures.h"
#include "tests/support/test_sound.h"

namespace {

// 1.0 in 16.16 fixed point.
constexpr Fixed normalSpeed = 0x10000;

// A movie with two enabled tracks and a disabled one, which write what they are told into one log.
// One pass is made and the log emptied before each test, so that it holds just what the test
// causes.
class Preroll : public ::testing::Test {
 protected:
  Preroll() {
    for (Track track : {first, second, disabled}) movie.scene(track).log = &log;
    SetTrackEnabled(disabled, false);
    MoviesTask(movie, 0);
    log.clear();
  }
  // Hands the log over and empties it, so each check sees what has come since the last one.
  std::string told() { return std::exchange(log, {}); }
  MovieType& record() { return **movie.movie; }

  StoppedClock clock;
  // Declared before the movie and so destroyed after it, because the scenes keep its address.
  std::string log;
  PictureMovie movie;
  Track first = movie.add({0, 0, 9, 9}), second = movie.add({0, 10, 9, 19}),
        disabled = movie.add({0, 0, 9, 9});
};

}  // namespace

TEST_F(Preroll, PreparesTheMediaForATimeAndARate) {
  SetMoviePreferredRate(movie, 2 * normalSpeed);
  const struct {
    // A rate of 0 stands for the preferred one, here twice the normal. So does 1, which is 1/65536
    // as a fixed number. Other rates are used as given, backward ones too.
    Fixed asked, used;
  } cases[] = {
      {0, 2 * normalSpeed}, {1, 2 * normalSpeed}, {normalSpeed, normalSpeed}, {-normalSpeed, -normalSpeed}};
  for (const auto& c : cases) {
    EXPECT_EQ(PrerollMovie(movie, 30, c.asked), noErr);
    EXPECT_EQ(record().preroll.rate, c.used) << c.asked;
    EXPECT_EQ(record().preroll.time, 30);
    EXPECT_EQ(GetTimeBasePrerollRate(record().timeBase), c.used);
    // All media are asked to get ready before the first is told that it is over. The disabled
    // third track hears nothing.
    EXPECT_EQ(told(), "preroll-a preroll-b prerolled-a prerolled-b ");
  }
  // An error of the first track does not keep the second from its turn. It is returned at the end
  // and stays as the movie error.
  movie.scene(first).prerollError = memFullErr;
  EXPECT_EQ(PrerollMovie(movie, 30, 0), memFullErr);
  EXPECT_EQ(GetMoviesError(), memFullErr);
  EXPECT_EQ(told(), "preroll-a preroll-b prerolled-a prerolled-b ");
  // A movie that is made inactive loses what was prepared.
  SetMovieActive(movie, false);
  EXPECT_EQ(record().preroll.rate, 0);
}

TEST_F(Preroll, WaitsForTheSoundDevice) {
  useTestSound();
  const Owned<KMAudioContext> context(newTestContext());
  ASSERT_EQ(SetMovieAudioContext(movie, context), noErr);
  // Measures on the stopped clock, where only time that is waited counts. That is why exactly 0
  // can be expected when the device runs.
  const auto seconds = [&] {
    const std::uint64_t before = HostNanoseconds();
    EXPECT_EQ(PrerollMovie(movie, 0, 0), noErr);
    return static_cast<double>(HostNanoseconds() - before) / 1e9;
  };
  EXPECT_EQ(seconds(), 0);
  EXPECT_EQ(record().clock.extraRootStarts, 1);
  // A device that does not get going is given three seconds, and then the preroll ends without an
  // error.
  testSound.deviceRuns = false;
  EXPECT_NEAR(seconds(), 3, 0.01);
  testSound.deviceError = paramErr;
  EXPECT_EQ(PrerollMovie(movie, 0, 0), paramErr);
  // If the start itself fails, nothing is waited for and no error is returned, although
  // deviceError is still set.
  testSound.rootStart = paramErr;
  EXPECT_EQ(seconds(), 0);
  record().sound.rateFixed = true;
  EXPECT_EQ(seconds(), 0);
  // Five prerolls were made. The three in which the start succeeded count, while the failed one
  // and the one with a fixed rate do not.
  EXPECT_EQ(record().clock.extraRootStarts, 3);
}

// --- Pre-preroll, with a media handler that answers when the test says so

namespace {

// What a handler needs to answer later: itself, the procedure to call and the movie to name.
struct Waiting {
  ComponentInstance handler;
  MoviePrePrerollCompleteUPP done;
  Movie movie;
  void answer(OSErr error) const { done(handler, error, movie); }
};
// The operations are static functions without a place for state of a test, so it is kept here. The
// constructor of SlowHandler resets it.
std::vector<Waiting> waiting;
std::string calls;
OSErr beginResult = noErr;
bool answersAtOnce = false;
OSErr answerAtOnce = noErr;

struct SlowHandler {
  SlowHandler() {
    waiting.clear();
    calls.clear();
    beginResult = answerAtOnce = noErr;
    answersAtOnce = false;
    static const ComponentOperation operations[] = {
        {MediaHandlerInitSelector, receiveCall<init>},
        {MediaGetMovieCompleteSelector, receiveCall<complete>},
        {MediaPrePrerollBeginSelector, receiveCall<begin>},
        {MediaPrePrerollCancelSelector, receiveCall<cancel>},
        {MediaMoviesTaskSelector, receiveCall<task>},
        {openComponentSelector, receiveCall<open>},
    };
    component =
        RegisterComponent({{'mhlr', 'slow', 'test', componentIsThreadSafe, 0}, 1, "Slow", operations});
  }
  ~SlowHandler() { UnregisterComponent(component); }
  static OSErr open(Word, ComponentInstance instance) {
    // Each instance is its own storage, so the calls below get the instance as their first
    // argument and can name themselves when they answer.
    SetComponentInstanceStorage(instance, instance);
    return noErr;
  }
  static OSErr init(Word, Media, Handle, OSType) { return noErr; }
  static OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
  static OSErr begin(ComponentInstance self, TimeValue, Fixed, MoviePrePrerollCompleteUPP done, Movie movie) {
    calls += "begin ";
    // A handler that refuses is not put on the list and never answers.
    if (beginResult != noErr) return beginResult;
    waiting.push_back({self, done, movie});
    // The answer comes before the call has returned, which the caller has to bear.
    if (answersAtOnce) waiting.back().answer(answerAtOnce);
    return noErr;
  }
  static OSErr cancel(ComponentInstance, Word) {
    // The entry stays on the list, so a test can still send an answer that comes too late.
    calls += "cancel ";
    return noErr;
  }
  // Answers in its next turn.
  static OSErr task(ComponentInstance self, std::uint32_t, std::uint32_t*, TimeValue, const TimeRecord*) {
    // Goes through a copy, because the answer calls out and the list might change. Entries are not
    // taken off, so a handler answers again at every turn.
    for (const Waiting& each : std::vector(waiting)) {
      if (each.handler == self) each.answer(answerAtOnce);
    }
    return noErr;
  }
  Component component;
};

// Writes the letter that was given as reference, then the error: 'C' with memFullErr becomes
// "C-108 ".
void tell(Movie, OSErr error, Word name) {
  calls += static_cast<char>(name.to<int>());
  calls += std::to_string(error) + ' ';
}

class PrePreroll : public ::testing::Test {
 protected:
  PrePreroll() {
    EnterMovies();
    movie = NewMovie(newMovieActive);
    for (int i = 0; i < 2; ++i) {
      Track track = NewMovieTrack(movie, 0, 0, 0);
      EXPECT_NE(NewTrackMedia(track, 'slow', 600, nullptr, 0), nullptr);
    }
  }
  ~PrePreroll() override {
    DisposeMovie(movie);
    ExitMovies();
  }
  std::string told() { return std::exchange(calls, {}); }

  // Declared before the movie, so the component is registered before the constructor makes media
  // of its type, and is unregistered after the movie is gone.
  SlowHandler handler;
  Movie movie = nullptr;
};

}  // namespace

TEST_F(PrePreroll, EndsWithTheLastMediaOrTheFirstError) {
  // With a procedure to call, 1 says that the end is still to come. It comes with the second
  // answer, and a repeated answer is ignored.
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'A'), 1);
  waiting[0].answer(noErr);
  EXPECT_EQ(told(), "begin begin ");
  waiting[1].answer(noErr);
  waiting[1].answer(noErr);
  EXPECT_EQ(told(), "A0 ");

  waiting.clear();
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'B'), 1);
  // A new request ends the one that waits: its media are cancelled and B hears -1, all before C
  // begins.
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'C'), 1);
  EXPECT_EQ(told(), "begin begin cancel cancel B-1 begin begin ");
  // Entries 2 and 3 belong to C. The first error cancels the other one and is reported at once, so
  // the answer of entry 3 comes too late and changes nothing.
  waiting[2].answer(memFullErr);
  waiting[3].answer(noErr);
  EXPECT_EQ(told(), "cancel C-108 ");
  AbortPrePrerollMovie(movie, -5);
  EXPECT_EQ(told(), "") << "nothing waits";
  PrePrerollMovie(movie, 0, normalSpeed, tell, 'D');
  AbortPrePrerollMovie(movie, -5);
  EXPECT_EQ(told(), "begin begin cancel cancel D-5 ");
}

TEST_F(PrePreroll, MayBeOverAtOnce) {
  beginResult = paramErr;
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'A'), noErr);
  EXPECT_EQ(told(), "begin begin A0 ") << "who has nothing to fetch is not waited for";
  beginResult = noErr;
  answersAtOnce = true;
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'B'), noErr);
  EXPECT_EQ(told(), "begin begin B0 ");
  // The first error ends it within the call, and the second track is not even asked to begin.
  answerAtOnce = memFullErr;
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, tell, 'C'), noErr);
  EXPECT_EQ(told(), "begin C-108 ");
}

TEST_F(PrePreroll, ServesTheMovieWhileAClientWaits) {
  // Without a procedure the call returns only when all is over. The handlers answer in their
  // turns, so it has to serve the movie meanwhile, or it would wait for ever.
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, nullptr, nullptr), noErr);
  EXPECT_EQ(waiting.size(), 2u);
  answerAtOnce = memFullErr;
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, nullptr, nullptr), memFullErr);
  // Holds for a movie that is not active too, which an ordinary pass leaves alone.
  SetMovieActive(movie, false);
  answerAtOnce = noErr;
  EXPECT_EQ(PrePrerollMovie(movie, 0, normalSpeed, nullptr, nullptr), noErr);
}

TEST_F(Preroll, IsLostWithAllThatAMovieShows) {
  told();
  SetMovieActive(movie, true);
  EXPECT_EQ(told(), "") << "it is active";
  SetMovieActive(movie, false);
  EXPECT_EQ(told(), "disable-a disable-b ");
  EXPECT_EQ(record().space.displayRgn, nullptr);
  EXPECT_EQ(record().space.compositeRgn, nullptr);
  // The pass tells the tracks nothing, as the log after it starts with "enable-a".
  MoviesTask(movie, 0);
  SetMovieActive(movie, true);
  EXPECT_EQ(told(), "enable-a enable-b ");
}

TEST_F(Preroll, PlaysThePreview) {
  // From 20 on for 30 units, so the preview ends at 50.
  SetMoviePreviewTime(movie, 20, 30);
  int calls = 0;
  // The procedure gets a single reference, so what it needs is bundled here and passed by address.
  const std::pair<StoppedClock&, int&> playing(clock, calls);
  // Each call moves the clock by 0.01 seconds, or 6 units. The 30 units take about five calls, and
  // the limits below leave room for a few more or less.
  const auto advance = [](Word reference) {
    const auto& [stopped, count] = *reference.to<decltype(playing)*>();
    stopped.advance(0.01);
    ++count;
    return false;
  };
  SetMovieTimeValue(movie, 5);
  PlayMoviePreview(movie, advance, &playing);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 50);
  EXPECT_EQ(record().playMode, playsMovie);
  EXPECT_GT(calls, 2);
  EXPECT_LT(calls, 9);
  PlayMoviePreview(
      movie, [](Word) { return true; }, nullptr);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 20) << "stopped at once";

  // The preview must end although the time base loops, and the flag must be there again
  // afterwards.
  SetTimeBaseFlags(record().timeBase, timeBaseLoops);
  PlayMoviePreview(movie, advance, &playing);
  EXPECT_EQ(GetTimeBaseFlags(record().timeBase), timeBaseLoops);
  SetTimeBaseFlags(record().timeBase, 0);

  // A movie that was playing goes back to its time and goes on. One that stood stays where the
  // preview ended, as above.
  for (const TimeValue time : {5, 70}) {
    SetMovieTimeValue(movie, time);
    SetMovieRate(movie, normalSpeed);
    PlayMoviePreview(movie, advance, &playing);
    EXPECT_EQ(GetMovieTime(movie, nullptr), time);
    EXPECT_EQ(GetMovieRate(movie), normalSpeed);
  }
  SetMoviePreviewTime(movie, 20, 0);
  calls = 0;
  PlayMoviePreview(movie, advance, &playing);
  EXPECT_EQ(calls, 0) << "there is none";
}

// What its procedure uses may have gone with the movie.
TEST_F(Preroll, EndsThePreviewWithItsMovie) {
  SetMoviePreviewTime(movie, 20, 30);
  static int calls;
  calls = 0;
  const auto dispose = [](Word disposed) {
    // The first call disposes of the movie. The limit of five ends the loop if the procedure
    // should be called again all the same.
    if (++calls == 1) DisposeMovie(disposed.to<Movie>());
    return calls == 5;
  };
  PlayMoviePreview(movie, dispose, movie.movie);
  EXPECT_EQ(calls, 1);
}

TEST_F(Preroll, LetsSoundPlayUnheard) {
  Track track = NewMovieTrack(movie, 0, 0, 0x100);
  ASSERT_NE(NewTrackMedia(track, 'soun', 44100, nullptr, 0), nullptr);
  // An inactive movie draws nothing, yet its time has to run: 0.1 seconds are 60 units.
  SetMovieActive(movie, false);
  StartMovie(movie);
  EXPECT_EQ(GetMoviesError(), noErr);
  EXPECT_EQ(GetMovieRate(movie), normalSpeed);
  clock.advance(0.1);
  MoviesTask(movie, 0);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 60);
}
