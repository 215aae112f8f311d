// Time bases, their callbacks and the clock's own thread.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "foundation/idle_manager.h"
#include "host/clock.h"
#include "host/service_role.h"
#include "host/testing/clock.h"
#include "kinemo/mutexes.h"
#include "kinemo/threads.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "tests/support/around_component.h"

namespace {

constexpr Fixed normalSpeed = 0x10000;

// Runs something on a thread that has movies of its own.
template <typename Procedure>
void onOtherThread(Procedure procedure) {
  std::thread([&] {
    EnterMoviesOnThread(0);
    procedure();
    ExitMoviesOnThread();
  }).join();
}

// The callback's number is a pointer to the counter, so the counter must outlive the armed
// callback. It is atomic because a call can come on a thread other than the one that reads it.
void count(KMCallBack, Word number) { ++*number.to<std::atomic<int>*>(); }

// The clock queues callbacks from its own thread, soon after their time.
void taskUntil(const std::atomic<int>& number, int value) {
  while (number < value) {
    KMDoCallBacks();
    std::this_thread::yield();
  }
}

}  // namespace

TEST(TimeBaseThreads, MoveATimeBase) {
  StoppedClock clock;
  const TimeBase base = NewTimeBase(), slave = NewTimeBase();
  // The slave keeps its own rate of 0 until near the end, but a change of its master's rate is
  // enough to fire the rate callback armed on it below.
  SetTimeBaseMasterTimeBase(slave, base, nullptr);
  std::atomic<int> calls{0};
  const KMCallBack atTime = NewCallBack(base, callBackAtTime),
                   atRate = NewCallBack(slave, callBackAtRateChange);
  CallMeWhen(atTime, count, &calls, callBackForward, 1000, 1000);
  CallMeWhen(atRate, count, &calls, 0, 0, 0);
  SetTimeBaseRate(base, normalSpeed);  // one has fired, but not run

  // Even on the slave, a callback that stays on its thread keeps the master from being detached.
  // Once it is disposed of, the detaching further down succeeds.
  const KMCallBack bound = NewCallBack(slave, callBackAtTime | callBackStaysOnThread);
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), componentNotThreadSafeErr) << "a callback must stay";
  DisposeCallBack(bound);
  // A slave cannot be detached by itself. It goes with its master, as its attach state shows
  // further down.
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(slave), paramErr);
  EXPECT_EQ(AttachTimeBaseToCurrentThread(base), paramErr) << "it has a thread";
  onOtherThread([&] {
    EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), componentNotThreadSafeErr) << "somebody else's";
    EXPECT_EQ(NewCallBack(base, callBackAtTime | callBackStaysOnThread), nullptr);
  });

  EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), 0);
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), paramErr);
  EXPECT_EQ(NewCallBack(base, callBackAtTime), nullptr);
  bool isHere = true, isAnywhere = true;
  EXPECT_EQ(GetTimeBaseThreadAttachState(slave, &isHere, &isAnywhere), 0);
  EXPECT_FALSE(isHere || isAnywhere);
  // The fired callback left this thread together with its time base, so there is nothing here to
  // run.
  KMDoCallBacks();
  EXPECT_EQ(calls, 0);

  // Attaching the master brings the slave along, and with it the callback that fired on the first
  // thread. It runs here, at the first KMDoCallBacks.
  onOtherThread([&] {
    EXPECT_EQ(AttachTimeBaseToCurrentThread(base), 0);
    GetTimeBaseThreadAttachState(slave, &isHere, &isAnywhere);
    EXPECT_TRUE(isHere && isAnywhere);
    KMDoCallBacks();
    EXPECT_EQ(calls, 1) << "the one that had fired";
    // The base goes from 0 to 1000, the time atTime waits for. The clock's thread has to notice
    // that first, so one KMDoCallBacks might come too early.
    clock.advance(1);
    taskUntil(calls, 2);
    // Armed again for 2000, and left so when this thread ends.
    CallMeWhen(atTime, count, &calls, callBackForward, 2000, 1000);
  });

  GetTimeBaseThreadAttachState(base, nullptr, &isAnywhere);
  EXPECT_FALSE(isAnywhere) << "its thread has ended";
  // The base runs on without a thread, from 1000 to 3000, and so passes 2000. Attaching it finds
  // the missed callback, and KMDoCallBacks then runs it.
  clock.advance(2);
  EXPECT_EQ(AttachTimeBaseToCurrentThread(base), 0);
  EXPECT_EQ(GetTimeBaseTime(slave, 1000, nullptr), 0);
  EXPECT_EQ(GetTimeBaseTime(base, 1000, nullptr), 3000);
  KMDoCallBacks();
  EXPECT_EQ(calls, 3) << "its time has passed while nobody watched";
  // With a rate of its own the slave goes from 0 to 1000 in this second. Disposing of its master
  // must leave it at that time, neither back at 0 nor running.
  SetTimeBaseRate(slave, normalSpeed);
  clock.advance(1);
  DisposeTimeBase(base);
  EXPECT_EQ(GetTimeBaseTime(slave, 1000, nullptr), 1000) << "it stands still where it is";
  DisposeTimeBase(slave);
}

