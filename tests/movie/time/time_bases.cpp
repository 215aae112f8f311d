/*
 * Drives time bases with a clock that the tests move by hand, so that the expected times can be
 * worked out exactly. The tests set a rate, a range, flags or a master, advance the clock and read
 * the time back with timeOf, which without a scale counts in the units of the clock in force.
 * Chains and groups with offsets show how a change to a master reaches its slaves. Others cover
 * who owns a clock instance, the media of a movie and the properties of a time base.
 */
#include "kinemo/time_bases.h"

#include "host/memory.h"
#include "host/testing/clock.h"
#include "kinemo/calls/media_handler.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "tests/movie/test_clock.h"

namespace {

// Both ends are in thousandths. The start goes first, so a range that moves up passes through a
// moment with its start behind its stop, as from 100-1200 to 1250-3000.
void setRange(TimeBase base, wide start, wide stop) {
  const TimeRecord first{start, 1000, nullptr}, last{stop, 1000, nullptr};
  SetTimeBaseStartTime(base, &first);
  SetTimeBaseStopTime(base, &last);
}

}  // namespace

TEST(TimeBases, BeginAtRest) {
  TestClock clock;
  TestTimeBase base(clock);
  EXPECT_EQ(timeOf(base), 0);
  EXPECT_EQ(GetTimeBaseRate(base), 0);
  EXPECT_EQ(GetTimeBaseFlags(base), 0);
  EXPECT_EQ(GetTimeBaseStatus(base, nullptr), 0);
  // Without limits of its own a time base reaches from the least to the greatest 32-bit value. The
  // greatest comes back as it is at scale 600 too and is not converted.
  EXPECT_EQ(GetTimeBaseStartTime(base, 0, nullptr), INT32_MIN);
  EXPECT_EQ(GetTimeBaseStopTime(base, 600, nullptr), INT32_MAX);
  clock.advance(1);
  EXPECT_EQ(timeOf(base), 0);

  const int readings = clock.readings;
  EXPECT_EQ(timeOf(base, 600), 0);
  EXPECT_EQ(clock.readings, readings) << "while it stands still nobody asks the clock";
  EXPECT_EQ(GetTimeBaseTime(nullptr, 600, nullptr), 0);
  EXPECT_EQ(GetTimeBaseEffectiveRate(nullptr), 0);
  DisposeTimeBase(nullptr);
}

TEST(TimeBases, RunAtTheirRate) {
  TestClock clock;
  TestTimeBase base(clock);
  SetTimeBaseValue(base, 600, 600);
  // 600/600 is one second, so half speed brings 1000 to 1500 in a second, or 900 at scale 600. At
  // double speed backward the next second takes 2000 off and ends at -500.
  SetTimeBaseRate(base, normalSpeed / 2);
  clock.advance(1);
  EXPECT_EQ(timeOf(base), 1500);
  EXPECT_EQ(timeOf(base, 600), 900);
  SetTimeBaseRate(base, -2 * normalSpeed);
  clock.advance(1);
  EXPECT_EQ(timeOf(base), -500);
  SetTimeBasePrerollRate(base, normalSpeed);
  EXPECT_EQ(GetTimeBasePrerollRate(base), normalSpeed);
  SetTimeBaseRate(base, 0);
  EXPECT_EQ(GetTimeBasePrerollRate(base), 0);
  clock.advance(1);
  EXPECT_EQ(timeOf(base), -500);
}

