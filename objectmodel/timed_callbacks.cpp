#include "objectmodel/timed_callbacks.h"

#include <algorithm>
#include <utility>

#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/time/callbacks.h"
#include "movie/time_callbacks.h"
#include "objectmodel/movie_lookups.h"
#include "objectmodel/movie_object.h"

void KMMovieTimedCallbacks::Finalize() {
  // A movie that is gone has taken them with it.
  const bool areThere = ValidateMovie(object_.movie());
  for (KMCallBack* callBack : {&rateChange_, &timeJump_, &play_.callBack, &pause_.callBack}) {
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
  if (held) (self->*event)();
}

void KMMovieTimedCallbacks::timeChanged() {
  AllocateCallbacks();
  RescheduleCallBacks();
}

void KMMovieTimedCallbacks::PlaythroughCallback() {
  const TimeValue time = std::exchange(play_.time, -1);
  IssueCallbacks(time);
  // A busy program hears late of it, and the movie may have passed others since.
  RescheduleCallBacks(time);
}

// The movie stands still now; the next change of its rate sets the alarms again.
void KMMovieTimedCallbacks::PausingCallback() { IssueCallbacks(std::exchange(pause_.time, -1)); }

// ---- Alarms

OSErr KMMovieTimedCallbacks::AllocateCallbacks() {
  TimeBase base = GetMovieTimeBase_priv(object_.movie());
  if (!base) return noErr;
  const struct {
    KMCallBack* callBack;
    std::int16_t type;
  } callBacks[] = {{&rateChange_, callBackAtRateChange},
                   {&timeJump_, callBackAtTimeJump},
                   {&play_.callBack, callBackAtTime},
                   {&pause_.callBack, callBackAtTime}};
  for (const auto& c : callBacks) {
    if (!*c.callBack) *c.callBack = NewCallBack_priv(base, c.type);
    if (!*c.callBack) return memFullErr;
  }
  // An error says that they are armed already.
  CallMeWhen_priv(rateChange_, call<&KMMovieTimedCallbacks::timeChanged>, this, 0, 0, 0);
  CallMeWhen_priv(timeJump_, call<&KMMovieTimedCallbacks::timeChanged>, this, 0, 0, 0);
  return noErr;
}

TimeValue KMMovieTimedCallbacks::nextTime(bool pauses, TimeValue now, Fixed rate) const {
  TimeValue next = -1;
  for (const Entry& entry : entries_) {
    if (entry.pauses != pauses) continue;
    if (rate > 0 && entry.time > now) return entry.time;
    if (rate < 0 && entry.time < now) next = entry.time;
  }
  return next;
}

void KMMovieTimedCallbacks::set(Alarm* alarm, KMCallBackUPP procedure, TimeValue time, Fixed rate) {
  if (alarm->time != -1) CancelCallBack_priv(alarm->callBack);
  alarm->time = time;
  if (time == -1) return;
  CallMeWhen_priv(alarm->callBack, procedure, this, rate > 0 ? callBackForward : callBackBackward, time,
                  GetMovieTimeScale_priv(object_.movie()));
}

void KMMovieTimedCallbacks::RescheduleCallBacks(TimeValue told) {
  Movie movie = object_.movie();
  if (!ValidateMovie(movie) || !play_.callBack || !pause_.callBack) return;
  const Fixed rate = GetMovieRate_priv(movie);
  // Behind a jump only what comes from now on counts.
  const bool hasJumped = recordOf(timeJump_)->has(callBackHasFired);
  TimeValue now = told != -1 && !hasJumped ? told : GetMovieTime_priv(movie, nullptr);
  TimeValue pause = nextTime(true, now, rate), play = nextTime(false, now, rate);
  // What the movie passes meanwhile is told late rather than never.
  const TimeValue later = GetMovieTime_priv(movie, nullptr);
  const auto isPassed = [&](TimeValue time) {
    return rate != 0 && time != -1 && (rate > 0 ? time <= later : time >= later);
  };
  // A pause takes what is at its time with it.
  const auto isBeforePause = [&](TimeValue time) {
    return pause == -1 || (rate > 0 ? time < pause : time > pause);
  };
  std::vector<TimeValue> passed;
  while (isPassed(play) && isBeforePause(play)) {
    passed.push_back(play);
    now = play;
    play = nextTime(false, now, rate);
  }
  if (!isBeforePause(play)) play = -1;
  if (isPassed(pause)) {
    passed.push_back(std::exchange(pause, -1));
    play = -1;
  }
  set(&pause_, call<&KMMovieTimedCallbacks::PausingCallback>, pause, rate);
  set(&play_, call<&KMMovieTimedCallbacks::PlaythroughCallback>, play, rate);
  if (entries_.empty()) {
    CancelCallBack_priv(rateChange_);
    CancelCallBack_priv(timeJump_);
  }
  for (const TimeValue time : passed) IssueCallbacks(time);
}

void KMMovieTimedCallbacks::IssueCallbacks(TimeValue time) {
  std::vector<Entry> due;
  for (const Entry& entry : entries_) {
    if (entry.time == time) due.push_back(entry);
  }
  bool isPaused = false;
  for (const Entry& entry : due) {
    if (entry.pauses && !std::exchange(isPaused, true)) object_.Play(0);
    MRStringRef info = entry.info;
    const ComponentMsgParam timeParameter{'time', 'long', sizeof entry.time, 0, &entry.time};
    if (info) {
      object_.SendNotification('time', 'tmcb', messageBubbles,
                               {timeParameter, {'user', 'mrst', sizeof info, coreObjectParameter, &info}});
    } else {
      object_.SendNotification('time', 'tmcb', messageBubbles, {timeParameter});
    }
  }
}

// ---- Entries

void KMMovieTimedCallbacks::insert(Entry entry) {
  const auto place = std::upper_bound(entries_.begin(), entries_.end(), entry.time,
                                      [](TimeValue time, const Entry& other) { return time < other.time; });
  entries_.insert(place, std::move(entry));
}

OSErr KMMovieTimedCallbacks::AddCallbackTime(TimeValue time, bool pauses, MRStringRef info) {
  if (const OSErr error = AllocateCallbacks(); error != noErr) return error;
  insert({time, pauses, Owned<MRStringRef>::retained(info)});
  RescheduleCallBacks();
  return noErr;
}

void KMMovieTimedCallbacks::RemoveCallbackTime(TimeValue time, MRStringRef info) {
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

Owned<MRMutableArrayRef> KMMovieTimedCallbacks::GetCallbackTimes() const {
  Owned<MRMutableArrayRef> times(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  for (const Entry& entry : entries_) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &entry.time));
    if (times && number) MRArrayAppendValue(times, number);
  }
  return times;
}
