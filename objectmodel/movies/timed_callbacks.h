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
  [[nodiscard]] OSErr AddCallbackTime(TimeValue time, bool pauses, MRStringRef info);
  // One of that time and that information; those that do not pause first.
  void RemoveCallbackTime(TimeValue time, MRStringRef info);
  // Numbers. paramErr for anything else: what stands before it is there then.
  [[nodiscard]] OSErr SetCallbackTimes(MRArrayRef times);
  Owned<MRMutableArrayRef> GetCallbackTimes();

 private:
  struct Entry {
    TimeValue time;
    bool pauses;
    Owned<MRStringRef> info;
  };

  template <void (KMMovieTimedCallbacks::*event)()>
  static void call(KMCallBack, Word callbacks);
  void rateChanged();
  void timeJumped();
  void timeReached();

  // Cue points stay where they are when the movie counts its time otherwise. Before anything is done with them.
  void followTimeScale();
  [[nodiscard]] OSErr AllocateCallbacks();
  // Where the rate or the time changed last; -1 when that is not known.
  TimeValue lastChange() const;
  Fixed rate() const;
  // Since the last `timeJumped`.
  bool hasJumped() const;
  // Whether the movie has passed this time since it jumped to `start`, which is -1 when nobody knows.
  bool isReachedSince(TimeValue start, TimeValue time) const;
  // A cue point that was reached before the movie jumped.
  void tellUntilJump(TimeValue time);
  // `told`: the time up to which all were told; -1: now.
  void RescheduleCallBacks(TimeValue told = -1);
  TimeValue nextTime(TimeValue now, Fixed rate) const;  // -1: there is none
  bool pausesAt(TimeValue time) const;
  void set(TimeValue time, Fixed rate);
  // Whether that paused the movie.
  bool IssueCallbacks(TimeValue time);
  void insert(Entry entry);

  KMOMovieObject& object_;
  std::vector<Entry> entries_;  // in the order of their times
  TimeScale scale_ = 0;         // in which all times here count

  // Of the movie's time base.
  KMCallBack rateChange_ = nullptr, timeJump_ = nullptr;
  struct {
    KMCallBack callBack = nullptr;
    TimeValue time = -1;  // for which it is set; -1: for none
  } next_;
  struct {
    TimeValue time = -1;
    Fixed rate = 0;
  } told_;  // the last one, unless the movie has jumped since
};
