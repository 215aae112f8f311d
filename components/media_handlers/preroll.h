// Telling a movie when the data for its start has come.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

struct MediaHandler;

class Preroll {
 public:
  explicit Preroll(MediaHandler& handler) : handler_(handler) {}

  // What the first second needs, at this time and rate. The movie hears of it at once when nothing is on its
  // way.
  void begin(TimeValue time, Fixed rate, MoviePrePrerollCompleteUPP completion, Word refCon);
  void cancel() { completion_ = nullptr; }
  bool isWaiting() const { return completion_ != nullptr; }
  // Tells the movie when there is nothing more to wait for: then the answer is true, and nobody may touch the
  // handler any more.
  bool finish();

 private:
  bool isArriving(TimeValue start, TimeValue end) const;
  bool isArrivingInMedia(TimeValue64 start, TimeValue64 end) const;

  MediaHandler& handler_;
  TimeValue start_ = 0, end_ = 0;
  MoviePrePrerollCompleteUPP completion_ = nullptr;
  Word refCon_;
};
