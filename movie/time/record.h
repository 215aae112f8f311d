// The record behind a time base, and what the files of this folder share.
#pragma once

#include <atomic>

#include "foundation/workplace.h"
#include "host/components.h"
#include "host/kept.h"
#include "host/mutex.h"
#include "host/system.h"
#include "kinemo/types.h"

struct MoviesPerThreadStorage;

constexpr wide earliestTime = INT64_MIN;  // a time base without a start
constexpr wide latestTime = INT64_MAX;    // ... and without a stop
constexpr TimeScale microseconds = 1000000;

// For what ties time bases, callbacks and threads together: the lists of each thread and of each time base. Held
// for a few instructions only.
extern Mutex timeBaseLinks;

// How a time base hangs in a tree of them. New slaves come first. Changed under timeBaseLinks, and only by
// the thread that owns the time base, which reads them without it.
struct TreeLinks {
  std::atomic<TimeBase> master{nullptr};  // any thread may see whether there is one
  TimeBase firstSlave = nullptr, nextSlave = nullptr;
  std::uint64_t number = 0;  // higher than those of older slaves of the same master
};

enum class Loop : std::uint8_t { stays, jumped, turned };

struct TimeBaseRecord : KeptRecord {
  // Any thread may read these. The scale is that of the source; all times below are in it.
  std::atomic<Fixed> rate{0};
  std::atomic<TimeScale> scale{microseconds};
  std::atomic<std::uint16_t> flags{0};

  // The source: a clock or a master, never both. Without either the time stands still.
  std::atomic<ComponentInstance> clock{nullptr};
  std::atomic<Component> clockComponent{nullptr};
  std::atomic<bool> clockHasRate{false};
  bool clockIsCallers = false;  // it is left open when it is given up
  TreeLinks tree;

  // The offset master. Its slaves have clocks of their own and follow its changes, each so much later.
  TreeLinks offsetTree;

  Mutex mutex;  // nothing else is called while it is held
  TimeRecord startOffset GUARDED_BY(mutex){};
  // time = source time * rate + timeOffset, then kept between start and stop
  wide timeOffset GUARDED_BY(mutex) = 0;
  wide currentTime GUARDED_BY(mutex) = 0;
  // It stands still, and currentTime holds until something changes.
  bool isFrozen GUARDED_BY(mutex) = false;
  // The time went round, but its clocks have not heard of it yet.
  Loop untoldLoop GUARDED_BY(mutex) = Loop::stays;
  wide startTime GUARDED_BY(mutex) = earliestTime, stopTime GUARDED_BY(mutex) = latestTime;
  // As they were set: a clock that counts coarser may go again.
  TimeRecord givenStart GUARDED_BY(mutex){earliestTime, microseconds, nullptr};
  TimeRecord givenStop GUARDED_BY(mutex){latestTime, microseconds, nullptr};
  Fixed prerollRate GUARDED_BY(mutex) = 0;
  // By the last change of rate, and when that takes effect on the source and on the time base.
  Fixed requestedRate GUARDED_BY(mutex) = 0;
  wide changeSourceTime GUARDED_BY(mutex) = 0, changeTime GUARDED_BY(mutex) = 0;
  // Where it was when the change took effect that clocks hear of just now.
  wide announcedTime GUARDED_BY(mutex) = 0;
  // Of rate or time: the own time with a clock, the master's with a master. The same moment in microseconds
  // of the host; 0: not known.
  TimeRecord lastChange GUARDED_BY(mutex){};
  std::uint64_t lastChangeHostTime GUARDED_BY(mutex) = 0;
  bool lastChangeWasLoop GUARDED_BY(mutex) = false;
  KMUUID uuid GUARDED_BY(mutex){};

  std::atomic<Movie> movie{nullptr};  // whose time it is, if any's
  // Of another source, start or stop, and of another rate: changes that came from one of the library's own threads.
  std::atomic<bool> mediaHearLater{false}, movieHearsLater{false};
  Workplace procedures{};  // where those of its callbacks run

  std::atomic<MoviesPerThreadStorage*> owner{nullptr};  // changes only under timeBaseLinks
  TimeBase nextInThread GUARDED_BY(timeBaseLinks) = nullptr;
  QueueHeader callBacks GUARDED_BY(timeBaseLinks){};
  std::uint64_t lastCallBackNumber GUARDED_BY(timeBaseLinks) = 0;
  std::int32_t threadBoundCallBacks GUARDED_BY(timeBaseLinks) = 0;
  bool callBacksHaveEnded GUARDED_BY(timeBaseLinks) = false, goesWithThread GUARDED_BY(timeBaseLinks) = false;
  bool hasCalledAtLeaving GUARDED_BY(timeBaseLinks) = false;  // those that wait for the disposal
  // Changes that are being announced, of this time base and of all below it: meanwhile no callback runs at
  // once.
  std::int32_t holds GUARDED_BY(timeBaseLinks) = 0, treeHolds GUARDED_BY(timeBaseLinks) = 0;
};

// --- tree.cpp

// The trees of masters and of offset masters.
using Tree = TreeLinks TimeBaseRecord::*;
constexpr Tree bySource = &TimeBaseRecord::tree;
constexpr Tree byOffset = &TimeBaseRecord::offsetTree;

void joinMaster(TimeBase base, TimeBase master, Tree tree);
void leaveMaster(TimeBase base, Tree tree);
// The master, for any thread; or NULL.
Kept<TimeBaseRecord> masterOf(TimeBase base);
// For any thread.
bool hasSlaves(TimeBase base, Tree tree);
// Whether a time base is this one, or stands above it.
bool isOrFollows(TimeBase base, TimeBase master, Tree tree);
// The same through both trees. Nothing may depend on itself.
bool isOrDependsOn(TimeBase base, TimeBase master);