TEST(TimeBaseThreads, ComeToTheirEndsWithoutAThread) {
  // Each case starts at 500 between the extremes 0 and 1000 and has two seconds, while half a
  // second is enough to reach an end. At -normalSpeed that is the start, so with both flags set
  // there is still one call.
  constexpr struct {
    Fixed rate;
    int which, calls;
  } cases[] = {{normalSpeed, callBackAtStop, 1},
               {normalSpeed, callBackAtStart, 0},
               {-normalSpeed, callBackAtStart, 1},
               {-normalSpeed, callBackAtStart | callBackAtStop, 1},
               {0, callBackAtStart | callBackAtStop, 0}};
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << "rate " << one.rate << ", extremes " << one.which);
    StoppedClock clock;
    const TimeBase base = NewTimeBase();
    const TimeRecord start{0, 1000, nullptr}, stop{1000, 1000, nullptr};
    SetTimeBaseStartTime(base, &start);
    SetTimeBaseStopTime(base, &stop);
    SetTimeBaseValue(base, 500, 1000);
    std::atomic<int> calls{0};
    CallMeWhen(NewCallBack(base, callBackAtExtremes), count, &calls, one.which, 0, 0);
    SetTimeBaseRate(base, one.rate);
    // Detached after the rate is set and before the clock moves, so the extreme is reached without
    // a thread. Attaching must find that out afterwards.
    EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), 0);
    clock.advance(2);
    EXPECT_EQ(AttachTimeBaseToCurrentThread(base), 0);
    KMDoCallBacks();
    EXPECT_EQ(calls, one.calls);
    DisposeTimeBase(base);
  }
}

