// The clock that drives time bases unless they are given another one: the host's, in microseconds.
#include <cstring>

#include "due_time.h"
#include "frame_clock.h"
#include "host/components.h"
#include "host/fixed.h"
#include "kinemo/calls/clock.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/time_bases.h"
#include "schedule.h"
#include "shared/sound_clock.h"
#include "shared/whole_call.h"

namespace {

constexpr TimeScale microseconds = 1000000;

// Looks at the time base, and fires the callback or schedules it.
void watch(ClockCallBack* callBack, Since since, bool countsSince) {
  const std::uint64_t wait = timeUntilEvent(callBack, since, countsSince);
  callBack->stoodStill = GetTimeBaseEffectiveRate(callBack->base) == 0;
  if (wait == 0) {
    ExecuteCallBack(callBack);
  } else {
    schedule(callBack, wait == never ? never : clockTime() + wait);
  }
}

// The time base moves otherwise than before. What was due by then has happened all the same.
void watchAnew(ClockCallBack* callBack, Since since, bool countsSince) {
  if (schedule(callBack, never) <= clockTime()) {
    ExecuteCallBack(callBack);
  } else {
    watch(callBack, since, countsSince);
  }
}

// `sound` is the property of that name; NULL for the host's own time.
OSErr getTime(const SoundClock* sound, TimeRecord* time) {
  time->value = static_cast<wide>(clockTime()) + (sound ? sound->ahead.load() : 0);
  time->scale = microseconds;
  return noErr;
}

// The clock can follow a sound device: the value of 'clok' 'soun' is the address of a SoundClock. Its time
// changes only a little at once, and it lives as long as the process.
ComponentResult setProperty(ComponentCallBlock* block, Word) {
  constexpr auto set = [](ComponentInstance clock, OSType propertyClass, OSType property, std::uint32_t size,
                          const void* value) -> OSErr {
    if (propertyClass != 'clok' || property != 'soun') return noSuchProperty;
    Word sound;
    if (size != sizeof sound || !value) return paramErr;
    std::memcpy(&sound, value, sizeof sound);
    SetComponentInstanceStorage(clock, sound);
    return noErr;
  };
  ComponentInstance clock = nullptr;
  std::memcpy(&clock, reinterpret_cast<const char*>(block + 1) + block->parameterBytes, sizeof clock);
  return receiveCall<set>(block, clock);
}

OSErr disposeCallBack(Word, ClockCallBack* callBack) {
  forget(callBack);
  delete callBack;
  return noErr;
}

OSErr callMeWhen(const SoundClock* sound, ClockCallBack* callBack, std::int32_t which, TimeValue time,
                 TimeScale scale) {
  callBack->sound = sound;
  if (callBack->isAtTimeOrEnd()) {
    if (!(which & 3) || (callBack->event == callBackAtTime && scale <= 0)) return paramErr;
    callBack->which = which;
    callBack->time = {time, scale, callBack->base};
    watch(callBack, Since::now, false);
  }
  AddCallBackToTimeBase(callBack);
  return noErr;
}

OSErr cancelCallBack(Word, ClockCallBack* callBack) {
  schedule(callBack, never);
  RemoveCallBackFromTimeBase(callBack);
  return noErr;
}

OSErr rateChanged(Word, ClockCallBack* callBack) {
  if (callBack->isAtTimeOrEnd()) {
    watchAnew(callBack, Since::changeOfRate, callBack->stoodStill);
  } else {
    ExecuteCallBack(callBack);
  }
  return noErr;
}

OSErr timeChanged(Word, ClockCallBack* callBack) {
  if (callBack->isAtTimeOrEnd()) {
    watchAnew(callBack, Since::jump, true);
  } else {
    ExecuteCallBack(callBack);
  }
  return noErr;
}

OSErr startStopChanged(Word, ClockCallBack* callBack, bool, bool) {
  watchAnew(callBack, Since::lastLook, false);
  return noErr;
}

// It serves any number of time bases, each callback knows its own.
OSErr setTimeBase(Word, TimeBase) { return noErr; }

OSErr getRate(Word, Fixed* rate) {
  *rate = fixedOne;
  return noErr;
}

// A change takes effect at once, but a movie starts with the first sound that can still be heard.
OSErr getTimesForRateChange(const SoundClock* sound, Fixed before, Fixed after, TimeRecord* now,
                            TimeRecord* change, TimeRecord* granularity) {
  getTime(sound, now);
  *change = *now;
  if (sound && before == 0 && after != 0) change->value += sound->delayOfStart(now->value - sound->ahead);
  *granularity = {1, microseconds, nullptr};
  return noErr;
}

OSErr getRateChangeConstraints(Word, TimeRecord* shortest, TimeRecord* longest) {
  if (shortest) shortest->value = 0;
  if (longest) longest->value = 0;
  return noErr;
}

constexpr ComponentOperation clockCalls[] = {
    {ClockGetTimeSelector, receiveWhole<getTime>},
    {ClockNewCallBackSelector, receiveCall<newCallBack>},
    {ClockDisposeCallBackSelector, receiveCall<disposeCallBack>},
    {ClockCallMeWhenSelector, receiveWhole<callMeWhen>},
    {ClockCancelCallBackSelector, receiveWhole<cancelCallBack>},
    {ClockRateChangedSelector, receiveWhole<rateChanged>},
    {ClockTimeChangedSelector, receiveWhole<timeChanged>},
    {ClockSetTimeBaseSelector, receiveCall<setTimeBase>},
    {ClockStartStopChangedSelector, receiveWhole<startStopChanged>},
    {ClockGetRateSelector, receiveWhole<getRate>},
    {ClockGetTimesForRateChangeSelector, receiveWhole<getTimesForRateChange>},
    {ClockGetRateChangeConstraintsSelector, receiveCall<getRateChangeConstraints>},
    {KMSetComponentPropertySelector, setProperty},
};

const ComponentRegistration registrations[] = {
    {{'clok', 'micr', 'vlmr', 1 | componentIsThreadSafe, 0}, 1, "Microsecond Clock", clockCalls},
    {{'clok', 'icm ', 'vlmr', 2 | componentIsThreadSafe, 0}, 1, "Frame Clock", frameClockOperations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
