// Images that wait for their time.
#pragma once

#include <deque>
#include <optional>

#include "unit.h"

// Images that no longer wait, and whether they came to be seen.
struct Fate {
  Image image;
  bool wasSeen;
};
using Fates = std::vector<Fate>;

class TimedImages {
 public:
  // Without a time, or when it is due, the image is seen at once. Answers when it will be.
  VITimeStamp add(VIPixelBufferRef image, const TimeRecord* time, bool isDue, Fates* fates);

  // The image to be seen at a time of the host: none before the first one is due.
  Image take(const VITimeStamp* time, Fates* fates);
  // Whether that is another one than was taken last.
  bool hasNew(const VITimeStamp* time) const;

  void flush(Fates* fates);  // what is seen stays
  void giveAgain();          // somebody else takes them from now on

 private:
  struct Entry {
    Image image;
    std::optional<double> seconds;  // on the time base; none: it is due
  };
  // Where the time base is at a time of the host.
  struct Position {
    double seconds, rate;
  };
  static Position positionAt(TimeBase base, std::uint64_t hostTime);
  TimeBase base() const;
  std::size_t countDue(const Position& position) const REQUIRES(mutex_);
  void drop(std::size_t count, Fates* fates) REQUIRES(mutex_);

  mutable Mutex mutex_;
  TimeBase base_ GUARDED_BY(mutex_) = nullptr;    // of the image that came last
  std::deque<Entry> waiting_ GUARDED_BY(mutex_);  // in the order in which they are seen
  Image seen_ GUARDED_BY(mutex_);
  bool isTaken_ GUARDED_BY(mutex_) = true;  // what is seen now
};
