/*
 * Starts, stops and sets a movie and checks its time, its rate and what its media handler and
 * sound are told. The fixture puts one track on a clock that the test advances by seconds, so
 * movie time can be worked out exactly: at 600 units a second and double rate, one second is 1200.
 * Changes made through the movie reach the handler at once, while those made on the time base or
 * the clock's thread wait for KMDoCallBacks. Reading the handler's record empties it, so each
 * check sees just what happened since the last.
 */
#include "movie/movie_time.h"

#include "host/mirel/owned.h"
#include "host/service_role.h"
#include "host/testing/clock.h"
#include "kinemo/editing.h"
#include "kinemo/movie_sound.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/movie_visuals.h"
#include "kinemo/visual_contexts.h"
#include "movie/records.h"
#include "tests/movie/test_clock.h"
#include "tests/movie/test_handler.h"
#include "tests/support/test_sound.h"

namespace {

using SoundCalls = TestSound::Calls;

// A movie of ten seconds on a clock that the test turns.
class MovieTime : public testing::Test {
 protected:
  // The stop time is 6000 units at 600 a second. The last line throws away what the handler heard
  // during the setup.
  MovieTime() {
    track = movie.addMedia();
    const TimeRecord stop{6000, 600, nullptr};
    SetTimeBaseStopTime(GetMovieTimeBase(movie), &stop);
    SetMovieMasterClock(movie, clock.component, nullptr);
    handler.told();
  }

  // The clock and the handler are declared before the movie, so they are destroyed after it.
  TestClock clock;
  TestHandler handler;
  TestMovie movie;
  Track track = nullptr;
};

}  // namespace

TEST_F(MovieTime, RunsAtItsRate) {
  SetMoviePreferredRate(movie, 2 * normalSpeed);
  StartMovie(movie);
  EXPECT_TRUE(GetMovieActive(movie));
  EXPECT_EQ(GetMovieRate(movie), 2 * normalSpeed);
  EXPECT_EQ(GetMovieEffectiveRate(movie), 2 * normalSpeed);
  EXPECT_EQ(handler.told(), "enable rate131072");
  // Setting the rate that the movie already has must tell the handler nothing.
  SetMovieRate(movie, 2 * normalSpeed);
  EXPECT_EQ(handler.told(), "");
  clock.advance(1);
  TimeRecord time{};
  EXPECT_EQ(GetMovieTime(movie, &time), 1200);
  EXPECT_EQ(time.scale, 600);
  StopMovie(movie);
  // The stop was told directly. The time base's own callback for the same change must not tell it
  // a second time.
  KMDoCallBacks();
  EXPECT_EQ(handler.told(), "rate0") << "each change is told once";
  clock.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 1200);
}

TEST_F(MovieTime, FollowsItsTimeBase) {
  SetTimeBaseRate(GetMovieTimeBase(movie), normalSpeed);
  // The movie does not ask its time base for the rate. It learns of the change in KMDoCallBacks,
  // and until then reports the old one.
  EXPECT_EQ(GetMovieRate(movie), 0);
  KMDoCallBacks();
  EXPECT_EQ(GetMovieRate(movie), normalSpeed);
  EXPECT_EQ(handler.told(), "rate65536");
  SetTimeBaseValue(GetMovieTimeBase(movie), 300, 600);
  (*movie)->coverage.dirty = false;
  KMDoCallBacks();
  EXPECT_EQ(handler.told(), "time");
  EXPECT_TRUE((*movie)->coverage.dirty);
}