// Start 0, stop 1000, set to some time, after some milliseconds at some rate.
TEST(TimeBases, StayInTheirRange) {
  TestClock clock;
  constexpr std::int32_t loops = timeBaseLoops, turns = timeBaseTurnsRound;
  // The range holds its start but not its stop: 1000 is already after the stop, while 0 reached
  // backward is not yet before the start. Past an end the time is pinned and the rate stays. A
  // loop takes the time modulo the length, so 3700 backward from 0 gives -3700 + 4000 = 300. A
  // turn mirrors it and flips the rate: 1300 becomes 1000 - 300 = 700. With both flags 2300 is
  // once there and back, 2000, and 300 forward again.
  constexpr struct {
    std::int32_t flags;
    int time, rate, wait, expected;
    std::int32_t status;
    int newRate;
  } cases[] = {
      {0, 0, 1, 999, 999, 0, 1},
      {0, 0, 1, 1000, 1000, timeBaseIsAfterStop, 1},
      {0, 0, 1, 1500, 1000, timeBaseIsAfterStop, 1},
      {0, 500, -1, 500, 0, 0, -1},
      {0, 500, -1, 501, 0, timeBaseIsBeforeStart, -1},
      {loops, 0, 1, 1000, 0, 0, 1},
      {loops, 0, 1, 3500, 500, 0, 1},
      {loops, 0, -1, 3700, 300, 0, -1},
      {loops, 200, 1, 2000000000, 200, 0, 1},
      {turns, 0, 1, 1000, 1000, 0, -1},
      {turns, 0, 1, 1300, 700, 0, -1},
      {turns | loops, 0, 1, 2300, 300, 0, 1},
      {turns, 500, -1, 700, 200, 0, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "flags " << c.flags << " from " << c.time << " at " << c.rate
                                    << " for " << c.wait);
    TestTimeBase base(clock);
    setRange(base, 0, 1000);
    SetTimeBaseFlags(base, c.flags);
    SetTimeBaseValue(base, c.time, 1000);
    SetTimeBaseRate(base, c.rate * normalSpeed);
    clock.advance(c.wait / 1000.0);
    // The second round shows that reading changes nothing: a turn that the first reading found
    // must not be made again.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(timeOf(base), c.expected);
      EXPECT_EQ(GetTimeBaseStatus(base, nullptr), c.status);
      EXPECT_EQ(GetTimeBaseRate(base), c.newRate * normalSpeed);
    }
  }

  TestTimeBase base(clock);
  SetTimeBaseFlags(base, timeBaseLoops);
  setRange(base, 300, 300);
  SetTimeBaseRate(base, normalSpeed);
  clock.advance(1);
  EXPECT_EQ(timeOf(base), 300) << "a loop of no length";
}

TEST(TimeBases, MoveWithTheirRange) {
  TestClock clock;
  TestTimeBase base(clock);
  setRange(base, 100, 2000);
  EXPECT_EQ(timeOf(base), 100);
  // A scale of 0 means the time base's own units, here 1000 a second. The new stop then pulls 1500
  // back to 1200.
  SetTimeBaseValue(base, 1500, 0);
  setRange(base, 100, 1200);
  EXPECT_EQ(timeOf(base), 1200);

  // With this flag both ways of setting the time are ignored, but the range still counts: a start
  // of 1250 makes the time read 1250, while the unpinned time stays 1200 and the status says it
  // lies before the start.
  SetTimeBaseFlags(base, timeBaseTimeIsFixed);
  SetTimeBaseValue(base, 500, 0);
  const TimeRecord time{500, 0, base};
  SetTimeBaseTime(base, &time);
  EXPECT_EQ(timeOf(base), 1200);
  setRange(base, 1250, 3000);
  EXPECT_EQ(timeOf(base), 1250);
  TimeRecord unpinned{};
  EXPECT_EQ(GetTimeBaseStatus(base, &unpinned), timeBaseIsBeforeStart);
  EXPECT_EQ(unpinned, (TimeRecord{1200, 1000, base}));
}

