// Time bases inside the library. The calls are described in kinemo/time_bases.h;
// GetTimeBaseTimesForLastChange and the property calls are called by their public names.
#pragma once

#include "host/components.h"
#include "host/kept.h"
#include "kinemo/types.h"

struct MoviesPerThreadStorage;

TimeBase NewTimeBase_priv();
void DisposeTimeBase_priv(TimeBase base);
// Whose time it is: its media hear of other clocks. NULL when the movie goes.
void setMovieOfTimeBase(TimeBase base, Movie movie);
// On the movie's thread: of what changed on one of the library's own.
void tellMovieWhatWasLeft(TimeBase base);

// Its own scale, in which it counts.
TimeScale timeBaseScale(TimeBase base);

// None of its callbacks runs any more when this returns, but for those that wait for the disposal. A procedure that
// waits for the calling thread goes on, and is not called again.
void endCallBacks(TimeBase base);
// The same without waiting, for the clock's thread: those that run on other threads go on.
void stopCallBacks(TimeBase base);
// Calls those that wait for the disposal. None of them runs any more when this returns.
void callAtDisposal(TimeBase base);

// The two halves of the end of a thread's time bases, but for those of films that are still there.
void endThreadsCallBacks(MoviesPerThreadStorage* thread);
// Between them where the second half comes later: those that wait for the disposal, also of films.
void callAtThreadsDisposal(MoviesPerThreadStorage* thread);
void disposeThreadsTimeBases(MoviesPerThreadStorage* thread);
// Takes all time bases from a thread whose movies block goes: they have no thread then.
void abandonTimeBases(MoviesPerThreadStorage* thread);

TimeValue GetTimeBaseTime_priv(TimeBase base, TimeScale scale, TimeRecord* time);
void SetTimeBaseTime_priv(TimeBase base, const TimeRecord* time);
// The same for one that runs and goes on from there like one that starts: as soon as its clock lets it.
void startTimeBaseAt(TimeBase base, const TimeRecord* time);
void SetTimeBaseValue_priv(TimeBase base, TimeValue value, TimeScale scale);
void SetTimeBaseZero_priv(TimeBase base, const TimeRecord* zero);

// Holds a time base for a client, who may keep it for longer than it lives, and read it on any thread while
// its own thread disposes of it. Nothing for one that is gone.
Kept<TimeBaseRecord> liveTimeBase(TimeBase base);

Fixed GetTimeBaseRate_priv(TimeBase base);
void SetTimeBaseRate_priv(TimeBase base, Fixed rate);
Fixed GetTimeBaseEffectiveRate_priv(TimeBase base);
Fixed GetTimeBasePrerollRate_priv(TimeBase base);
void SetTimeBasePrerollRate_priv(TimeBase base, Fixed rate);

TimeValue GetTimeBaseStartTime_priv(TimeBase base, TimeScale scale, TimeRecord* time);
void SetTimeBaseStartTime_priv(TimeBase base, const TimeRecord* time);
TimeValue GetTimeBaseStopTime_priv(TimeBase base, TimeScale scale, TimeRecord* time);
void SetTimeBaseStopTime_priv(TimeBase base, const TimeRecord* time);
std::int32_t GetTimeBaseFlags_priv(TimeBase base);
void SetTimeBaseFlags_priv(TimeBase base, std::int32_t flags);

std::int32_t GetTimeBaseStatus_priv(TimeBase base, TimeRecord* unpinned);
[[nodiscard]] OSErr GetTimeBaseRateChangeStatus_priv(TimeBase base, TimeScale scale, Fixed* rate,
                                                     std::int32_t* status, TimeRecord* timeAtChange,
                                                     TimeRecord* sourceTimeAtChange, TimeRecord* unpinned);

ComponentInstance GetTimeBaseMasterClock_priv(TimeBase base);
void SetTimeBaseMasterClock_priv(TimeBase base, ComponentInstance clock, const TimeRecord* slaveZero);
TimeBase GetTimeBaseMasterTimeBase_priv(TimeBase base);
void SetTimeBaseMasterTimeBase_priv(TimeBase base, TimeBase master, const TimeRecord* slaveZero);
[[nodiscard]] OSErr SetTimeBaseOffsetTimeBase_priv(TimeBase base, TimeBase master, const TimeRecord* offset);
TimeBase GetTimeBaseMasterOffsetTimeBase_priv(TimeBase base);

[[nodiscard]] OSErr DetachTimeBaseFromCurrentThread_priv(TimeBase base);
// Whether time bases of other movies would leave the thread with this one.
bool leadsOtherMovies(TimeBase base);
[[nodiscard]] OSErr AttachTimeBaseToCurrentThread_priv(TimeBase base);
[[nodiscard]] OSErr GetTimeBaseThreadAttachState_priv(TimeBase base, bool* attachedHere,
                                                      bool* attachedAnywhere);

[[nodiscard]] OSErr KMGetWallClockTimeBase_priv(TimeBase* base);
