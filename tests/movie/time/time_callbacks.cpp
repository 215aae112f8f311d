/*
 * Follows callbacks from NewCallBack and CallMeWhen to the moment their procedure runs: in the
 * next tasking, at once or in a deferred task. The fixture puts the names of callbacks that run
 * into the log of the test clock, so that one string from told() shows them in order with the
 * clock's own messages. Where a test needs more than a name, it sets the global procedure. Much of
 * the rest is about lifetime: callbacks, time bases and clocks that go away while a callback is
 * due or running, at the end with other threads firing them.
 */
#include "kinemo/time_callbacks.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "foundation/idle_manager.h"
#include "host/memory.h"
#include "host/semaphore.h"
#include "host/testing/memory.h"
#include "kinemo/threads.h"
#include "tests/movie/test_clock.h"

namespace {

// Callbacks write their names between what the clock is told.
class TimeCallBacks : public testing::Test {
 protected:
  static void write(KMCallBack, Word name) { log->push_back(name.to<const char*>()); }
  static inline std::vector<std::string>* log = nullptr;

  TimeCallBacks() { log = &clock.log; }

  KMCallBack armed(TimeBase base, int type, const char* name) {
    const KMCallBack callBack = NewCallBack(base, static_cast<std::int16_t>(type));
    EXPECT_EQ(CallMeWhen(callBack, write, name, 0, 0, 0), 0);
    return callBack;
  }

  bool taskingIsWanted() {
    bool isWanted = false;
    EXPECT_EQ(KMIdleManagerNeedsAnIdle_priv(top, &isWanted), noErr);
    return isWanted;
  }

  TestClock clock;
  KMIdleManager top = AssureThreadTopLevelIdleManagerExists(&MoviesGetPerThreadStorage()->idle);
  TestTimeBase base{clock};
};

// A callback procedure is a plain function, so lambdas with captures are called through this
// global. They refer to locals of their test, so a test has to set its own before it arms
// callProcedure.
std::function<void(KMCallBack)> procedure;
void callProcedure(KMCallBack callBack, Word) { procedure(callBack); }

}  // namespace

TEST_F(TimeCallBacks, RunInTheNextTasking) {
  const KMCallBack callBack = armed(base, callBackAtRateChange, "rate");
  EXPECT_EQ(CallMeWhen(callBack, write, "again", 0, 0, 0), paramErr) << "the first arming stays in force";
  EXPECT_FALSE(taskingIsWanted());
  SetTimeBaseRate(base, normalSpeed);
  // The number is the kind of callback, 2 for rate changes. The name is absent because the
  // procedure waits for KMDoCallBacks. told() also empties the log, so each check sees only what
  // is new.
  EXPECT_EQ(clock.told(), "rate2");
  EXPECT_TRUE(taskingIsWanted());
  EXPECT_EQ(CallMeWhen(callBack, write, "again", 0, 0, 0), paramErr) << "it has fired but not run";
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "rate");
  EXPECT_FALSE(taskingIsWanted());
  SetTimeBaseRate(base, 0);
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "") << "armed for one call only";

  EXPECT_EQ(CallMeWhen(callBack, write, "cancelled", 0, 0, 0), 0);
  SetTimeBaseRate(base, normalSpeed);
  CancelCallBack(callBack);
  EXPECT_FALSE(taskingIsWanted());
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "rate2");

  EXPECT_EQ(CallMeWhen(callBack, write, "refused", -77, 0, 0), -77) << "the clock's own answer";
  EXPECT_EQ(CallMeWhen(callBack, nullptr, 0, 0, 0, 0), paramErr);
  EXPECT_EQ(CallMeWhen(nullptr, write, 0, 0, 0, 0), paramErr);
}