// The clock lets a change wait for the next tenth of a second.
TEST(TimeBases, ChangeTheirRateWhenTheClockCan) {
  TestClock clock;
  TestTimeBase base(clock);
  clock.grid = 100;
  clock.advance(0.03);
  SetTimeBaseRate(base, normalSpeed);
  TimeRecord unpinned{};
  // At 30 ms the change waits for 100 ms, so counted back from there the time is 0 - 70. The
  // pinned time holds at 0 until the clock gets there.
  EXPECT_EQ(GetTimeBaseStatus(base, &unpinned), timeBaseRateIsPending | timeBaseIsBeforeStart);
  EXPECT_EQ(unpinned, (TimeRecord{-70, 1000, base}));
  EXPECT_EQ(timeOf(base), 0);

  SetTimeBaseValue(base, 500, 0);
  EXPECT_EQ(timeOf(base), 500) << "a time that is set before the change lasts until then";
  TimeRecord time{}, sourceTime{};
  wide hostTime = 0;
  Fixed rate = 0;
  GetTimeBaseRateChangeStatus(base, 0, &rate, nullptr, nullptr, &sourceTime, nullptr);
  EXPECT_EQ(rate, normalSpeed);
  // The change is due at 100 on the clock, where the time will be 500, or 300 at scale 600. From
  // 30 ms that is 70 ms ahead, hence the 70000 microseconds below.
  EXPECT_EQ(sourceTime, (TimeRecord{100, 1000, base}));
  EXPECT_EQ(GetTimeBaseTimesForLastChange(base, 600, &time, &hostTime), 0);
  EXPECT_EQ(time, (TimeRecord{300, 600, base}));
  std::uint64_t now = 0;
  Microseconds(&now);
  EXPECT_EQ(hostTime - static_cast<wide>(now), 70000);

  // The clock now stands at 110, 10 past the change. The stop then blocks until 200, by when the
  // time base has run 100 from 500.
  clock.advance(0.08);
  EXPECT_EQ(timeOf(base), 510);
  SetTimeBaseRate(base, 0);
  EXPECT_EQ(clock.now(), 200) << "stopping waits for the clock";
  EXPECT_EQ(timeOf(base), 600);

  SetTimeBaseRate(base, normalSpeed);
  clock.advance(0.01);
  // A clock stuck at 210 never reaches 300, so the wait for it has to give up, and the time stays
  // at 610.
  clock.stuckAt = 210;
  SetTimeBaseRate(base, 0);
  EXPECT_EQ(timeOf(base), 610) << "but not for one that has stopped itself";
  clock.stuckAt = -1;
}

TEST(TimeBases, FollowTheirMaster) {
  TestClock clock;
  TestTimeBase master(clock), slave(clock);
  SetTimeBaseRate(master, normalSpeed);
  SetTimeBaseValue(slave, 5000, 1000);
  clock.advance(2);
  SetTimeBaseMasterTimeBase(slave, master, nullptr);
  EXPECT_EQ(GetTimeBaseMasterTimeBase(slave), master.base);
  EXPECT_EQ(GetTimeBaseMasterClock(slave), nullptr);
  EXPECT_EQ(timeOf(slave), 5000) << "the time is kept";
  SetTimeBaseRate(slave, 3 * normalSpeed);
  SetTimeBaseRate(master, 2 * normalSpeed);
  EXPECT_EQ(GetTimeBaseEffectiveRate(slave), 6 * normalSpeed);
  clock.advance(1);
  EXPECT_EQ(timeOf(slave), 11000);

  TimeRecord change{};
  wide hostTime = 0;
  GetTimeBaseTimesForLastChange(slave, 1000, &change, nullptr);
  EXPECT_EQ(change, (TimeRecord{5000, 1000, nullptr})) << "its own change is told once";
  EXPECT_EQ(GetTimeBaseTimesForLastChange(slave, 1000, &change, &hostTime), 0);
  EXPECT_EQ(change, (TimeRecord{5000, 1000, nullptr})) << "then those of the master";

  TimeRecord zero{};
  GetTimeBaseTime(master, 0, &zero);
  // zero holds the master's present time, 4000, and the slave is to read 0 at that moment. The
  // same call half a second later therefore moves nothing.
  SetTimeBaseZero(slave, &zero);
  EXPECT_EQ(timeOf(slave), 0);
  clock.advance(0.5);
  EXPECT_EQ(timeOf(slave), 3000);
  SetTimeBaseZero(slave, &zero);
  EXPECT_EQ(timeOf(slave), 3000) << "it was at 0 at that moment already";

  clock.scale = 600;
  SetTimeBaseMasterClock(master, clock.component, nullptr);
  // timeOf counts in units of the clock while the time itself is kept: 3000/1000 is 1800/600, and
  // a second at six times the speed adds 3600.
  EXPECT_EQ(timeOf(slave), 1800);
  clock.advance(1);
  EXPECT_EQ(timeOf(slave), 5400) << "a new clock counts in other units";
}