TEST_F(MovieTime, CanBeSet) {
  // The rows build on each other, as the clock stands still and the movie stays where the last row
  // put it. Coverage becomes dirty when a jump goes against the direction of play: from 3000 to
  // 1000 forward, or from 600 to 2000 backward. A rate of 0 counts as forward.
  struct {
    TimeValue to;
    Fixed rate;
    bool dirty;
  } const cases[] = {{3000, normalSpeed, false}, {1000, normalSpeed, true},  {500, 0, true}, {600, 0, false},
                     {2000, -normalSpeed, true}, {1000, -normalSpeed, false}};
  for (const auto& c : cases) {
    SetMovieRate(movie, c.rate);
    (*movie)->coverage.dirty = false;
    handler.told();
    SetMovieTimeValue(movie, c.to);
    KMDoCallBacks();
    EXPECT_EQ(GetMovieTime(movie, nullptr), c.to);
    EXPECT_EQ((*movie)->coverage.dirty, c.dirty) << c.to;
    EXPECT_EQ(handler.told(), "time");
  }
  SetMovieRate(movie, 0);
  GoToEndOfMovie(movie);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 6000);
  GoToBeginningOfMovie(movie);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 0);
}

// "Back ten seconds" in the first second must not let it wait.
TEST_F(MovieTime, GoesOnAtOnceFromAnEndThatItWasSetBeyond) {
  StartMovie(movie);
  // This is 9 seconds before the start. The time is held at 0, so one second later the movie is at
  // 600; left at -5400 it would have had to run for 9 seconds first. Playing backward from 9000 it
  // is held at 6000 in the same way.
  SetMovieTimeValue(movie, -5400);
  clock.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 600);
  SetMovieRate(movie, -normalSpeed);
  SetMovieTimeValue(movie, 9000);
  clock.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 5400);
}

// The clock counts 1000 a second.
TEST_F(MovieTime, ComesToAMomentThatItsClockCannotTell) {
  // One tick of the clock is then 30 units. The picture at 1001 lies between the ticks at 990 and
  // 1020. A time read back below 1001 would still belong to the picture before it, so the result
  // may be later, by less than one tick, but not earlier.
  SetMovieTimeScale(movie, 30000);
  for (TimeValue picture = 1001; picture < 20 * 1001; picture += 1001) {
    SetMovieTimeValue(movie, picture);
    EXPECT_GE(GetMovieTime(movie, nullptr), picture);
    EXPECT_LT(GetMovieTime(movie, nullptr), picture + 30);
  }
}

// Callbacks that run at once are called there, while the movie's own thread reads its media.
TEST_F(MovieTime, CanBeSetOnTheClocksThread) {
  // The role lasts as long as the local object, so the change runs as if on the clock's thread,
  // and the handler is not called from there.
  const auto onClocksThread = [](const auto& change) {
    const ServiceThreadRole clock;
    change();
  };
  StartMovie(movie);
  handler.told();
  onClocksThread([&] {
    SetMovieTimeValue(movie, 1200);
    SetMovieRate(movie, 2 * normalSpeed);
    EXPECT_EQ(GetMovieRate(movie), 2 * normalSpeed);
  });
  EXPECT_EQ(handler.told(), "") << "on that thread";
  // The new time and rate hold at once, although the handler has not heard of them: 1200 and one
  // second at double rate make 2400.
  clock.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 2400);
  KMDoCallBacks();
  EXPECT_EQ(handler.told(), "time rate131072");

  onClocksThread([&] { StopMovie(movie); });
  // The stop is still waiting to be told when the movie starts again. When it is delivered it must
  // not halt the movie, which goes on from 2400 at its preferred rate to 3000.
  StartMovie(movie);  // before the movie has heard of that
  KMDoCallBacks();
  clock.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 3000);
}

TEST_F(MovieTime, ForgetsAPrerollForAnotherTime) {
  // Plants a preroll for 600 and reports whether it outlives setting the movie's time. A rate of 0
  // stands for no preroll.
  const auto prerollIsLeftAfter = [&](TimeValue time) {
    (*movie)->preroll.rate = normalSpeed;
    (*movie)->preroll.time = 600;
    SetMovieTimeValue(movie, time);
    return (*movie)->preroll.rate != 0;
  };
  SetMovieTimeValue(movie, 600);
  EXPECT_TRUE(prerollIsLeftAfter(600));
  EXPECT_FALSE(prerollIsLeftAfter(1200));
}