// The newest slave comes first; what was held back runs as soon as its own time base and those below have
// heard.
TEST_F(TimeCallBacks, RunAtOnceWhenTheTreeHasHeard) {
  TestTimeBase first(clock), second(clock);
  SetTimeBaseMasterTimeBase(first, base, nullptr);
  SetTimeBaseMasterTimeBase(second, base, nullptr);
  SetTimeBaseRate(second, normalSpeed);
  clock.told();
  for (const int event : {callBackAtRateChange, callBackAtTimeJump, callBackAtExtremes}) {
    armed(base, event | callBackAtOnce, "master");
    armed(first, event | callBackAtOnce, "first");
    armed(second, event | callBackAtOnce, "second");
  }
  // A change of rate is told to kinds 2, 3 and 4, one of time to 3 and 4, one of the stop to 4
  // alone. For rate and stop the master is told first but runs last, as its slaves must have heard
  // by then, and second, the newer slave, hears and runs before first is told. A jump instead
  // reaches all three time bases before the first callback runs.
  SetTimeBaseRate(base, normalSpeed);
  EXPECT_EQ(clock.told(),
            "rate2 rate3 rate4 "
            "rate2 rate3 rate4 second "
            "rate2 rate3 rate4 first master");
  SetTimeBaseValue(base, 100, 0);
  EXPECT_EQ(clock.told(), "time3 time4 time3 time4 time3 time4 master second first")
      << "a jump is complete before anybody runs";
  const TimeRecord stop{5000, 1000, nullptr};
  SetTimeBaseStopTime(base, &stop);
  EXPECT_EQ(clock.told(), "stop4 stop4 second stop4 first master");
}

TEST_F(TimeCallBacks, MayDisposeOfThemselves) {
  int runs = 0;
  procedure = [&](KMCallBack callBack) {
    ++runs;
    EXPECT_EQ(GetCallBackTimeBase(callBack), base.base);
    DisposeCallBack(callBack);
  };
  const KMCallBack atOnce = NewCallBack(base, callBackAtTime | callBackAtOnce);
  EXPECT_LT(GetCallBackType(atOnce), 0);
  CallMeWhen(atOnce, callProcedure, 0, 0, 0, 0);
  // The first callback runs inside ExecuteCallBack, the second only in KMDoCallBacks, and each
  // disposes of itself while its procedure is still running.
  ExecuteCallBack(atOnce);
  const KMCallBack later = NewCallBack(base, callBackAtTime);
  CallMeWhen(later, callProcedure, 0, 0, 0, 0);
  ExecuteCallBack(later);
  KMDoCallBacks();
  EXPECT_EQ(runs, 2);
  EXPECT_EQ(GetFirstCallBack(base), nullptr);
  DisposeCallBack(nullptr);
  EXPECT_EQ(GetCallBackType(nullptr), 0);
}

// The clock's thread may be about to fire a callback when the clock is exchanged.
TEST_F(TimeCallBacks, FireWhileTheirClockGivesThemUp) {
  // With this flag the clock fires callbacks as it is made to give them up, so the procedure
  // cancels or disposes in the middle of the exchange.
  clock.firesLate = true;
  for (const int type : {0, int{callBackAtOnce}}) {
    for (const auto change : {CancelCallBack, DisposeCallBack}) {
      int runs = 0;
      procedure = [&](KMCallBack callBack) {
        ++runs;
        change(callBack);
      };
      const KMCallBack callBack = NewCallBack(base, static_cast<std::int16_t>(callBackAtRateChange | type));
      CallMeWhen(callBack, callProcedure, 0, 0, 0, 0);
      SetTimeBaseMasterClock(base, clock.component, nullptr);
      KMDoCallBacks();
      EXPECT_EQ(runs, 1);
      // When change was DisposeCallBack, this is the second disposal of the same callback, which
      // has to do nothing.
      DisposeCallBack(callBack);
    }
  }
}