TEST(TimeBases, RefuseMastersInACircle) {
  TestClock clock;
  std::vector<TimeBase> chain;
  // Each time base follows the one before it. The eleventh would make the chain longer than ten
  // and is left without a master.
  for (int i = 0; i < 11; ++i) {
    chain.push_back(NewTimeBase());
    if (i > 0) SetTimeBaseMasterTimeBase(chain[i], chain[i - 1], nullptr);
  }
  EXPECT_EQ(GetTimeBaseMasterTimeBase(chain[9]), chain[8]);
  EXPECT_EQ(GetTimeBaseMasterTimeBase(chain[10]), nullptr) << "ten are the most";
  SetTimeBaseMasterTimeBase(chain[0], chain[5], nullptr);
  SetTimeBaseMasterTimeBase(chain[0], chain[0], nullptr);
  SetTimeBaseMasterTimeBase(chain[0], nullptr, nullptr);
  EXPECT_EQ(GetTimeBaseMasterTimeBase(chain[0]), nullptr);

  SetTimeBaseRate(chain[0], normalSpeed);
  SetTimeBaseRate(chain[1], normalSpeed);
  clock.advance(1);
  DisposeTimeBase(chain[0]);
  clock.advance(1);
  EXPECT_EQ(GetTimeBaseMasterTimeBase(chain[1]), nullptr);
  const TimeValue time = timeOf(chain[1]);
  clock.advance(1);
  EXPECT_EQ(timeOf(chain[1]), time) << "without a source it stands still";
  SetTimeBaseMasterClock(chain[1], nullptr, nullptr);
  clock.advance(1);
  // The default clock counts 1000000 a second, and the time goes on from where it stood still.
  EXPECT_EQ(timeOf(chain[1]), time + 1000000);
  for (std::size_t i = 1; i < chain.size(); ++i) DisposeTimeBase(chain[i]);
}

TEST(TimeBases, OpenAndLeaveClocks) {
  TestClock clock;
  const ComponentInstance instance = OpenComponent(clock.component);
  {
    TestTimeBase base(clock);
    EXPECT_EQ(CountComponentInstances(clock.component), 2);
    // Handing a time base the instance it owns must not close it as the old clock on the way.
    SetTimeBaseMasterClock(base, GetTimeBaseMasterClock(base), nullptr);
    EXPECT_TRUE(isOpenInstance(GetTimeBaseMasterClock(base))) << "it got its own instance back";
    SetTimeBaseMasterClock(base, instance, nullptr);
    EXPECT_EQ(CountComponentInstances(clock.component), 1) << "its own instance is closed";
    EXPECT_EQ(GetTimeBaseMasterClock(base), instance);
    clock.timeBases.clear();
  }
  EXPECT_TRUE(isOpenInstance(instance)) << "the caller's is not";
  EXPECT_EQ(clock.timeBases, std::vector<TimeBase>{nullptr}) << "but it is told";
  CloseComponent(instance);
}

