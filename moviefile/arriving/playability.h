// Watches how a movie arrives, and says when it can be played.
#pragma once

#include "kinemo/types.h"

class PlayabilityMonitor {
 public:
  explicit PlayabilityMonitor(Movie movie);
  Movie movie() const { return movie_; }

  // The playability, from 1000 (loading) to 100000 (complete).
  std::int32_t ask();
  std::int32_t percentToward(std::int32_t level);
  // Bytes that a second of the movie needs.
  std::int32_t movieDataRate();

  void mustLookAgain() { looksAgain_ = true; }
  void lookIfNeeded() {
    if (looksAgain_) evaluate();
  }
  void task() {
    if (wasAsked_) evaluate();
  }

 private:
  enum State {
    start,
    arrivesAtOnce,  // or there is nothing to watch: the end
    waitsForMovie,
    startsPolling,
    polls,
    knowsRate,
    looksFirst,
    isLoaded,
    isPlayable,
    playsThrough,
  };
  struct Cache;
  static std::int32_t levelOf(State state);

  void evaluate();
  State next();
  State whenLoaded() const;
  State afterPolling();
  bool arrivesBitByBit() const;
  void findRequiredRate();
  bool lookAtCache();
  State lookAgain();

  const Movie movie_;
  State state_ = start;
  bool rateIsKnown_ = false, wasAsked_ = false, looksAgain_ = false;
  bool isPlayable_ = false, playsThrough_ = false;
  std::uint32_t nextLook_ = 0;  // ticks
  std::int32_t adjustment_;     // percent
  std::int32_t movieRate_ = 0, requiredRate_ = 0;
  std::int32_t percentPlayable_ = 0, percentThrough_ = 0;
};