// Another thread's callback may get the address at once.
TEST_F(TimeCallBacks, LeaveTheirPlaceToOthers) {
  TestTimeBase other(clock);
  armed(base, callBackAtRateChange, "first");
  // This runs when the clock frees the callback of base, so second can be made at that very
  // address. The exchange must then not clear or drop what lies there.
  clock.whenFreed = [&] { armed(other, callBackAtRateChange | callBackAtOnce, "second"); };
  SetTimeBaseMasterClock(base, clock.component, nullptr);
  clock.told();
  SetTimeBaseRate(other, normalSpeed);
  EXPECT_EQ(clock.told(), "rate2 second");
}

TEST_F(TimeCallBacks, MayDisposeOfTheirTimeBase) {
  const TimeBase looping = NewTimeBase();
  SetTimeBaseMasterClock(looping, clock.component, nullptr);
  const TimeRecord start{0, 1, nullptr}, stop{1, 1, nullptr};
  SetTimeBaseStartTime(looping, &start);
  SetTimeBaseStopTime(looping, &stop);
  SetTimeBaseFlags(looping, timeBaseLoops);
  SetTimeBaseRate(looping, normalSpeed);
  procedure = [&](KMCallBack) { DisposeTimeBase(looping); };
  const KMCallBack callBack = NewCallBack(looping, callBackAtTimeJump | callBackAtOnce);
  CallMeWhen(callBack, callProcedure, 0, 0, 0, 0);
  clock.advance(1.5);
  // 1500 less one round of 1000 leaves 500, expected even though the callback at the jump disposes
  // of the time base.
  EXPECT_EQ(timeOf(looping), 500);
}

TEST_F(TimeCallBacks, MayDisposeOfASlaveWhileTheOthersStillWait) {
  const TimeBase going = NewTimeBase();
  TestTimeBase first(clock), last(clock);
  for (const TimeBase slave : {first.base, going, last.base}) SetTimeBaseMasterTimeBase(slave, base, nullptr);
  procedure = [&](KMCallBack) { DisposeTimeBase(going); };
  CallMeWhen(NewCallBack(last, callBackAtRateChange | callBackAtOnce), callProcedure, 0, 0, 0, 0);
  armed(first, callBackAtRateChange | callBackAtOnce, "first");
  SetTimeBaseRate(base, normalSpeed);
  EXPECT_EQ(clock.told(), "rate2 rate2 first");
}

// There the time belongs to the way back already.
TEST_F(TimeCallBacks, HearNothingWhileATimeBaseRestsAtItsTurn) {
  const TimeRecord start{0, 1, nullptr}, stop{1, 1, nullptr};
  SetTimeBaseStartTime(base, &start);
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseFlags(base, timeBaseTurnsRound);
  const KMCallBack callBack = armed(base, callBackAtTimeJump, "jump");
  SetTimeBaseTime(base, &stop);
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "time3 jump");
  CallMeWhen(callBack, write, "again", 0, 0, 0);
  for (int i = 0; i < 3; ++i) GetTimeBaseStatus(base, nullptr);
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "");
  EXPECT_EQ(timeOf(base), 1000);
}

// Clients dispose of a callback when its time base, which has taken it along, is long gone.
TEST_F(TimeCallBacks, ThatAreGoneAreNotTakenForLaterOnes) {
  std::vector<KMCallBack> gone;
  {
    const TestTimeBase other{clock};
    for (int i = 0; i < 50; ++i) gone.push_back(NewCallBack(other, callBackAtTime));
  }
  for (int i = 0; i < 50; ++i) {
    const KMCallBack later = NewCallBack(base, callBackAtTime);
    // Were a value used again so soon, a late DisposeCallBack from the old owner would remove the
    // new callback.
    EXPECT_EQ(std::ranges::count(gone, later), 0) << i;
  }
}

TEST_F(TimeCallBacks, HearOfTheDisposal) {
  const TimeBase going = NewTimeBase();
  armed(going, callBackAtDisposal | callBackAtOnce, "gone");
  // This one is due with the disposal but would run in the next tasking, by when its time base has
  // taken it along.
  armed(going, callBackAtDisposal, "too late for tasking");
  armed(going, callBackAtRateChange, "never");
  DisposeTimeBase(going);
  KMDoCallBacks();
  EXPECT_EQ(clock.told(), "gone");
}