// The first slave that is older than a number, which becomes its own; none at the end.
Kept<TimeBaseRecord> slaveBefore(TimeBase master, Tree tree, std::uint64_t* number);

// Calls the procedure for each slave. It may dispose of any of them, and other threads may change them.
template <typename Procedure>
void forEachSlave(TimeBase master, Tree tree, Procedure procedure) {
  std::uint64_t number = UINT64_MAX;
  while (const Kept<TimeBaseRecord> slave = slaveBefore(master, tree, &number)) procedure(slave.get());
}

// --- sources.cpp

// The clock at the top of the chain of masters, or NULL.
ComponentInstance getMasterClock(TimeBase base);
// What a clock shows. False when it does not answer.
bool readClock(ComponentInstance clock, TimeRecord* time);
// Opens the default clock for a new time base. False when there is none; one that does not open leaves the
// time base without a source.
bool takeDefaultClock(TimeBase base);
// Gives up the clock or the master.
void leaveSource(TimeBase base);
// Tells the media of all movies that follow the time base that it has another source, start or stop, or
// loops otherwise. On one of the library's own threads they hear of it later, since the movie's thread may just read
// or end them.
void tellMedia(TimeBase base);
// Tells those movies how fast they play, for callbacks that sleep because no clock is there.
void tellMoviesOfRate(TimeBase base);

// --- current_time.cpp

// The time that belongs to a time of the source.
wide timeAtSource(wide sourceTime, Fixed rate, wide offset);
// Reads the source and works out the time anew. Answers bits of TimeBaseStatus; `unpinned` may be NULL.
std::int32_t UpdateTimeBaseTime(TimeBase base, TimeRecord* unpinned);
// A time moved between start and stop. Adds to the status where that was needed.
wide pinnedTime(TimeBase base, wide time, std::int32_t* status) REQUIRES(base->mutex);
// Announces that the time base or one of its masters went round. Waits with that while this thread holds a
// callback's mutex, because it takes those of other callbacks.
void tellOfLoops(TimeBase base);
// Whether that was the last change of its rate or time. False with a master, whose business it is.
bool hasGoneRound(TimeBase base);
// The current time in the time base's own scale.
TimeRecord currentTime(TimeBase base);
// Puts all times of the time base into another scale.
void changeScale(TimeBase base, TimeScale scale) REQUIRES(base->mutex);

// --- rates.cpp

// When a change of rate is to take effect, on the clock: as soon as it can, but not before so much time has
// passed; or at an exact time.
struct RateChangeTime {
  wide delay = 0;
  bool isExact = false;
  wide time = 0;
};
// Changes the rate and announces that, whatever the rate was.
void changeRate(TimeBase base, Fixed rate, const RateChangeTime& when);

// --- offsets.cpp

void setRateWithOffsetSlaves(TimeBase base, Fixed rate);
// How far an offset slave is behind its master while both run at a rate, in some scale.
wide delayOfOffsetSlave(TimeBase slave, Fixed rate, TimeScale scale);
// The same now, when one of them may still wait for its start.
wide presentDelayOfOffsetSlave(TimeBase slave, TimeBase master, TimeScale scale);
// The stop time of an offset slave for one of its master, which is given in some scale.
wide stopOfOffsetSlave(TimeBase slave, wide stop, TimeScale scale);

// --- setting.cpp

// Sets the time, in the time base's scale, and announces that.
void SetTimeBaseCompValue(TimeBase base, wide value);

// --- announcements.cpp. Each tells the clocks of the time base and of all its slaves, whose callbacks then
// are due, and at the end runs those that were held back.

// Whether the time base or a tree that it is in is held.
bool isHeld(const TimeBaseRecord* base) REQUIRES(timeBaseLinks);
void announceRateChange(TimeBase base);
// Notes for the time base and its slaves that a change took effect at this time of it. They go on while one
// clock after the other hears of that, and what they pass meanwhile counts as reached. Comes before each
// announcement of a change of rate or time.
void noteChange(TimeBase base, wide time);
void announceStartStopChange(TimeBase base, bool startChanged, bool stopChanged);
void MasterTimeChange(TimeBase base);
// Lets the clocks look whether a callback is due that they have not come to yet. It is queued, but does not
// run.
void fireWhatIsDue(TimeBase base);
// The two halves of the last one, for a change that must not be seen before it is complete.
void beginTimeChange(TimeBase base);
void endTimeChange(TimeBase base);

// --- threads.cpp

// Let the callbacks of a time base and its slaves sleep while their clock or thread changes, and wake them
// again.
void MasterHibernateTimeBase(TimeBase base);
void MasterWakeUpTimeBase(TimeBase base);
MoviesPerThreadStorage* threadOf(TimeBase base);
void addToThread(TimeBase base, MoviesPerThreadStorage* thread);
void removeFromThread(TimeBase base);

// The same as threadOf(), for whoever has work for that thread, which may end meanwhile: it waits until this goes.
class OwnerInUse {
 public:
  explicit OwnerInUse(TimeBase base);
  ~OwnerInUse();
  OwnerInUse(const OwnerInUse&) = delete;
  OwnerInUse& operator=(const OwnerInUse&) = delete;
  operator MoviesPerThreadStorage*() const { return thread_; }

 private:
  AtWork inside_;
  MoviesPerThreadStorage* thread_;
  bool isOwn_;
};
