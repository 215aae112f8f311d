#include "due_time.h"

#include <algorithm>
#include <utility>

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

// How far it is from one time to another in a direction, 1 or -1; not more than `tooFar`.
wide distanceBetween(wide from, wide to, int direction) {
  if (direction < 0) std::swap(from, to);
  wide distance = 0;
  if (__builtin_sub_overflow(to, from, &distance)) return from < to ? tooFar : -tooFar;
  return std::clamp(distance, -tooFar, tooFar);
}

// What a time base still has to move in a direction, 1 or -1, before it comes back into its range: until then it rests
// at the end.
wide restOf(TimeBase base, int direction) {
  TimeRecord unpinned{};
  const std::int32_t status = GetTimeBaseStatus(base, &unpinned);
  const std::int32_t rests = direction > 0 ? timeBaseIsBeforeStart : timeBaseIsAfterStop;
  if (!(status & rests) || status & timeBaseRateIsPending) return 0;
  const Range range = rangeOf(base);
  return distanceBetween(unpinned.value, direction > 0 ? range.start : range.stop, direction);
}

// Whether the masters bring a time base so far in a direction. Beyond their ends they stand still or jump, and the clock
// hears of that. Their times are not asked for: they go on while others are.
bool mastersReach(TimeBase base, wide time, int direction) {
  TimeBase slave = base;
  int way = direction;
  while (const TimeBase master = GetTimeBaseMasterTimeBase(slave)) {
    if (GetTimeBaseRate(slave) < 0) way = -way;
    const Range range = rangeOf(master);
    slave = master;
    TimeRecord end{way > 0 ? range.stop : range.start, 0, master};
    if (end.value >= tooFar || end.value <= -tooFar) continue;
    ConvertTime(&end, base);
    if (distanceBetween(time, end.value, direction) < 0) return false;
  }
  return true;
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
    return timeToMove(master, distance + restOf(master, direction), direction);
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

// What a clock sees when it looks at a time base. All is worked out from one moment, since the time goes on meanwhile.
struct Look {
  wide now;
  int moving;
  wide since;        // what it has passed since then is due
  bool countsSince;  // also the time itself where it was then
};

// How long until the time base passes a time in a direction, in a loop perhaps in another round.
std::uint64_t timeUntil(TimeBase base, wide time, int direction, const Look& look) {
  const bool rests = GetTimeBaseEffectiveRate(base) == 0;
  const int moving = look.moving;
  const Range range = rangeOf(base);
  if (moving == 0 || !range.holds(time)) return never;
  const std::int32_t flags = GetTimeBaseFlags(base);
  const bool turns = flags & timeBaseTurnsRound;
  if (direction != moving && !turns) return never;

  const wide length = distanceBetween(range.start, range.stop, 1);
  const wide nearest = look.countsSince ? 0 : 1;
  if (direction == moving) {
    const auto passed = [&](wide to) {
      const wide distance = distanceBetween(look.since, to, moving);
      return distance < 0 && flags & timeBaseLoops ? distance + length : distance;
    };
    const bool hasMoved = !rests || look.since != look.now;
    if (hasMoved && passed(time) >= nearest && passed(time) <= passed(look.now)) return 0;
  }
  if (rests) return never;
  wide distance = distanceBetween(look.now, time, moving);
  if (direction != moving) {
    // To the end and back.
    const wide end = moving > 0 ? range.stop : range.start;
    distance = distanceBetween(look.now, end, moving) + distanceBetween(time, end, moving);
  } else if (distance < nearest && turns) {
    distance += 2 * length;
  } else if (distance < nearest && flags & timeBaseLoops) {
    distance += length;
  }
  if (distance < nearest || !mastersReach(base, WideAdd(look.now, moving * distance), moving)) return never;
  return timeToMove(base, distance + restOf(base, moving), moving);
}

}  // namespace

std::uint64_t timeUntilEvent(ClockCallBack* callBack, Since since, bool countsSince) {
  const TimeBase base = callBack->base;
  // Asked first, because a time base notices only then that it has gone round.
  const wide now = timeOf(base);
  const int moving = directionOf(base);
  const wide seen = std::exchange(callBack->lastSeen, now);
  const int moved = std::exchange(callBack->moved, moving);
  const wide from = since == Since::now ? now : since == Since::lastLook ? seen : timeOfChange(base, now);

  std::uint64_t earliest = never;
  const auto consider = [&](std::int32_t bit, wide time, int direction) {
    if (!(callBack->which & bit)) return;
    // It may have stopped or turned just behind the time, before anybody noticed.
    const bool wasPassed = since == Since::changeOfRate && direction == moved &&
                           distanceBetween(seen, time, moved) > 0 && distanceBetween(time, from, moved) >= 0;
    earliest = wasPassed
                   ? 0
                   : std::min(earliest, timeUntil(base, time, direction, {now, moving, from, countsSince}));
  };
  if (callBack->event == callBackAtTime) {
    TimeRecord time = callBack->time;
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
