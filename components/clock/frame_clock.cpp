#include "frame_clock.h"

#include <atomic>
#include <vector>

#include "host/fixed.h"
#include "host/mutex.h"
#include "kinemo/calls/clock.h"
#include "kinemo/time_bases.h"
#include "schedule.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

// All that decides when a callback is due. Another thread may dispose of the callback itself meanwhile.
struct Armed {
  ClockCallBack* callBack;
  std::int16_t event;
  std::int32_t which;
  TimeRecord time;  // with the time base, also where the time does not count
};

struct FrameClock {
  std::atomic<Fixed> rate = fixedOne;  // only its sign counts
  Mutex mutex;
  TimeRecord time GUARDED_BY(mutex){0, 1, nullptr};
  std::vector<Armed> armed GUARDED_BY(mutex);

  // False: it was not armed.
  bool disarm(const ClockCallBack* callBack) REQUIRES(mutex) {
    return std::erase_if(armed, [&](const Armed& each) { return each.callBack == callBack; }) > 0;
  }
};

// Whether the time base has come to the callback's time, or already passed it.
bool isDue(const Armed& armed, Fixed rate) {
  const TimeBase base = armed.time.base;
  // The time base takes over the clock's scale when it is asked for its time.
  TimeRecord start{}, stop{}, now{};
  GetTimeBaseTime(base, 0, &now);
  if (armed.event == callBackAtTime) {
    stop = armed.time;
    ConvertTimeScale(&stop, now.scale);
    start = stop;
  } else {
    GetTimeBaseStartTime(base, 0, &start);
    GetTimeBaseStopTime(base, 0, &stop);
  }
  return rate < 0 ? armed.which & 2 && now.value <= start.value : armed.which & 1 && now.value >= stop.value;
}

// Callbacks run on the schedule's thread, which knows when one is disposed of.
void fireDue(FrameClock* clock) {
  std::vector<Armed> armed;
  {
    const Lock lock(clock->mutex);
    armed = clock->armed;
  }
  for (const Armed& each : armed) {
    if (!isDue(each, clock->rate)) continue;
    const Lock lock(clock->mutex);
    if (clock->disarm(each.callBack)) schedule(each.callBack, clockTime());
  }
}

void disarm(FrameClock* clock, ClockCallBack* callBack) {
  const Lock lock(clock->mutex);
  clock->disarm(callBack);
}

OSErr getFrameTime(FrameClock* clock, TimeRecord* time) {
  const Lock lock(clock->mutex);
  time->value = clock->time.value;
  time->scale = clock->time.scale;
  return noErr;
}

OSErr setTime(FrameClock* clock, const TimeRecord* time) {
  if (time->scale < 1) return paramErr;
  {
    const Lock lock(clock->mutex);
    clock->time = *time;
  }
  fireDue(clock);
  return noErr;
}

OSErr setRate(FrameClock* clock, Fixed rate) {
  clock->rate = rate;
  return noErr;
}

OSErr getFrameRate(FrameClock* clock, Fixed* rate) {
  *rate = clock->rate;
  return noErr;
}

OSErr disposeFrameCallBack(FrameClock* clock, ClockCallBack* callBack) {
  disarm(clock, callBack);
  forget(callBack);
  delete callBack;
  return noErr;
}

OSErr callMeAtFrame(FrameClock* clock, ClockCallBack* callBack, std::int32_t which, TimeValue time,
                    TimeScale scale) {
  AddCallBackToTimeBase(callBack);
  if (!callBack->isAtTimeOrEnd()) return noErr;
  if (!(which & 3) || (callBack->event == callBackAtTime && scale <= 0)) return paramErr;
  {
    const Lock lock(clock->mutex);
    clock->armed.push_back({callBack, callBack->event, which, {time, scale, callBack->base}});
  }
  fireDue(clock);
  return noErr;
}

OSErr cancelFrameCallBack(FrameClock* clock, ClockCallBack* callBack) {
  disarm(clock, callBack);
  schedule(callBack, never);
  RemoveCallBackFromTimeBase(callBack);
  return noErr;
}

OSErr baseChanged(FrameClock* clock, ClockCallBack* callBack) {
  if (callBack->isAtTimeOrEnd()) {
    fireDue(clock);
  } else {
    ExecuteCallBack(callBack);
  }
  return noErr;
}

OSErr endsChanged(FrameClock* clock, ClockCallBack* callBack, bool, bool) {
  fireDue(clock);
  // It may be given up before the thread comes to it.
  if (schedule(callBack, never) != never) ExecuteCallBack(callBack);
  return noErr;
}

OSErr setFrameTimeBase(FrameClock*, TimeBase) { return noErr; }

constexpr ComponentOperation frameClockCalls[] = {
    {openComponentSelector, receiveCall<makeStorage<FrameClock>>},
    {closeComponentSelector, receiveCall<deleteStorage<FrameClock>>},
    {ClockGetTimeSelector, receiveWhole<getFrameTime>},
    {ClockNewCallBackSelector, receiveCall<newCallBack>},
    {ClockDisposeCallBackSelector, receiveCall<disposeFrameCallBack>},
    {ClockCallMeWhenSelector, receiveWhole<callMeAtFrame>},
    {ClockCancelCallBackSelector, receiveWhole<cancelFrameCallBack>},
    {ClockRateChangedSelector, receiveWhole<baseChanged>},
    {ClockTimeChangedSelector, receiveWhole<baseChanged>},
    {ClockSetTimeBaseSelector, receiveCall<setFrameTimeBase>},
    {ClockStartStopChangedSelector, receiveWhole<endsChanged>},
    {ClockGetRateSelector, receiveWhole<getFrameRate>},
    {KMCodecClockSetTimeSelector, receiveWhole<setTime>},
    {KMCodecClockSetRateSelector, receiveCall<setRate>},
    {KMCodecClockGetRateSelector, receiveWhole<getFrameRate>},
};

}  // namespace

const std::span<const ComponentOperation> frameClockOperations = frameClockCalls;