// A client that was shown the picture of some movie time.
class Viewer {
 public:
  explicit Viewer(Movie movie) {
    EXPECT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context_.out()), noErr);
    EXPECT_EQ(SetMovieVisualContext(movie, context_), noErr);
    KMImageQueueConnect(queue_, context_);
  }
  // The queue goes before the context it is connected to, which is released with the members
  // afterwards.
  ~Viewer() { KMImageQueueDispose(queue_); }

  // Queues a picture for the given time and takes it out of the context again. The check on the
  // copy makes sure that it really was handed over, as the tests depend on that.
  void sees(TimeValue time) const {
    Owned<VIPixelBufferRef> picture, copy;
    VIPixelBufferCreate(nullptr, 1, 1, 32, nullptr, picture.out());
    const TimeRecord record{time, 600, nullptr};
    KMImageQueueEnqueue(queue_, picture, &record, imageIsDue);
    KMVisualContextCopyImageForTime(context_, nullptr, nullptr, copy.out());
    EXPECT_NE(copy, nullptr);
  }

 private:
  Owned<KMVisualContext> context_;
  const KMImageQueue queue_ = KMImageQueueCreate();
};

TEST_F(MovieTime, StopsAtThePictureThatIsShown) {
  const Viewer viewer(movie);
  // The movie's own time is 600 at each stop. Forward, it ends at the later of that and one unit
  // after the picture shown, so 1000 gives 1001 and 100 gives 600. Backward, it ends at the
  // earlier of 600 and the picture's time.
  struct {
    Fixed rate;
    TimeValue shown, expected;
  } const cases[] = {{normalSpeed, 1000, 1001},
                     {normalSpeed, 100, 600},
                     {-normalSpeed, 100, 100},
                     {-normalSpeed, 1000, 600}};
  for (const auto& c : cases) {
    // Starts 60 units before 600, or after it when playing backward; the tenth of a second below
    // covers them.
    SetMovieTimeValue(movie, 600 - c.rate / normalSpeed * 60);
    SetMovieRate(movie, c.rate);
    clock.advance(0.1);
    viewer.sees(c.shown);
    StopMovie(movie);
    EXPECT_EQ(GetMovieTime(movie, nullptr), c.expected);
  }
}

TEST_F(MovieTime, LeadsTheSound) {
  useTestSound();
  // Positions are expected in samples at 8000 a second, without the half: 3 seconds are 24000, not
  // 24001.
  testSound.deviceFormat.sampleRate = 8000.5;
  const Owned<KMAudioContext> context(newTestContext());
  ASSERT_EQ(SetMovieAudioContext(movie, context), noErr);
  const auto sound = [] { return testSound.told(); };
  // Drops what the sound was told while the context was attached.
  sound();
  testSound.overloads = 7;
  SetMovieTimeValue(movie, 600);
  EXPECT_EQ(sound(), SoundCalls{}) << "it stands still";
  SetMovieRate(movie, 2 * normalSpeed);
  EXPECT_EQ(sound(), (SoundCalls{{'rate', 2}, {'strt', 8000}}));
  EXPECT_EQ((*movie)->clock.overloadCountBase, 7u);
  clock.advance(1);
  // The sound gets the size of the rate without its sign. As it is already running, it is set to a
  // new position instead of being started.
  SetMovieRate(movie, -2 * normalSpeed);
  EXPECT_EQ(sound(), (SoundCalls{{'rate', 2}, {'rset', 24000}}));
  SetMovieTimeValue(movie, 1200);
  EXPECT_EQ(sound(), (SoundCalls{{'rset', 16000}}));
  testSound.overloads = 10;
  // Three overloads came while the movie played, from 7 to 10. The count is kept across the pause:
  // on the next start the base moves to 47, so that the forty in between do not show.
  SetMovieRate(movie, 0);
  EXPECT_EQ(sound(), (SoundCalls{{'stop', 0}}));
  testSound.overloads = 50;  // forty more while the movie stood still
  (*movie)->sound.rateFixed = true;
  // The rate falls from 2 to 1, but as it is marked as fixed the sound hears of the start alone.
  SetMovieRate(movie, normalSpeed);
  EXPECT_EQ(sound(), (SoundCalls{{'strt', 16000}}));
  EXPECT_EQ(testSound.overloads - (*movie)->clock.overloadCountBase, 3u);
  SetMovieRate(movie, 0);
}