// The clock's own thread and one that changes the time base, at any step of that. Neither leaves the call to the other.
TEST(TimeBaseThreads, CallOnceWhatTwoThreadsNotice) {
  // Static, because the procedure given to the clock component captures nothing and still has to
  // share these with the test.
  static KMCallBack callBack;
  static std::thread notices;
  static int steps = 0, chosen = 0;  // 0: none, and all steps are counted
  const AroundComponent<'clok'> clock('micr', [] {
    // Calls while no callback is under test and calls in the service role are not counted. The
    // thread started below has that role, so its own use of the clock does not shift the steps.
    if (!callBack || IsServiceThread() || ++steps != chosen) return;
    notices = std::thread([noticed = callBack] {
      const ServiceThreadRole role;
      ExecuteCallBack(noticed);
    });
    KMMLYieldCPUTime(5);
  });
  const TimeBase base = NewTimeBase();
  // The first round has chosen at 0, which ++steps never equals, so it just counts the steps of
  // SetTimeBaseRate. Every later round lets the other thread in at one of them: 3 steps make 4
  // rounds.
  for (int all = 0; chosen <= all; ++chosen) {
    std::atomic<int> calls{0};
    const KMCallBack made = NewCallBack(base, callBackAtRateChange | callBackAtOnce);
    CallMeWhen(made, count, &calls, 0, 0, 0);
    steps = 0;
    callBack = made;
    // The speed differs from that of the round before, 1, 2, 3 times normal and so on, because
    // setting the same rate again would be no change to call for.
    SetTimeBaseRate(base, (1 + chosen) * normalSpeed);
    // Cleared first, so that later calls of the clock neither count as steps nor start another
    // thread.
    callBack = nullptr;
    if (chosen == 0) all = steps;
    // The thread uses the callback, so it must end before the count is checked and the callback
    // disposed of. Assigning to a std::thread that is still joinable in the next round would also
    // end the program.
    if (notices.joinable()) notices.join();
    EXPECT_EQ(calls, 1) << "step " << chosen;
    DisposeCallBack(made);
  }
  DisposeTimeBase(base);
}

// Callbacks can be armed and cancelled while their time base has no thread.
TEST(TimeBaseThreads, ChangeCallBacksThatSleep) {
  StoppedClock clock;
  const TimeBase base = NewTimeBase(), going = NewTimeBase();
  std::atomic<int> armed{0}, cancelled{0}, disposals{0};
  const KMCallBack first = NewCallBack(base, callBackAtRateChange),
                   second = NewCallBack(base, callBackAtRateChange);
  CallMeWhen(second, count, &cancelled, 0, 0, 0);
  // Made to run at once, it is called inside DisposeTimeBase: the count is checked there without
  // KMDoCallBacks and while the time base has no thread.
  CallMeWhen(NewCallBack(going, callBackAtDisposal | callBackAtOnce), count, &disposals, 0, 0, 0);
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), 0);
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(going), 0);
  EXPECT_EQ(CallMeWhen(first, count, &armed, 0, 0, 0), 0);
  EXPECT_EQ(CallMeWhen(first, count, &armed, 0, 0, 0), paramErr) << "it is armed already";
  CancelCallBack(second);
  SetTimeBaseMasterClock(base, nullptr, nullptr);
  SetTimeBaseRate(base, 2 * normalSpeed);  // a change that nobody can be told of
  DisposeTimeBase(going);
  EXPECT_EQ(disposals, 1);

  EXPECT_EQ(AttachTimeBaseToCurrentThread(base), 0);
  SetTimeBaseRate(base, normalSpeed);
  KMDoCallBacks();
  EXPECT_EQ(armed, 1);
  EXPECT_EQ(cancelled, 0);
  DisposeTimeBase(base);
}

// The last one follows two of them.
TEST(TimeBaseThreads, MoveOffsetSlavesToo) {
  StoppedClock clock;
  const TimeBase base = NewTimeBase(), slave = NewTimeBase(), both = NewTimeBase();
  const TimeRecord offset{};
  SetTimeBaseOffsetTimeBase(slave, base, &offset);
  SetTimeBaseOffsetTimeBase(both, base, &offset);
  SetTimeBaseMasterTimeBase(both, slave, nullptr);
  EXPECT_EQ(SetTimeBaseOffsetTimeBase(slave, both, &offset), paramErr) << "no circles through both";
  std::atomic<int> calls{0};
  CallMeWhen(NewCallBack(slave, callBackAtRateChange), count, &calls, 0, 0, 0);
  // Takes both followers along, so the rate of the slave then changes without a thread and its
  // callback stays armed. The first change after attaching, back to 0, is what fires it.
  EXPECT_EQ(DetachTimeBaseFromCurrentThread(base), 0);
  SetTimeBaseRate(slave, normalSpeed);
  onOtherThread([&] {
    EXPECT_EQ(AttachTimeBaseToCurrentThread(base), 0);
    KMDoCallBacks();
    EXPECT_EQ(calls, 0) << "nobody watched while they had no thread";
    SetTimeBaseRate(slave, 0);
    KMDoCallBacks();
    EXPECT_EQ(calls, 1);
  });
  // Followers go before what they follow.
  for (const TimeBase one : {both, slave, base}) DisposeTimeBase(one);
}