TEST_F(TimeCallBacks, RunInADeferredTaskWhenTheyMay) {
  Semaphore ran;
  procedure = [&](KMCallBack) {
    EXPECT_TRUE(DTCurrentContextIsDeferredTask());
    ran.signal();
  };
  const KMCallBack callBack = NewCallBack(base, callBackAtRateChange | callBackAtOnceOrSoon);
  for (const Fixed rate : {normalSpeed, 0}) {
    CallMeWhen(callBack, callProcedure, 0, 0, 0, 0);
    SetTimeBaseRate(base, rate);
    ran.wait();
  }

  // A thread with movies of its own is not served by deferred tasks.
  std::thread([&] {
    EnterMoviesOnThread(0);
    const TimeBase own = NewTimeBase();
    bool hasRun = false;
    procedure = [&](KMCallBack) { hasRun = true; };
    CallMeWhen(NewCallBack(own, callBackAtRateChange | callBackAtOnceOrSoon), callProcedure, 0, 0, 0, 0);
    SetTimeBaseRate(own, normalSpeed);
    // There is no wait here: the callback has to have run by the time SetTimeBaseRate returns.
    EXPECT_TRUE(hasRun);
    DisposeTimeBase(own);
    ExitMoviesOnThread();
  }).join();
}

TEST_F(TimeCallBacks, AreListedByTheirClock) {
  const KMCallBack unarmed = NewCallBack(base, callBackAtTime);
  const KMCallBack one = armed(base, callBackAtTime, "one"), two = armed(base, callBackAtTime, "two");
  const KMCallBack first = GetFirstCallBack(base);
  // The list holds the clock's own records, here in the order of arming, and their callBack leads
  // back to the client's callback. An unarmed one is absent until AddCallBackToTimeBase puts it in
  // front.
  EXPECT_EQ(first->callBack, one);
  const KMCallBack second = GetNextCallBack(first);
  EXPECT_EQ(second->callBack, two);
  EXPECT_EQ(GetNextCallBack(second), nullptr);
  AddCallBackToTimeBase(unarmed);
  RemoveCallBackFromTimeBase(second);
  EXPECT_EQ(GetFirstCallBack(base)->callBack, unarmed);
  EXPECT_EQ(GetNextCallBack(one), nullptr);
}

// A medley sets its next time in the procedure that was called for the last one: a call from inside that would
// set it first, and then lose it to the older one.
TEST_F(TimeCallBacks, RunAgainAfterTheirProcedureAndNotInsideIt) {
  std::string order;
  procedure = [&](KMCallBack callBack) {
    order += '(';
    // order has 1, 3, 5 and then 7 characters here, so three calls arm again and the fourth is the
    // last. Each raises the rate, which fires the callback just armed. Run inside the procedure,
    // it would give "((" instead of pairs.
    if (order.size() < 6) CallMeWhen(callBack, callProcedure, 0, 0, 0, 0);
    SetTimeBaseRate(base, GetTimeBaseRate(base) + normalSpeed);
    order += ')';
  };
  CallMeWhen(NewCallBack(base, callBackAtRateChange | callBackAtOnce), callProcedure, 0, 0, 0, 0);
  SetTimeBaseRate(base, normalSpeed);
  EXPECT_EQ(order, "()()()()");
}

TEST_F(TimeCallBacks, NeedMemoryAndAClock) {
  // The nth allocation fails, with n going up until none does, so each one on the way is tried,
  // and a failure must lead to no callback. DisposeTimeBase takes the null of a failed
  // NewTimeBase.
  for (int n = 1;; ++n) {
    MemoryFailure failure(n);
    const TimeBase made = NewTimeBase();
    const KMCallBack callBack = made ? NewCallBack(made, callBackAtTime) : nullptr;
    EXPECT_EQ(callBack == nullptr, failure.happened());
    DisposeTimeBase(made);
    if (!failure.happened()) break;
  }
  TimeBase wallClock = nullptr;
  KMGetWallClockTimeBase(&wallClock);
  EXPECT_EQ(NewCallBack(wallClock, callBackAtTime), nullptr) << "it has no thread";
}

