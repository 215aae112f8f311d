/*
 * Gives a sequence a time base whose master clock is set by hand. The clock is made when a call
 * first needs it; after that, times are set through the clock component and read back through the
 * time base. The direction is kept beside them, since a change of it drops frames that wait on
 * this clock. The calls for clients accept only the first stage of a chain.
 */
#include "imagesequence/timing/own_clock.h"

#include <cstddef>
#include <utility>

#include "foundation/movies_error.h"
#include "foundation/mutexes.h"
#include "host/fixed.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/calls/clock.h"
#include "kinemo/errors.h"
#include "kinemo/time_bases.h"

namespace {

// Only the sign counts: half speed backwards becomes -1, and a rate of 0 counts as forwards.
Fixed directionOf(Fixed rate) { return rate < 0 ? -fixedOne : fixedOne; }

bool isClients(ICMSequence sequence) { return isValid(sequence) && !sequence->parent; }

OSErr setTime(ICMSequence sequence, wide value, TimeScale scale) {
  const TimeRecord time{value, scale, nullptr};
  return static_cast<OSErr>(KMCodecClockSetTime(sequence->ownClock.component, &time));
}

bool hasFramesOfOwnClock(ICMSequence sequence) {
  // Codecs complete frames on threads of their own.
  const MutexHold hold(sequence->queue.lock);
  // Looks only at the frame scheduled last, which is the head of the list. The lock is free again
  // before setDirection flushes.
  return sequence->queue.scheduled && sequence->queue.scheduled->time.base == sequence->ownClock.base;
}

// Frames that wait were put in order for the other direction.
OSErr setDirection(ICMSequence sequence, Fixed rate) {
  if (sequence->ownClock.rate == rate) return noErr;
  if (hasFramesOfOwnClock(sequence)) CDSequenceFlush(sequence);
  const auto error = static_cast<OSErr>(KMCodecClockSetRate(sequence->ownClock.component, rate));
  // Remembered only once the clock has accepted it, so after a failure the same call tries again
  // instead of returning early.
  if (error == noErr) sequence->ownClock.rate = rate;
  return error;
}

}  // namespace

bool makeOwnClock(ICMSequence sequence, Fixed rate) {
  // A clock that exists keeps its direction, and `rate` is ignored. Callers that want another one
  // call setDirection afterwards.
  if (sequence->ownClock.base) return true;
  constexpr std::uint32_t isSetByHand = 2;
  const ComponentDescription description{'clok', 'icm ', 0, isSetByHand, isSetByHand};
  OwnedInstance clock;
  if (OpenAComponent(FindNextComponent(nullptr, &description), clock.out()) != noErr) return false;
  const TimeBase base = NewTimeBase();
  if (!base) return false;
  SetTimeBaseMasterClock(base, clock, nullptr);
  const TimeRecord start{0, 1, base}, stop{INT64_MAX, 1, base};
  SetTimeBaseStartTime(base, &start);
  SetTimeBaseStopTime(base, &stop);
  SetTimeBaseValue(base, 0, 1);
  // The time base itself runs forwards at 1 even for backward play; the direction goes to the
  // clock component alone.
  SetTimeBaseRate(base, fixedOne);
  KMCodecClockSetRate(clock, rate);
  // The sequence is changed only when nothing can fail any more. After a failure it still has no
  // base, and the next call starts afresh.
  sequence->ownClock.base = base;
  sequence->ownClock.component = clock.release();
  sequence->ownClock.rate = rate;
  return true;
}

void disposeOwnClock(ICMSequence sequence) {
  OwnClock& own = sequence->ownClock;
  // The base goes first, because the component is its master clock. Both fields become NULL, so a
  // second call does nothing.
  if (own.base) DisposeTimeBase(std::exchange(own.base, nullptr));
  if (own.component) CloseComponent(std::exchange(own.component, nullptr));
}

OSErr SetDSequenceNonScheduledDisplayTime(ICMSequence sequence, wide value, TimeScale scale, std::uint32_t) {
  if (!isClients(sequence) || scale < 1) return paramErr;
  return makeOwnClock(sequence, fixedOne) ? setTime(sequence, value, scale) : memFullErr;
}

OSErr GetDSequenceNonScheduledDisplayTime(ICMSequence sequence, wide* value, TimeScale* scale) {
  if (!isClients(sequence) || (!value && !scale)) return paramErr;
  // Even asking makes the clock, running forwards, so no time need have been set before.
  if (!makeOwnClock(sequence, fixedOne)) return memFullErr;
  TimeRecord time{};
  GetTimeBaseTime(sequence->ownClock.base, 0, &time);
  if (value) *value = time.value;
  if (scale) *scale = time.scale;
  return noErr;
}

OSErr SetDSequenceNonScheduledDisplayDirection(ICMSequence sequence, Fixed rate) {
  if (!isClients(sequence)) return paramErr;
  rate = directionOf(rate);
  return makeOwnClock(sequence, rate) ? setDirection(sequence, rate) : memFullErr;
}

OSErr GetDSequenceNonScheduledDisplayDirection(ICMSequence sequence, Fixed* rate) {
  if (!isClients(sequence) || !rate) return paramErr;
  if (!makeOwnClock(sequence, fixedOne)) return memFullErr;
  *rate = sequence->ownClock.rate;
  return noErr;
}

OSErr SetDSequenceManualTime(ICMSequence sequence, const ICMFrameTimeRecord* time) {
  if (!isClients(sequence) || !time) return paramErr;
  const Fixed rate = directionOf(time->rate);
  if (!makeOwnClock(sequence, rate)) return memFullErr;
  // While frames wait, an existing clock keeps its direction and only its time moves. That way
  // this call never flushes them.
  if (!sequence->queue.scheduled) setDirection(sequence, rate);
  return setTime(sequence, time->value, time->scale);
}

OSErr GetDSequenceManualTime(ICMSequence sequence, ICMFrameTimeRecord* time) {
  constexpr std::int32_t least =
      offsetof(ICMFrameTimeRecord, virtualDuration) + sizeof(ICMFrameTimeRecord::virtualDuration);
  // Asking here does not make a clock: without one the answer is paramErr. The record must reach
  // to the end of virtualDuration, as everything up to there is filled in.
  if (!isClients(sequence) || !time || time->recordSize < least || !sequence->ownClock.base) return paramErr;
  TimeRecord now{};
  GetTimeBaseTime(sequence->ownClock.base, 0, &now);
  time->value = now.value;
  time->scale = now.scale;
  time->base = sequence->ownClock.base;
  time->duration = 0;
  time->rate = sequence->ownClock.rate;
  // A longer record is marked as ending here, since nothing behind this point has been written.
  time->recordSize = least;
  time->frameNumber = 0;
  time->flags = 0;
  time->virtualStartTime = 0;
  time->virtualDuration = 0;
  return noErr;
}