namespace {
// Shared by two tests. The second one sets it back to 0 before it arms the callback.
std::atomic<int> rounds{0};
void callAgain(KMCallBack callBack, Word) {
  ++rounds;
  const TimeValue now = GetTimeBaseTime(GetCallBackTimeBase(callBack), 1000, nullptr);
  // A callback fires once for each arming, so it has to arm itself again to go on. The new time is
  // 3 ahead, taken round the loop of 20: from 18 it is 1, reached after the next turn.
  CallMeWhen(callBack, callAgain, 0, callBackForward, (now + 3) % 20, 1000);
}
}  // namespace

// The clock fires from its own thread, where one callback arms itself again and again, while this thread
// changes the time base, arms, cancels and disposes.
TEST(TimeBaseThreads, ChangeWhileTheClockFires) {
  StoppedClock clock;
  AssureThreadTopLevelIdleManagerExists(&MoviesGetPerThreadStorage()->idle);
  const TimeBase base = NewTimeBase();
  const TimeRecord start{0, 1000, nullptr}, stop{20, 1000, nullptr};
  SetTimeBaseStartTime(base, &start);
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseLoops);
  SetTimeBaseRate(base, normalSpeed);
  const KMCallBack onClockThread = NewCallBack(base, callBackAtTime | callBackAtOnce);
  CallMeWhen(onClockThread, callAgain, 0, callBackForward, 3, 1000);

  std::atomic<int> calls{0};
  // At least 500 turns, and more until both kinds of callbacks have come 20 times. The divisors 3,
  // 5 and 7 have no common factor, so cancelling, new speeds and jumps meet in every combination
  // within 105 turns.
  for (int i = 0; i < 500 || rounds < 20 || calls < 20; ++i) {
    const KMCallBack soon = NewCallBack(base, callBackAtTime), jump = NewCallBack(base, callBackAtTimeJump);
    CallMeWhen(soon, count, &calls, callBackForward, i % 20, 1000);
    CallMeWhen(jump, count, &calls, 0, 0, 0);
    // From 0 to 9 ms, which even at double speed is 18 of the loop's 20 units.
    clock.advance(0.001 * (i % 10));
    if (i % 3 == 0) CancelCallBack(soon);
    if (i % 5 == 0) SetTimeBaseRate(base, (1 + i % 2) * normalSpeed);
    if (i % 7 == 0) SetTimeBaseValue(base, i % 20, 1000);
    std::this_thread::yield();
    KMDoCallBacks();
    // Either may still be armed, or fired and waiting to be run.
    DisposeCallBack(soon);
    DisposeCallBack(jump);
  }
  DisposeTimeBase(base);
}