TEST_F(MovieTime, TakesTheClockOfItsMedia) {
  ComponentInstance own = OpenComponent(clock.component);
  EXPECT_FALSE((*movie)->clock.usesDefaultClock);
  handler.clock = own;
  SetMovieTimeValue(movie, 900);
  // The handler's clock replaces the one the fixture had set, and the time of 900 must come
  // through the exchange unchanged.
  ChooseMovieClock(movie, 0);
  EXPECT_EQ(GetTimeBaseMasterClock(GetMovieTimeBase(movie)), own);
  EXPECT_EQ((*movie)->clock.source, Word(track));
  EXPECT_EQ(GetMovieTime(movie, nullptr), 900);

  // The clock came from this media, so the movie has to give it up here and fall back to the
  // default one. Just then can the test close it.
  DisposeTrackMedia(GetTrackMedia(track));
  EXPECT_TRUE((*movie)->clock.usesDefaultClock);
  EXPECT_NE(GetTimeBaseMasterClock(GetMovieTimeBase(movie)), own);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 900);
  CloseComponent(own);
}

TEST_F(MovieTime, StaysWithItsMasterWhenItsSoundComesBack) {
  const TimeBase master = NewTimeBase();
  SetMovieMasterTimeBase(movie, master, nullptr);
  handler.clock = OpenComponent(clock.component);
  // A movie that follows another time base keeps it, even when its media offers a clock.
  ChooseMovieClock(movie, 0);
  EXPECT_EQ(GetTimeBaseMasterTimeBase(GetMovieTimeBase(movie)), master);
  // The handler forgets the clock before it is closed, so that nothing finds a closed instance
  // there when the fixture is torn down.
  CloseComponent(std::exchange(handler.clock, nullptr));
  DisposeTimeBase(master);
}

TEST_F(MovieTime, PlaysOnByItselfWhenWhatDroveItHasGone) {
  StoppedClock host;
  const TimeBase master = NewTimeBase();
  SetMovieMasterTimeBase(movie, master, nullptr);
  StartMovie(movie);
  SetTimeBaseRate(master, normalSpeed);
  host.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 600);
  MoviesTask(movie, 0);
  EXPECT_EQ(GetMovieEffectiveRate(movie), normalSpeed);
  // The movie loses what drove it and stands still at 600 until it is stopped and started again.
  // Then it runs by itself, and one more second brings it to 1200.
  DisposeTimeBase(master);
  EXPECT_EQ(GetMovieEffectiveRate(movie), 0) << "nothing is to be heard any more";
  host.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 600);
  StopMovie(movie);
  EXPECT_EQ(GetMovieRate(movie), 0);
  StartMovie(movie);
  host.advance(1);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 1200);
}

TEST_F(MovieTime, KnowsHowLongAChangeTakes) {
  Track second = movie.addMedia();
  // A tenth of a second early is -60 in the movie's scale. The longest time stays at 0 although
  // both tracks report less, so it does not go below zero.
  handler.latency = {-100, 1000, nullptr};
  TimeRecord shortest{}, longest{};
  EXPECT_EQ(GetMovieRateChangeConstraints(movie, &shortest, &longest), noErr);
  EXPECT_EQ(shortest, (TimeRecord{-60, 600, nullptr}));
  EXPECT_EQ(longest, (TimeRecord{0, 600, nullptr}));
  handler.latency.value = 100;
  DisposeMovieTrack(second);
  GetMovieRateChangeConstraints(movie, nullptr, &longest);
  EXPECT_EQ(longest, (TimeRecord{60, 600, nullptr}));
  EXPECT_EQ(GetMovieRateChangeConstraints(nullptr, nullptr, nullptr), invalidMovie);
}