// Three outputs, one of which needs 0.2 seconds to get going.
TEST(TimeBases, StartTogetherWithOffsets) {
  TestClock clock;
  clock.grid = 1;
  TestTimeBase master(clock), early(clock), same(clock), late(clock);
  const auto follow = [&](TimeBase base, wide offset) {
    const TimeRecord time{offset, 1000, nullptr};
    EXPECT_EQ(SetTimeBaseOffsetTimeBase(base, master, &time), 0);
  };
  SetTimeBaseValue(master, 50, 0);
  follow(early, -200);
  follow(same, 0);
  follow(late, 100);
  EXPECT_EQ(GetTimeBaseMasterOffsetTimeBase(late), master.base);
  const auto times = [&] {
    return std::vector<TimeValue>{timeOf(master), timeOf(early), timeOf(same), timeOf(late)};
  };
  using Times = std::vector<TimeValue>;
  EXPECT_EQ(times(), (Times{50, 50, 50, 50}));

  SetTimeBaseRate(master, normalSpeed);
  // The master waits for the earliest of its slaves: early, 200 ahead, starts from 50 at once, the
  // master 200 ms later and late 100 ms after that. After 250 ms early has run 250, the master 50,
  // and late is still at 50. After 400 ms they have run 400, 200 and 100.
  clock.advance(0.25);
  EXPECT_EQ(times(), (Times{100, 300, 100, 50}));
  clock.advance(0.15);
  EXPECT_EQ(times(), (Times{250, 450, 250, 150}));

  SetTimeBaseRate(master, -normalSpeed);
  EXPECT_EQ(times(), (Times{250, 250, 250, 250})) << "turning round begins with the same time for all";
  clock.advance(0.25);
  EXPECT_EQ(times(), (Times{200, 0, 200, 250}));
  SetTimeBaseRate(master, 0);
  EXPECT_EQ(times(), (Times{200, 200, 200, 200}));
  SetTimeBaseValue(master, 2, 1);
  EXPECT_EQ(times(), (Times{2000, 2000, 2000, 2000}));
  setRange(master, 100, 1000);
  EXPECT_EQ(times(), (Times{1000, 1000, 1000, 1000}));
  // The stop of a slave moves with its offset: 1000 + 200 for the one that runs 200 ahead.
  EXPECT_EQ(GetTimeBaseStopTime(early, 0, nullptr), 1200);

  const TimeRecord offset{};
  EXPECT_EQ(SetTimeBaseOffsetTimeBase(master, late, &offset), paramErr) << "no circles";
  EXPECT_EQ(SetTimeBaseOffsetTimeBase(nullptr, master, &offset), paramErr);
  EXPECT_EQ(SetTimeBaseOffsetTimeBase(late, master, nullptr), paramErr);
}

TEST(TimeBases, StayBehindTheirMasterByTheirOffset) {
  TestClock clock;
  TestTimeBase master(clock), first(clock), second(clock);
  const TimeRecord offset{100, 1000, nullptr};
  ASSERT_EQ(SetTimeBaseOffsetTimeBase(first, master, &offset), noErr);
  SetTimeBaseRate(master, normalSpeed);
  clock.advance(1);
  ASSERT_EQ(SetTimeBaseOffsetTimeBase(second, master, &offset), noErr);
  clock.advance(1);
  const auto behind = [&](TimeBase slave) { return timeOf(master) - timeOf(slave); };
  EXPECT_EQ(behind(second), 100) << "joined while the master plays";
  const TimeRecord there{5000, 1000, nullptr};
  SetTimeBaseTime(master, &there);
  EXPECT_EQ(behind(first), 100) << "after a jump";
  SetTimeBaseValue(master, 3000, 1000);
  EXPECT_EQ(behind(second), 100);
  SetTimeBaseRate(master, 2 * normalSpeed);
  EXPECT_EQ(behind(first), 200) << "as long as before, at double speed";
  clock.advance(1);
  EXPECT_EQ(behind(second), 200);

  SetTimeBaseRate(master, 0);
  SetTimeBaseRate(master, normalSpeed);
  // The jump comes within the 0.1 seconds in which the slave still waits, and must not use up that
  // delay.
  SetTimeBaseValue(master, 7, 1);
  clock.advance(1);
  EXPECT_EQ(behind(first), 100) << "after a jump before it has started";
}

// A clock that counts sixty a second cannot tell when the time base ends, but goes again.
TEST(TimeBases, KeepTheirRangeWhileTheyFollowACoarseClock) {
  TestClock clock;
  TestTimeBase base(clock);
  // It can be set before that, and meanwhile.
  for (const TimeValue end : {10010, 9990}) {
    const TimeRecord stop{end, 1000, nullptr};
    SetTimeBaseStopTime(base, &stop);
    for (const TimeScale scale : {60, 1000, 60}) {
      clock.scale = scale;
      SetTimeBaseMasterClock(base, clock.component, nullptr);
      if (scale == 60) continue;
      EXPECT_EQ(GetTimeBaseStopTime(base, 1000, nullptr), end);
    }
  }
}