namespace {
struct Task : KMSyncTaskRecord {
  std::vector<int>* order;
  int number;
  bool again;
};
void runTask(KMSyncTask record) {
  auto* task = static_cast<Task*>(record);
  task->order->push_back(task->number);
  // again is cleared before queueing, so the task comes back once and not for ever.
  if (std::exchange(task->again, false)) QueueSyncTask(task);
}
}  // namespace

TEST_F(TimeCallBacks, RunAfterTheSyncTasks) {
  std::vector<int> order;
  Task one{{nullptr, runTask}, &order, 1, true}, two{{nullptr, runTask}, &order, 2, false};
  procedure = [&](KMCallBack) { order.push_back(3); };
  const KMCallBack callBack = NewCallBack(base, callBackAtRateChange);
  CallMeWhen(callBack, callProcedure, 0, 0, 0, 0);
  SetTimeBaseRate(base, normalSpeed);
  EXPECT_EQ(QueueSyncTask(&one), 0);
  EXPECT_EQ(QueueSyncTaskOnTimeBaseThread(&two, base), 0);
  KMDoCallBacks();
  // The callback fired before the tasks were queued, yet it runs after them. A task that queues
  // itself while it runs waits for the next KMDoCallBacks.
  EXPECT_EQ(order, (std::vector{1, 2, 3}));
  EXPECT_TRUE(taskingIsWanted()) << "the first task queued itself again";
  KMDoCallBacks();
  EXPECT_EQ(order, (std::vector{1, 2, 3, 1}));
  EXPECT_FALSE(taskingIsWanted());

  EXPECT_EQ(QueueSyncTask(&two), 0);
  EXPECT_EQ(QueueSyncTask(&two), 0) << "it stays where it is";
  // The time base belongs to this thread, so both kinds of call work on the same queue. One
  // removal is enough after two queueings, and the next finds nothing.
  EXPECT_EQ(DequeueSyncTaskFromTimeBaseThread(&two, base), 0);
  EXPECT_EQ(DequeueSyncTask(&two), queueErr);
  EXPECT_EQ(QueueSyncTask(nullptr), paramErr);
  EXPECT_EQ(QueueSyncTaskOnTimeBaseThread(&two, nullptr), paramErr);
  KMDoCallBacks();
  EXPECT_EQ(order.size(), 4u);
}

TEST(TimeCallBackThreads, AClockMayFireThemWhileTheyGoAndLater) {
  TestClock clock;
  std::array<std::atomic<KMCallBack>, 8> known{};
  std::atomic<bool> isOver = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      // A slot may be null, hold a callback not yet armed or one that is long gone, and
      // ExecuteCallBack has to cope with each.
      for (std::size_t at = 0; !isOver; ++at) ExecuteCallBack(known[at % known.size()]);
    });
  }
  static std::atomic<int> fired;
  fired = 0;
  // There are 5000 rounds, and more if the other threads have not fired anything by then, as the
  // test could otherwise pass without a single call.
  for (std::size_t i = 0; i < 5000 || fired == 0; ++i) {
    const TestTimeBase base(clock);
    for (std::size_t each = 0; each < 2; ++each) {
      const KMCallBack callBack = NewCallBack(base, callBackAtRateChange | callBackAtOnce);
      known[(2 * i + each) % known.size()] = callBack->clockCallBack;
      CallMeWhen(
          callBack, [](KMCallBack, Word) { ++fired; }, 0, 0, 0, 0);
      if (each == 0) DisposeCallBack(callBack);  // the other one goes with the time base
    }
  }
  isOver = true;
  for (std::thread& thread : threads) thread.join();
}
