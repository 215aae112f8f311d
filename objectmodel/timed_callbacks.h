// Cue points: times of a movie at which its object sends a notification, and may pause.
#pragma once

#include <vector>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "kinemo/time_callbacks.h"

class KMOMovieObject;

class KMMovieTimedCallbacks {
 public:
  explicit KMMovieTimedCallbacks(KMOMovieObject& object) : object_(object) {}
  KMMovieTimedCallbacks(const KMMovieTimedCallbacks&) = delete;
  KMMovieTimedCallbacks& operator=(const KMMovieTimedCallbacks&) = delete;

  // Before the object lets go of its movie. Whoever is telling of a cue point may hold this a little longer.
  void Finalize();

  // In the movie's time scale. `info` goes with the notification and may be NULL.
  OSErr AddCallbackTime(TimeValue time, bool pauses, MRStringRef info);
  // One of that time and that information; those that do not pause first.
  void RemoveCallbackTime(TimeValue time, MRStringRef info);
  // Numbers. paramErr for anything else: what stands before it is there then.
  OSErr SetCallbackTimes(MRArrayRef times);
  Owned<MRMutableArrayRef> GetCallbackTimes() const;

 private:
  struct Entry {
    TimeValue time;
    bool pauses;
    Owned<MRStringRef> info;
  };
  // A callback of the movie's time base, for one of these events.
  struct Alarm {
    KMCallBack callBack = nullptr;
    TimeValue time = -1;  // for which it is set; -1: for none
  };

  template <void (KMMovieTimedCallbacks::*event)()>
  static void call(KMCallBack, Word callbacks);
  void timeChanged();  // the rate or the time
  void PlaythroughCallback();
  void PausingCallback();

  OSErr AllocateCallbacks();
  // `told`: the time up to which all were told; -1: now.
  void RescheduleCallBacks(TimeValue told = -1);
  TimeValue nextTime(bool pauses, TimeValue now, Fixed rate) const;
  void set(Alarm* alarm, KMCallBackUPP procedure, TimeValue time, Fixed rate);
  void IssueCallbacks(TimeValue time);
  void insert(Entry entry);

  KMOMovieObject& object_;
  std::vector<Entry> entries_;  // in the order of their times
  KMCallBack rateChange_ = nullptr, timeJump_ = nullptr;
  Alarm play_, pause_;
};