TEST(TimeBases, TellTheMediaOfTheirMovies) {
  TestClock clock;
  // The lambda in the template argument cannot capture, hence the static, which is set to 0 again
  // in case the test is repeated in one process.
  static int told;
  told = 0;
  constexpr ComponentOperation operations[] = {
      {MediaTimeBaseChangedSelector, receiveCall<[](Word) -> OSErr { return ++told, noErr; }>}};
  const Component component =
      RegisterComponent({{'mhlr', 'test', 'test', 0, 0}, 1, "Test Media", operations});
  TestTimeBase master(clock), slave(clock), other(clock);

  // Movie, track and media are bare cleared records, filled only as far as the way from the movie
  // to the media handler needs.
  const OwnedHandle movieHandle(QRMemNewHandleClear(sizeof(MovieType)));
  const OwnedHandle trackHandle(QRMemNewHandleClear(sizeof(TrackType)));
  const OwnedHandle mediaHandle(QRMemNewHandleClear(sizeof(MediaType)));
  const Movie movie = reinterpret_cast<Movie>(Handle(movieHandle));
  Track track = reinterpret_cast<Track>(Handle(trackHandle));
  (*movie)->tag = 'moov';
  (*track)->tag = 'trak';
  (*movie)->timeBase = slave;
  (*movie)->trackCount = 1;
  (*movie)->tracks = &track;
  (*track)->media = reinterpret_cast<Media>(Handle(mediaHandle));
  const OwnedInstance handler(OpenComponent(component));
  (*(*track)->media)->tag = 'mdia';
  (*(*track)->media)->handler = handler;
  setMovieOfTimeBase(slave, movie);

  SetTimeBaseMasterTimeBase(slave, master, nullptr);
  EXPECT_EQ(told, 1);
  SetTimeBaseMasterClock(master, nullptr, nullptr);
  EXPECT_EQ(told, 2) << "the movie follows a slave of it";
  SetTimeBaseMasterClock(other, nullptr, nullptr);
  EXPECT_EQ(told, 2);
  // slave is declared before the handles and so outlives them. It has to let go of the movie
  // before they are freed.
  setMovieOfTimeBase(slave, nullptr);
}

TEST(TimeBases, HaveAName) {
  TestClock clock;
  TestTimeBase base(clock);
  KMUUID name{{1, 2, 3}}, found{};
  OSType type = 0;
  std::uint32_t size = 0, flags = 0;
  EXPECT_EQ(KMTimeBaseGetPropertyInfo(base, 'kmim', 'uuid', &type, &size, &flags), 0);
  EXPECT_EQ(type, static_cast<OSType>('uuid'));
  EXPECT_EQ(size, 16u);
  EXPECT_EQ(flags, 10u);
  EXPECT_EQ(KMTimeBaseSetProperty(base, 'kmim', 'uuid', 17, &name), bufferTooSmall);
  EXPECT_EQ(KMTimeBaseSetProperty(base, 'kmim', 'uuid', 16, &name), 0);
  EXPECT_EQ(KMTimeBaseGetProperty(base, 'kmim', 'uuid', 15, &found, nullptr), bufferTooSmall);
  EXPECT_EQ(found, KMUUID{});
  EXPECT_EQ(KMTimeBaseGetProperty(base, 'kmim', 'uuid', 20, &found, &size), 0);
  EXPECT_EQ(found, name);
  EXPECT_EQ(KMTimeBaseGetProperty(base, 'kmim', 'name', 16, &found, nullptr), noSuchProperty);
  EXPECT_EQ(KMTimeBaseGetProperty(nullptr, 'kmim', 'uuid', 16, &found, nullptr), paramErr);
}

TEST(TimeBases, OfTheWallClock) {
  StoppedClock clock;
  TimeBase base = nullptr, again = nullptr;
  EXPECT_EQ(KMGetWallClockTimeBase(nullptr), paramErr);
  EXPECT_EQ(KMGetWallClockTimeBase(&base), 0);
  EXPECT_EQ(KMGetWallClockTimeBase(&again), 0);
  EXPECT_EQ(base, again);
  bool isAttached = true;
  GetTimeBaseThreadAttachState(base, nullptr, &isAttached);
  EXPECT_FALSE(isAttached);
  TimeRecord before{}, after{};
  GetTimeBaseTime(base, 1000, &before);
  clock.advance(2);
  GetTimeBaseTime(base, 1000, &after);
  EXPECT_EQ(after.value - before.value, 2000);
}
