#include "objectmodel/movies/timed_callbacks.h"

#include <algorithm>
#include <utility>

#include "host/drop_error.h"
#include "kinemo/time_bases.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/time/callbacks.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/time_scale.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"

void KMMovieTimedCallbacks::Finalize() {
  // A movie that is gone has taken them with it.
  const bool areThere = ValidateMovie(object_.movie());
  for (KMCallBack* callBack : {&rateChange_, &timeJump_, &next_.callBack}) {
    KMCallBack old = std::exchange(*callBack, nullptr);
    if (areThere) DisposeCallBack_priv(old);
  }
  entries_.clear();
}

// ---- What the time base tells

template <void (KMMovieTimedCallbacks::*event)()>
void KMMovieTimedCallbacks::call(KMCallBack, Word callbacks) {
  auto* self = callbacks.to<KMMovieTimedCallbacks*>();
  // Whoever gets a notification may close the movie, and with it these callbacks.
  const auto object = self->object_.weak_from_this().lock();
  const auto held = object ? self->object_.callbacks() : nullptr;
  if (!held) return;
  self->followTimeScale();
  (self->*event)();
}

// A busy program hears late of a change, and the movie may have passed some since.
void KMMovieTimedCallbacks::rateChanged() {
  dropError("it is tried again with the next change", AllocateCallbacks());
  if (hasJumped()) return;  // which says more
  const Fixed rate = this->rate();
  // What was told before it turned back counts anew.
  if (told_.rate > 0 ? rate < 0 : rate > 0) told_ = {};
  TimeValue from = lastChange();
  if (told_.time != -1 && from != -1 && rate != 0)
    from = rate > 0 ? std::max(from, told_.time) : std::min(from, told_.time);
  RescheduleCallBacks(from);
}

void KMMovieTimedCallbacks::timeJumped() {
  dropError("it is tried again with the next change", AllocateCallbacks());
  // What was reached right before, as the end of a loop is, still waits to be told. What was reached since is told
  // with all that follows the place to which the movie has jumped.
  if (next_.time != -1 && recordOf(next_.callBack)->has(callBackHasFired)) {
    CancelCallBack_priv(next_.callBack);
    const TimeValue time = std::exchange(next_.time, -1);
    if (!isReachedSince(lastChange(), time)) tellUntilJump(time);
    if (!ValidateMovie(object_.movie())) return;
  }
  told_ = {};
  RescheduleCallBacks(lastChange());
}

// Asking for the time is what notices the end of a loop.
bool KMMovieTimedCallbacks::hasJumped() const {
  GetMovieTime_priv(object_.movie(), nullptr);
  return recordOf(timeJump_)->has(callBackHasFired);
}

bool KMMovieTimedCallbacks::isReachedSince(TimeValue start, TimeValue time) const {
  if (start == -1) return false;
  const TimeValue now = GetMovieTime_priv(object_.movie(), nullptr);
  const Fixed rate = this->rate();
  return rate > 0 ? start < time && time <= now : rate < 0 && now <= time && time < start;
}

// A loop may have passed more before its end, and a busy program hears of all together.
void KMMovieTimedCallbacks::tellUntilJump(TimeValue time) {
  Movie movie = object_.movie();
  const TimeBase base = GetMovieTimeBase_priv(movie);
  const bool hasTurned = GetTimeBaseFlags_priv(base) & timeBaseTurnsRound;
  const Fixed before = hasTurned ? -rate() : rate();
  const bool isLoop = hasGoneRound(base);
  while (time != -1 && !IssueCallbacks(time) && isLoop && ValidateMovie(movie)) time = nextTime(time, before);
}

Fixed KMMovieTimedCallbacks::rate() const {
  return GetTimeBaseRate_priv(GetMovieTimeBase_priv(object_.movie()));
}

// A loop goes on from its start, however late somebody notices.
TimeValue KMMovieTimedCallbacks::lastChange() const {
  Movie movie = object_.movie();
  const TimeBase base = GetMovieTimeBase_priv(movie);
  if (hasGoneRound(base)) {
    const auto limit = rate() > 0 ? GetTimeBaseStartTime_priv : GetTimeBaseStopTime_priv;
    return limit(base, GetMovieTimeScale_priv(movie), nullptr);
  }
  TimeRecord time{};
  // With a master time base, that tells of a change only once, and the sound needs it.
  const bool isKnown =
      !GetTimeBaseMasterTimeBase_priv(base) &&
      GetTimeBaseTimesForLastChange(base, GetMovieTimeScale_priv(movie), &time, nullptr) == noErr;
  return isKnown ? limitedTimeValue(time.value) : -1;
}

void KMMovieTimedCallbacks::timeReached() {
  const TimeValue time = std::exchange(next_.time, -1);
  if (hasJumped()) return tellUntilJump(time);  // the jump goes on from there
  // When the movie pauses here, the next change of its rate sets the alarm again. Otherwise it goes on from
  // this time: a busy program hears late of it, and the movie may have passed others since.
  if (!IssueCallbacks(time)) RescheduleCallBacks(time);
}

// ---- Alarms

void KMMovieTimedCallbacks::followTimeScale() {
  const TimeScale scale = GetMovieTimeScale_priv(object_.movie()), old = std::exchange(scale_, scale);
  if (old == scale || old == 0) return;
  const auto convert = [&](TimeValue& time) {
    if (time != -1) time = limitedTimeValue(convertedToScale(time, old, scale));
  };
  for (Entry& entry : entries_) convert(entry.time);
  convert(next_.time);
  convert(told_.time);
}

