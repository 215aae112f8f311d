#include "due_time.h"

#include <algorithm>

#include "host/fixed.h"
#include "kinemo/arithmetic.h"
#include "kinemo/time_bases.h"

namespace {

constexpr wide tooFar = wide{1} << 53;  // 285 years of microseconds; ends that are not set lie behind that

struct Range {
  wide start, stop;
  bool holds(wide time) const { return time >= start && time <= stop; }
};

Range rangeOf(TimeBase base) {
  TimeRecord start{}, stop{};
  GetTimeBaseStartTime(base, 0, &start);
  GetTimeBaseStopTime(base, 0, &stop);
  return {start.value, stop.value};
}

wide timeOf(TimeBase base) {
  TimeRecord now{};
  GetTimeBaseTime(base, 0, &now);
  return now.value;
}

// The same for one that comes back into its range in a direction, 1 or -1: until then it rests, and its time lies
// outside.
wide unpinnedTimeOf(TimeBase base, int direction) {
  const wide now = timeOf(base);
  TimeRecord unpinned{};
  const std::int32_t status = GetTimeBaseStatus(base, &unpinned);
  const std::int32_t rests = direction > 0 ? timeBaseIsBeforeStart : timeBaseIsAfterStop;
  return status & rests && !(status & timeBaseRateIsPending) ? unpinned.value : now;
}

// How far it is from one time to another in a direction, 1 or -1; not more than `tooFar`.
wide distanceBetween(wide from, wide to, int direction) {
  if (direction < 0) std::swap(from, to);
  wide distance = 0;
  if (__builtin_sub_overflow(to, from, &distance)) return from < to ? tooFar : -tooFar;
  return std::clamp(distance, -tooFar, tooFar);
}

// How long the time base takes to move so far in a direction.
std::uint64_t timeToMove(TimeBase base, wide distance, int direction) {
  const Fixed rate = GetTimeBaseRate(base);
  if (rate == 0) return never;
  if (rate < 0) direction = -direction;
  const Fixed speed = rate < 0 ? FixMul(rate, -fixedOne) : rate;
  if (speed != fixedOne) {
    std::uint32_t remainder = 0;
    CompMulDivTrunc(&distance, fixedOne, speed, &remainder);
    // Times are rounded up, and backward it must not come too early either.
    if (distance < tooFar && (remainder != 0 || rate < 0)) ++distance;
  }
  if (distance >= tooFar) return never;

  if (const TimeBase master = GetTimeBaseMasterTimeBase(base)) {
    // Beyond its ends the master stands still or jumps, and the clock hears of that.
    const wide end = WideAdd(unpinnedTimeOf(master, direction), direction * distance);
    return rangeOf(master).holds(end) ? timeToMove(master, distance, direction) : never;
  }
  if (direction < 0) return never;
  TimeRecord unpinned{};
  const bool waits = GetTimeBaseStatus(base, &unpinned) & timeBaseRateIsPending;
  const wide wait = WideSubtract(distance, waits ? unpinned.value : 0);
  return wait >= 0 && wait < tooFar ? static_cast<std::uint64_t>(wait) : never;
}

// Where it was when it changed, or now for one that does not tell.
wide timeOfChange(TimeBase base, wide now) {
  TimeRecord change{};
  const OSErr error = KMTimeBaseGetProperty(base, 'kmim', 'chng', sizeof change, &change, nullptr);
  return error == noErr ? change.value : now;
}

// 1 or -1 when it plays, also when it has come to its end meanwhile, or else 0.
int directionOf(TimeBase base) {
  int direction = 1;
  for (; base && direction != 0; base = GetTimeBaseMasterTimeBase(base)) {
    const Fixed rate = GetTimeBaseRate(base);
    direction = rate == 0 ? 0 : rate < 0 ? -direction : direction;
  }
  return direction;
}

// How long until the time base passes a time in a direction, in a loop perhaps in another round.
std::uint64_t timeUntil(TimeBase base, wide time, int direction, bool countsNow, bool hasChanged) {
  // Asked first, because a time base notices only then that it has gone round.
  const wide now = timeOf(base);
  const bool rests = GetTimeBaseEffectiveRate(base) == 0;
  const int moving = directionOf(base);
  const Range range = rangeOf(base);
  if (moving == 0 || !range.holds(time)) return never;
  const std::int32_t flags = GetTimeBaseFlags(base);
  const bool turns = flags & timeBaseTurnsRound;
  if (direction != moving && !turns) return never;

  const wide length = distanceBetween(range.start, range.stop, 1);
  const wide nearest = countsNow ? 0 : 1;
  if (hasChanged && direction == moving) {
    const wide change = timeOfChange(base, now);
    const auto sinceChange = [&](wide to) {
      const wide distance = distanceBetween(change, to, moving);
      return distance < 0 && flags & timeBaseLoops ? distance + length : distance;
    };
    const bool hasMoved = !rests || change != now;
    if (hasMoved && sinceChange(time) >= nearest && sinceChange(time) <= sinceChange(now)) return 0;
  }
  if (rests) return never;
  wide distance = distanceBetween(unpinnedTimeOf(base, moving), time, moving);
  if (direction != moving) {
    // To the end and back.
    const wide end = moving > 0 ? range.stop : range.start;
    distance = distanceBetween(now, end, moving) + distanceBetween(time, end, moving);
  } else if (distance < nearest && turns) {
    distance += 2 * length;
  } else if (distance < nearest && flags & timeBaseLoops) {
    distance += length;
  }
  return distance < nearest ? never : timeToMove(base, distance, moving);
}

}  // namespace

std::uint64_t timeUntilEvent(const ClockCallBack& callBack, bool countsNow, bool hasChanged) {
  const TimeBase base = callBack.base;
  std::uint64_t earliest = never;
  const auto consider = [&](std::int32_t bit, wide time, int direction) {
    if (callBack.which & bit)
      earliest = std::min(earliest, timeUntil(base, time, direction, countsNow, hasChanged));
  };
  if (callBack.event == callBackAtTime) {
    TimeRecord time = callBack.time;
    ConvertTimeScale(&time, 0);
    consider(callBackForward, time.value, 1);
    consider(callBackBackward, time.value, -1);
  } else {
    const Range range = rangeOf(base);
    consider(callBackAtStop, range.stop, 1);
    consider(callBackAtStart, range.start, -1);
  }
  return earliest;
}