// Meanwhile slaves come and go: the clock's thread goes through all of them whenever their master goes round.
TEST(TimeBaseThreads, ChangeSlavesWhileTheMasterGoesRound) {
  StoppedClock clock;
  const TimeBase master = NewTimeBase();
  const TimeRecord start{0, 1000, nullptr}, stop{20, 1000, nullptr};
  SetTimeBaseStartTime(master, &start);
  SetTimeBaseStopTime(master, &stop);
  SetTimeBaseFlags(master, timeBaseLoops);
  SetTimeBaseRate(master, normalSpeed);
  const KMCallBack onClockThread = NewCallBack(master, callBackAtTime | callBackAtOnce);
  rounds = 0;
  CallMeWhen(onClockThread, callAgain, 0, callBackForward, 3, 1000);

  const TimeBase lasting = NewTimeBase();
  SetTimeBaseMasterTimeBase(lasting, master, nullptr);
  // Three steps of 7 ms are 21, so the master goes round about every third turn while a slave is
  // linked, unlinked and disposed of. The lasting one stays linked throughout.
  for (int i = 0; i < 500 || rounds < 100; ++i) {
    const TimeBase slave = NewTimeBase();
    SetTimeBaseMasterTimeBase(slave, master, nullptr);
    clock.advance(0.007);
    SetTimeBaseMasterClock(slave, nullptr, nullptr);
    DisposeTimeBase(slave);
  }

  std::atomic<int> calls{0};
  CallMeWhen(NewCallBack(lasting, callBackAtRateChange | callBackAtOnce), count, &calls, 0, 0, 0);
  SetTimeBaseRate(lasting, normalSpeed);
  // The clock's thread may be about to make it.
  for (int i = 0; i < 5000 && calls == 0; ++i) KMMLYieldCPUTime(1);
  EXPECT_EQ(calls, 1) << "nothing is held back any more";
  DisposeTimeBase(master);
  DisposeTimeBase(lasting);
}

namespace {
std::atomic<int> timesFired{0};
// The first call arms the callback again and has another thread fire it while this call is still
// running. The join waits for the second call, so if that one had to wait for the first to end,
// neither would go on. The second returns at once.
void fireMeanwhile(KMCallBack callBack, Word) {
  if (++timesFired > 1) return;
  CallMeWhen(callBack, fireMeanwhile, 0, 0, 0, 0);
  std::thread([=] { ExecuteCallBack(callBack); }).join();
}
}  // namespace

TEST(TimeBaseThreads, FireAgainWhileTheProcedureRuns) {
  const TimeBase base = NewTimeBase();
  const KMCallBack callBack = NewCallBack(base, callBackAtRateChange | callBackAtOnce);
  ASSERT_EQ(CallMeWhen(callBack, fireMeanwhile, 0, 0, 0, 0), noErr);
  ExecuteCallBack(callBack);
  EXPECT_EQ(timesFired, 2);
  DisposeTimeBase(base);
}

// A procedure on the clock's thread waits for the main thread, which just changes the speed.
TEST(TimeBaseThreads, ChangeWhileAProcedureWaitsForThem) {
  struct Turns {
    std::promise<void> begun;
    std::atomic<bool> isChanged{false};
    // Needs no atomic: the procedure writes it, and the test reads it after DisposeCallBack has
    // waited for the procedure to end.
    bool wasChanged = false;
  } turns;
  const TimeBase base = NewTimeBase();
  const KMCallBack callBack = NewCallBack(base, callBackAtTime | callBackAtOnce);
  const auto wait = [](KMCallBack, Word refCon) {
    auto& own = *refCon.to<Turns*>();
    own.begun.set_value();
    // The wait is limited, so if SetTimeBaseRate were held up by the running procedure, wasChanged
    // would stay false and the test would fail instead of hanging.
    for (int i = 0; i < 10000 && !own.isChanged; ++i) KMMLYieldCPUTime(1);
    own.wasChanged = own.isChanged;
  };
  // Late enough to come on the clock's thread, also on a slow machine.
  ASSERT_EQ(CallMeWhen(callBack, wait, &turns, callBackForward, 3, 10), noErr);
  // The callback's time of 3 at scale 10 comes 0.3 seconds after this.
  SetTimeBaseRate(base, 0x10000);
  // The second change of speed has to fall into the running procedure, so it waits until that has
  // begun.
  turns.begun.get_future().wait();
  SetTimeBaseRate(base, 0x20000);
  turns.isChanged = true;
  DisposeCallBack(callBack);  // waits for its end
  EXPECT_TRUE(turns.wasChanged);
  DisposeTimeBase(base);
}