OSErr KMMovieTimedCallbacks::AllocateCallbacks() {
  TimeBase base = GetMovieTimeBase_priv(object_.movie());
  if (!base) return noErr;
  const struct {
    KMCallBack* callBack;
    std::int16_t type;
  } callBacks[] = {{&rateChange_, callBackAtRateChange},
                   {&timeJump_, callBackAtTimeJump},
                   {&next_.callBack, callBackAtTime}};
  for (const auto& c : callBacks) {
    if (!*c.callBack) *c.callBack = NewCallBack_priv(base, c.type);
    if (!*c.callBack) return memFullErr;
  }
  dropError("an error says that it is armed already",
            CallMeWhen_priv(rateChange_, call<&KMMovieTimedCallbacks::rateChanged>, this, 0, 0, 0));
  dropError("an error says that it is armed already",
            CallMeWhen_priv(timeJump_, call<&KMMovieTimedCallbacks::timeJumped>, this, 0, 0, 0));
  return noErr;
}

TimeValue KMMovieTimedCallbacks::nextTime(TimeValue now, Fixed rate) const {
  TimeValue next = -1;
  for (const Entry& entry : entries_) {
    if (rate > 0 && entry.time > now) return entry.time;
    if (rate < 0 && entry.time < now) next = entry.time;
  }
  return next;
}

bool KMMovieTimedCallbacks::pausesAt(TimeValue time) const {
  return std::any_of(entries_.begin(), entries_.end(),
                     [&](const Entry& entry) { return entry.time == time && entry.pauses; });
}

void KMMovieTimedCallbacks::set(TimeValue time, Fixed rate) {
  if (next_.time != -1) CancelCallBack_priv(next_.callBack);
  next_.time = time;
  if (time == -1) return;
  dropError("an error says that it is armed already",
            CallMeWhen_priv(next_.callBack, call<&KMMovieTimedCallbacks::timeReached>, this,
                            rate > 0 ? callBackForward : callBackBackward, time,
                            GetMovieTimeScale_priv(object_.movie())));
}

void KMMovieTimedCallbacks::RescheduleCallBacks(TimeValue told) {
  Movie movie = object_.movie();
  if (!ValidateMovie(movie) || !next_.callBack) return;
  const Fixed rate = this->rate();
  // Behind a jump only what comes from now on counts.
  TimeValue next = nextTime(told != -1 && !hasJumped() ? told : GetMovieTime_priv(movie, nullptr), rate);
  // What the movie passes meanwhile is told late rather than never, up to the first pause.
  const TimeValue now = GetMovieTime_priv(movie, nullptr);
  std::vector<TimeValue> passed;
  while (next != -1 && (rate > 0 ? next <= now : next >= now)) {
    passed.push_back(next);
    next = pausesAt(next) ? -1 : nextTime(next, rate);
  }
  set(next, rate);
  if (entries_.empty()) {
    CancelCallBack_priv(rateChange_);
    CancelCallBack_priv(timeJump_);
  }
  for (const TimeValue time : passed) IssueCallbacks(time);
}

bool KMMovieTimedCallbacks::IssueCallbacks(TimeValue time) {
  std::vector<Entry> due;
  for (const Entry& entry : entries_) {
    if (entry.time == time) due.push_back(entry);
  }
  told_ = {time, rate()};
  bool isPaused = false;
  for (const Entry& entry : due) {
    if (entry.pauses && !std::exchange(isPaused, true))
      dropError("a handler may keep the movie as it is", object_.Play(0));
    MRStringRef info = entry.info;
    if (info) {
      object_.Tell({'time', 'tmcb'}, {entry.time, info});
    } else {
      object_.Tell({'time', 'tmcb'}, {entry.time});
    }
  }
  return isPaused;
}

// ---- Entries

void KMMovieTimedCallbacks::insert(Entry entry) {
  const auto place = std::upper_bound(entries_.begin(), entries_.end(), entry.time,
                                      [](TimeValue time, const Entry& other) { return time < other.time; });
  entries_.insert(place, std::move(entry));
}

OSErr KMMovieTimedCallbacks::AddCallbackTime(TimeValue time, bool pauses, MRStringRef info) {
  followTimeScale();
  if (const OSErr error = AllocateCallbacks(); error != noErr) return error;
  insert({time, pauses, Owned<MRStringRef>::retained(info)});
  RescheduleCallBacks();
  return noErr;
}

void KMMovieTimedCallbacks::RemoveCallbackTime(TimeValue time, MRStringRef info) {
  followTimeScale();
  for (const bool pauses : {false, true}) {
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
      return entry.time == time && entry.pauses == pauses && MREqual(entry.info, info);
    });
    if (found == entries_.end()) continue;
    entries_.erase(found);
    return RescheduleCallBacks();
  }
}

OSErr KMMovieTimedCallbacks::SetCallbackTimes(MRArrayRef times) {
  followTimeScale();
  entries_.clear();
  OSErr error = AllocateCallbacks();
  for (MRIndex i = 0; error == noErr && times && i < MRArrayGetCount(times); ++i) {
    MRTypeRef number = MRArrayGetValueAtIndex(times, i);
    TimeValue time = 0;
    if (MRGetTypeID(number) == MRNumberGetTypeID() &&
        MRNumberGetValue(static_cast<MRNumberRef>(number), kMRNumberSInt32, &time)) {
      insert({time, false, {}});
    } else {
      error = paramErr;
    }
  }
  RescheduleCallBacks();
  return error;
}

Owned<MRMutableArrayRef> KMMovieTimedCallbacks::GetCallbackTimes() {
  followTimeScale();
  Owned<MRMutableArrayRef> times(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const Entry& entry : entries_) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &entry.time));
    if (times && number) MRArrayAppendValue(times, number);
  }
  return times;
}
