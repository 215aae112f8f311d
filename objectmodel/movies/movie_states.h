// How far a movie has arrived, for those who want to hear of it: two small state machines that notifications
// announce.
#pragma once

#include "kinemo/objects.h"

class KMOMovieObject;

class MovieStates {
 public:
  explicit MovieStates(KMOMovieObject& object);

  enum Network : std::int32_t { notLoading, loading, hasDescription, hasFirstFrame, hasEverything };
  enum Ready : std::int32_t { waits, showsFrame, canPlay, canPlayThrough };
  std::int32_t networkState() const { return network_; }
  std::int32_t readyState() const { return ready_; }

  // Off at first. The first time that they are switched on, the states begin with what there is by then.
  bool areAnnounced() const { return areAnnounced_; }
  void setAnnounced(bool announced);

  void ProcessStateChangeEvent(OSType event);
  void CheckMovieLoadState(std::int32_t loadState);
  // From time to time: looks whether more has arrived.
  void checkLoading();
  // The movie goes: tells those who still wait for it.
  void abort();

 private:
  OSErr PostDOMEvent(const KMNotificationDescription& event) const;
  OSErr SetNetworkState(std::int32_t state);
  OSErr SetReadyState(std::int32_t state);
  void CheckPlayableState();

  KMOMovieObject& object_;
  std::int32_t network_ = notLoading, ready_ = waits;
  bool areAnnounced_ = false, haveStarted_ = false;
  std::int32_t lastLoadState_ = 0;
  std::uint32_t nextCheck_, lastProgress_;  // ticks
  TimeValue lastLoadedTime_ = 0;
  bool isStalled_ = false;
};
