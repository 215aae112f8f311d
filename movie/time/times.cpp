// Moving points in time from one time base to another.
#include <algorithm>

#include "foundation/arithmetic.h"
#include "host/fixed.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

// How a time base gets its time from one above it, or from its clock: time = that time * rate + offset. This
// and the next two look at masters: with timeBaseLinks locked.
struct Mapping {
  Fixed rate = fixedOne;
  wide offset = 0;
};

Mapping mappingFrom(TimeBase above, TimeBase base) {
  Mapping mapping;
  for (; base != above; base = base->tree.master) {
    const Lock lock(base->mutex);
    mapping.offset = WideAdd(mapping.offset, timeAtSource(base->timeOffset, mapping.rate, 0));
    mapping.rate = FixMul(mapping.rate, base->rate);
  }
  return mapping;
}

// The lowest time base that both follow, or are; NULL when there is none.
TimeBase commonMaster(TimeBase a, TimeBase b) {
  while (a && !isOrFollows(b, a, bySource)) a = a->tree.master;
  return a;
}

Component clockComponentOf(TimeBase base) {
  while (base->tree.master) base = base->tree.master;
  return base->clockComponent;
}

// Carries the value through the time that both time bases have in common, without asking what time it is.
// False when there is none, or when the value's own time base stands still, so that its times say nothing
// about that.
bool carryOver(TimeRecord* time, TimeBase base) {
  Lock lock(timeBaseLinks);
  const TimeBase common = commonMaster(time->base, base);
  if (!common && clockComponentOf(time->base) != clockComponentOf(base)) return false;
  const Mapping from = mappingFrom(common, time->base), to = mappingFrom(common, base);
  lock.unlock();
  if (from.rate == 0) return false;
  time->value = WideSubtract(time->value, from.offset);
  CompMulDiv(&time->value, to.rate, from.rate);
  time->value = WideAdd(time->value, to.offset);
  time->base = base;
  return true;
}

// Places the time as far from the present on the new time base as it is on its own.
void placeByPresent(TimeRecord* time, TimeBase base, bool atRate1) {
  TimeRecord present{};
  GetTimeBaseTime_priv(time->base, time->scale, &present);
  wide distance = WideSubtract(present.value, time->value);
  const Fixed speed = GetTimeBaseEffectiveRate_priv(time->base);
  if (!atRate1 && speed != 0) CompMulDiv(&distance, GetTimeBaseEffectiveRate_priv(base), speed);
  GetTimeBaseTime_priv(base, time->scale, time);
  time->value = WideSubtract(time->value, distance);
}

// Programs remember times for longer than the movie is open. Then they belong to no time base any more.
Kept<TimeBaseRecord> holdBaseOf(TimeRecord* time) {
  Kept<TimeBaseRecord> base = liveTimeBase(time->base);
  if (!base) time->base = nullptr;
  return base;
}

}  // namespace

TimeValue limitedTimeValue(wide time) {
  return static_cast<TimeValue>(std::clamp<wide>(time, INT32_MIN, INT32_MAX));
}

TimeValue unsignedTimeValue(wide time) {
  const bool fits = time >= -0x100000000 && time < 0x100000000;
  return fits ? static_cast<TimeValue>(time) : limitedTimeValue(time);
}

void ConvertTime_priv(TimeRecord* time, TimeBase base) {
  const Kept<TimeBaseRecord> own = holdBaseOf(time);
  if (!time->base) time->base = base;
  if (time->scale == 0 && time->base) time->scale = time->base->scale;
  if (!base || time->base == base) return;
  ConvertTimeScale_priv(time, base->scale);
  if (!carryOver(time, base)) placeByPresent(time, base, false);
}

void ConvertTimeAtRate1_priv(TimeRecord* time, TimeBase base) {
  if (!time || !base) return;
  const Kept<TimeBaseRecord> own = holdBaseOf(time);
  ConvertTimeScale_priv(time, base->scale);
  if (time->base && time->base != base) placeByPresent(time, base, true);
  time->base = base;
}

void ConvertTimeToClockTime_priv(TimeRecord* time) {
  const Kept<TimeBaseRecord> own = holdBaseOf(time);
  const TimeBase base = time->base;
  if (!base) return;
  ConvertTimeScale_priv(time, base->scale);
  const Mapping mapping = [=] {
    const Lock lock(timeBaseLinks);
    return mappingFrom(nullptr, base);
  }();
  if (mapping.rate == 0) {
    TimeRecord clockTime{};
    readClock(getMasterClock(base), &clockTime);
    time->value = WideAdd(clockTime.value, WideSubtract(time->value, currentTime(base).value));
  } else {
    time->value = WideSubtract(time->value, mapping.offset);
    const Fixed speed = GetTimeBaseEffectiveRate_priv(base);
    if (speed != 0) CompMulDiv(&time->value, fixedOne, speed);
  }
  time->base = nullptr;
}

void AddTime_priv(TimeRecord* time, const TimeRecord* added) {
  TimeRecord converted = *added;
  ConvertTimeScale_priv(&converted, time->scale);
  time->value = WideAdd(time->value, converted.value);
}

void SubtractTime_priv(TimeRecord* time, const TimeRecord* subtracted) {
  TimeRecord converted = *subtracted;
  const Kept<TimeBaseRecord> own = holdBaseOf(&converted), other = holdBaseOf(time);
  if (converted.base) ConvertTime_priv(&converted, time->base);
  ConvertTimeScale_priv(&converted, time->scale);
  time->value = WideSubtract(time->value, converted.value);
  if (converted.base) time->base = nullptr;
}
